# Lists registers and arrays that do more than store a value, although their row in the table looks like plain storage:
# its access is RW, or it is an array. The register and memory tests of the production line leave them alone.
#
#   reports WHAT PATTERNS          registers that only report something, and don't keep what is written to them
#   in_use  WHAT PATTERNS ?CHIP?   registers that start something, or that the running chip uses. If CHIP is given, this
#                                  is only true for this chip and later ones
#
# PATTERNS match the names of registers and arrays, as NAME or BLOCK/NAME. If several patterns match a name, the first
# one decides. WHAT is a short text: if a block has no register that may be tested, its test is skipped and prints this
# text as the reason. Registers that a later chip has removed aren't listed here, because their text in the table says
# so.

in_use "self-tests of memories" {*BIST* WRAP_MSTR}
in_use "probes of inner interfaces" {*_SINTF_DEBUG_ADDR *_MINTF_WR_DATA_SIDE*}
in_use "memories of running firmware" {SCPAD SHR_MEM PERI ATCM* B0TCM*}
in_use "mutexes and memory protection" {MUTEX *MEM_PROTECT PROT_RULE_*}
in_use "switches of running engines" {
    BLOCK_ENABLE MB_ENABLE ?CL_CLIENT_ENA GBL_CLIENT_ENA BYPASS_MODE *_REQ_BYPASS *_BYPASS_EN
}
in_use "commands" {
    FLUSH_* *_DO_FLUSH *_FLUSH_CNTL SQ_QUEUE_RESET MARB_INIT *_ADDRESSING_INIT *INVALIDATION_RSRC *_CREDIT_UPDATE_*
    TAI_DBG_NOTIFY_FREE PUSH_EVICT_* CPU_OTP_CTRL1 WOL_PACKET_BUFFER_CLEAR_PORT WOL_CAPTURE_DONE RD_NEXT_PTP_MSG
    GRC_KONG/CAG_DATA? GRC_BONO/CAG*_DATA? GRC_BONO/CFC?_CONTEXT_*
}

# An address register selects the table entry that these registers show. Writing to them may change this entry.
in_use "windows into tables" {
    *TCAM *TCAM_A0 *TCAM_ZV2_ONLY *TCAM_W? *TCAM_MASK* *TCAM_DATA_W? LKUPP?_MASK_W? *_CAM_ADDR *_CAM_DATA
    *_DR ACT*_SADR VNIC_LOOKUP_TABLE_P45 PM_IF_ADDR QUEUE_LUT_DATA TDI/S?_*_CHANNEL TDI/S?_*_REG_SELECT TDI/*_COUNTER_DATA
}
in_use "windows into contexts" {*HOLDING* CFL*_REGS CTX_CFG_COMMAND CFC?_CONTEXT_SIZE}
in_use "windows for debugging" {
    DEBUG_DATA DEBUG*_MEM_DATA* *_DBG_DATA *_DBG_WB_DATA* *_DBG_HE_BUF_DATA LKUP_DBG_CNX_MSG DBG_MEM_COMMAND
    CPUI_DATA* DB_PROC_DATA DB_PROC_SIDE LOCAL_QPC_DATA WQE_BUF_DATA QPC_SNAPSHOT_DATA MP_CMDQ_DATA
}

# On a Tavik, the registers ECO_RESERVED after some of these arrays aren't free, because the states of its many rings
# and queues continue there.
in_use "states of rings and queues" {
    *_RING_CONTROL *_RING_STATUS *_PTE_CONTROL BD_*_IDX CAG_*_INDEX CAG_CAG_FLUSH BDE_STATUS_0 QUEUE_STATUS*
    PF_VECTOR_CTRL RINGS_CREDIT_TABLE
}
in_use "states of rings and queues" {CAG/ECO_RESERVED MQTDI/ECO_RESERVED MQREBD/ECO_RESERVED} tavik

# Some words of these arrays don't exist in the chip. The last array also contains the registers that control the NVRAM.
in_use "tables with gaps" {IP_QOS_VALUE ACT_DSCP_RMP BDETBD/BDE_RCB_2_3_HOST_PHY_ADR0}

reports "debug outputs" {*DBG_OUT_DATA* PCICH_STAT_MEM_RD_DATA* ?E_CFA/DBG *_RD_DATA_SIDE* TBM?_RSV_DEBUG_COS_DATA}
reports "counters" {
    *_CNTR *_COUNTER *_COUNTER2 *_ASSERT_CNT* *_DEASSERT_CNT* *_PURGE_CNT_* *_BYTE_CNT *_PKT_CNT *_DROP_CNT *_CRDT_CNT
    *_CREDIT_CNT RX_*_COUNT TX_CNP_COUNT *_COS_Q_COUNT ECN_MARKED_PACKETS PAUSE_COUNTER_ACCESS *_LAT_HISTO_DOUT
    PORT_STAT_* COS_STAT_COS_?X_* CTX_STAT_?E_* CTX_STAT_TPA_*
    TRP/*_JOBS TRP/*_BYPASSED_PACKETS JOBS_SCHEDULED* WR_*_LIMITED WR_CC_UNDERUTILIZED
}
reports "states" {
    QUEUE_*_STATUS TMP_PROC_STATUS_0 TIM_*_STATUS *_ERROR_STATUS *_ERR_STATUS *_OVERFLOW_STATUS *_CREDIT_STATUS
    *_EVENT_STATE *_EVENT_STATE0 *_RING_STATE LKUP_C*_STATE *_DBG_STAT DB_ERR_STAT_1 PORT_TFIFO_STAT_* *_STICKY
    *_CURR_CRDT *_CURRENT_*CREDIT* BM_COS_ALLOCATE ORED_VALID TDI_DBG_* TBM_COS_IDLE
    RE_VNIC_LB_SEQ_MEM
}
reports "records of errors" {
    *_ERR_CAPTURE_0 *_LDERR *_WBERR *_MESSAGE_ERROR_* SQ_DATABUF_* RING_OVERFLOW INCORR_PROG PCI_CMP_NORETRY
    DBG_READ_DB_FIFO
}
reports "timestamps and caught frames" {
    FREE_RUN_TIMER *_PTMBUS_TS TSIO_*_TIME_VAL* PORT_TSTAMP* PORT_SEQID_* *PTP_MSG* CTXT_HDR WOL_PACKET_BUFFER_LOCS
    WOL_PACKET_BUFFER_PORT
}
in_use "resets and clocks" {RSTCTRL/* *_EEE_POWERDOWN_EN}
