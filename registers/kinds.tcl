# What isn't plain storage, though its row says RW or is an array: the register and memory tests leave it alone.
#
#   reports WHAT PATTERNS          it only tells: nothing that is written stays
#   in_use  WHAT PATTERNS ?CHIP?   it acts, or the chip works with it; with a CHIP: on that one and later ones
#
# PATTERNS are for the names of registers and arrays, as NAME or BLOCK/NAME; the first that matches holds. WHAT is the
# reason of a test that is skipped because its block has nothing else. The texts tell what later chips no longer have.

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

# An address chooses what is behind them, and a write may go on to it.
in_use "windows into tables" {
    *TCAM *TCAM_A0 *TCAM_ZV2_ONLY *TCAM_W? *TCAM_MASK* *TCAM_DATA_W? LKUPP?_MASK_W? *_CAM_ADDR *_CAM_DATA
    *_DR ACT*_SADR VNIC_LOOKUP_TABLE_P45 PM_IF_ADDR QUEUE_LUT_DATA TDI/S?_*_CHANNEL TDI/S?_*_REG_SELECT TDI/*_COUNTER_DATA
}
in_use "windows into contexts" {*HOLDING* CFL*_REGS CTX_CFG_COMMAND CFC?_CONTEXT_SIZE}
in_use "windows for debugging" {
    DEBUG_DATA DEBUG*_MEM_DATA* *_DBG_DATA *_DBG_WB_DATA* *_DBG_HE_BUF_DATA LKUP_DBG_CNX_MSG DBG_MEM_COMMAND
    CPUI_DATA* DB_PROC_DATA DB_PROC_SIDE LOCAL_QPC_DATA WQE_BUF_DATA QPC_SNAPSHOT_DATA MP_CMDQ_DATA
}

# A Tavik has more rings and queues than a page has registers: their states go on behind.
in_use "states of rings and queues" {
    *_RING_CONTROL *_RING_STATUS *_PTE_CONTROL BD_*_IDX CAG_*_INDEX CAG_CAG_FLUSH BDE_STATUS_0 QUEUE_STATUS*
    PF_VECTOR_CTRL RINGS_CREDIT_TABLE
}
in_use "states of rings and queues" {CAG/ECO_RESERVED MQTDI/ECO_RESERVED MQREBD/ECO_RESERVED} tavik

# Not every word of them is there, and in the last one lies the NVRAM's controller.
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
