# Lists the scripts that define constants for bit fields. When the tool loads such a script, it sets global variables
# for all fields of a block. A field of several bits has the variables BLOCK_REGISTER_FIELD_MASK and
# BLOCK_REGISTER_FIELD_SFT (the shift). A field of one bit has the variable BLOCK_REGISTER_FIELD.
#
#   constants SCRIPT BLOCK ?NAME?    adds all fields of BLOCK to SCRIPT. The variables begin with NAME, or with BLOCK if
#                                    NAME is missing
#   constant  SCRIPT NAME HIGH:LOW   adds one field that is in no table

constants avs_creg.tcl AVS
constant  avs_creg.tcl AVS_STATUS_IN 7:0
constants bderbd_0.tcl BDERBD
constants bdetbd_0.tcl BDETBD
constants bmrbm_c0.tcl BMRBM
constants bmtbm_c0.tcl BMTBM
constants bono_cr0.tcl GRC_BONO       BONO
constants cag_creg.tcl CAG
constants cagr_cr0.tcl CAGR
constants cdu_creg.tcl CDU
constants cfa_creg.tcl RE_CFA         CFA
constants cfcc_cr0.tcl CFCC
constants cfcm_cr0.tcl CFCM
constants cfcq_cr0.tcl CFCQ
constants cfcs_cr0.tcl CFCS
constants cpmu_cr0.tcl CPMU
constants db_creg.tcl  DB
constants dbgw_cr0.tcl DBGW
constants dbr_creg.tcl DBR
constants emac_cr0.tcl EMAC
constants gparse_0.tcl RE_GPARSE      GPARSE
constants grc_ape0.tcl GRC_APE        APE
constants grc_chi0.tcl GRC_RODOD      RODOD
constants grc_creg.tcl GRC
constants grc_kon0.tcl GRC_KONG       KONG
constants grc_tan0.tcl GRC_TANG       TANG
constants ipc_creg.tcl IPC
constants mbrmb_c0.tcl MBRMB
constants mbtmb_c0.tcl MBTMB
constants mgmt_fi0.tcl TE_MGMT_FILTER MGMT_FILTER
constants mq_creg.tcl  MQREBD         MQ
constants mqrebd_0.tcl MQREBD
constants mqtdi_c0.tcl MQTDI
constants mqte_de0.tcl MQTE_DEC
constants mqte_de1.tcl MQTE_DEC_ROCE
constants nic_pm_0.tcl NIC_PM_BRDG
constants pa_creg.tcl  PA
constants pcie_co0.tcl PCIE_CORE
constants ptu_creg.tcl PTU
constants pxp_creg.tcl PXP
constants rdi_creg.tcl RDI
constants rdir_cr0.tcl RDIR
constants re_dec_0.tcl RE_DEC
constants re_mbr_0.tcl RE_MBR
constants re_pars0.tcl RE_PARSE
constants re_plc_0.tcl RE_PLC
constants re_tpa_0.tcl RE_TPA
constants re_vnic0.tcl RE_VNIC
constants rip_creg.tcl RIP
constants rmp_creg.tcl RMP
constants rstctrl0.tcl RSTCTRL
constants rwe_creg.tcl RWE
constants rxp_creg.tcl RXP
constants sqre_de0.tcl SQRE_DEC
constants ssc_creg.tcl SSC
constants stat_cr0.tcl STAT
constants tau_creg.tcl TAU
constants tdc_creg.tcl TDC
constants tdi_creg.tcl TDI
constants te_bld_0.tcl TE_BLD
constants te_dec_0.tcl TE_DEC
constants te_mbr_0.tcl TE_MBR
constants te_mgmt0.tcl TE_MGMT
constants te_nic_0.tcl TE_NIC
constants te_pars0.tcl TE_PARSE
constants tim_creg.tcl TIM
constants tmp_creg.tcl TMP
constants tqm_creg.tcl TQM
constants trh_creg.tcl TRH
constants trp_creg.tcl TRP
constants twe_creg.tcl TWE
constants txp_creg.tcl TXP0           TXP

# The registers of the Ethernet MAC have 64 bits. If the name of a field ends in HI, its bits are counted from the start
# of the upper 32 bits.
constant xlmac_c0.tcl XLMAC_CTRL_TX_EN                 0:0
constant xlmac_c0.tcl XLMAC_CTRL_RX_EN                 1:1
constant xlmac_c0.tcl XLMAC_CTRL_LOCAL_LPBK            2:2
constant xlmac_c0.tcl XLMAC_CTRL_SOFT_RESET            6:6
constant xlmac_c0.tcl XLMAC_CTRL_LOCAL_LPBK_LEAK_ENB   8:8
constant xlmac_c0.tcl XLMAC_MODE_SPEED_MODE            6:4
constant xlmac_c0.tcl XLMAC_TX_CTRL_CRC_MODE           1:0
constant xlmac_c0.tcl XLMAC_TX_CTRL_PAD_EN             4:4
constant xlmac_c0.tcl XLMAC_TX_CTRL_TX_THRESHOLD_HI    9:6
constant xlmac_c0.tcl XLMAC_PAUSE_CTRL_TX_PAUSE_EN     17:17
constant xlmac_c0.tcl XLMAC_PAUSE_CTRL_RX_PAUSE_EN     18:18
constant xlmac_c0.tcl XLMAC_PFC_CTRL_PFC_REFRESH_EN_HI 0:0
constant xlmac_c0.tcl XLMAC_PFC_CTRL_PFC_STATS_EN_HI   3:3
constant xlmac_c0.tcl XLMAC_PFC_CTRL_RX_PFC_EN_HI      4:4
constant xlmac_c0.tcl XLMAC_PFC_CTRL_TX_PFC_EN_HI      5:5
constant xlmac_c0.tcl XLMAC_LLFC_CTRL_TX_LLFC_EN       0:0
constant xlmac_c0.tcl XLMAC_LLFC_CTRL_RX_LLFC_EN       1:1
