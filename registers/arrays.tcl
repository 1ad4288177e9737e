# Defines the global arrays by which scripts find the address of a register, such as GRC(chip_num). The name of an
# element is the register's name in lower case, and its value is the address. If a register has more than 32 bits, or is
# an array, there is a second element NAME_UNUSED with the address of its last byte. The variable BLK_LIST contains the
# names of the arrays in the order of this file.
#
#   map       ARRAY BLOCK FIRST LAST ?ELEMENTS?   the registers of BLOCK with addresses from FIRST to LAST
#   map       ARRAY ELEMENTS                      a block without a table: only ELEMENTS
#   processor ARRAY ELEMENTS BLOCK WINDOWS        the addresses as one of the chip's processors sees them: ELEMENTS, and
#                                                 the elements of the array BLOCK that are inside WINDOWS, a list of
#                                                 PROCESSOR_ADDRESS FIRST LAST ... This array isn't in BLK_LIST
#   config    ARRAY BLOCK FIRST LAST ?ELEMENTS?   the PCI configuration space. This array isn't in BLK_LIST
#   later     ARRAYS NAMES                        leaves out elements that match these patterns, because only later
#                                                 chips have these registers
#
# ELEMENTS is a list of NAME ADDRESS ... These elements replace those of the table that have the same name or the same
# address. Some arrays still contain registers that only later chips have, because the tables don't say with which chip
# a register was added.

later *    {*_p5 *_mp wrap_mstr dbgmux_regs}
later DBG  {*_p5_* *upper_* trigger_indirect[23]_* init_done intr_buffer_address_msb}
later DBGW {ored_valid pbl_* ptu_req_bypass}
later DBR  {ondie_push_*}
later {BMTBM BMRBM TMP TXP_* RE_PARSE TE_PARSE TE_NIC TE_MGMT} {sintf_* mintf_* intf_dbg_*}

map PXP            PXP             0x0       0x310c
map PCIE_CORE      PCIE_CORE       0x40000   0x40400
map BDETBD         BDETBD          0x80000   0x93248
map TDI            TDI             0x100000  0x12013c  {mem007_tm_2_tm 0x12013c}
map MQTDI          MQTDI           0x118000  0x11e000
map TDC            TDC             0x180000  0x1820b8  {mem001_tm_1_tm 0x1820b8}
map BMTBM          BMTBM           0x190000  0x191620  {prty_sts_h_0 0x191600 mem001_ram_tm 0x191620}
map MBTMB          MBTMB           0x1a0000  0x1a0644
map TMP            TMP             0x1b0000  0x1b3e00  {prty_sts_h_0 0x1b3c00}
map TXP_0          TXP0            0x1c0000  0x1c0890  {mem001_tm_1_tm 0x1c0890}
map TXP_1          TXP1            0x1d0000  0x1d0890  {mem001_tm_1_tm 0x1d0890}
map TXP_2          TXP2            0x1e0000  0x1e0890  {mem001_tm_1_tm 0x1e0890}
map TXP_3          TXP3            0x1f0000  0x1f0890  {mem001_tm_1_tm 0x1f0890}
map TXP_4          TXP4            0x200000  0x200890  {mem001_tm_1_tm 0x200890}
map RXP            RXP             0x210000  0x21f1ff  {gparse_regs_UNUSED 0x21f1ff}
map RXP_FILTER     RXP_MGMT_FILTER 0x21e000  0x21e734
map RXP_GPARSE     RXP_GPARSE      0x21f000  0x21f100
map RMP            RMP             0x220000  0x220514  {prty_sts_h_0 0x220148}
map BMRBM          BMRBM           0x230000  0x231620  {prty_sts_h_0 0x231600 mem001_ram_tm 0x231620}
map MBRMB          MBRMB           0x240000  0x240644
map PA             PA              0x250000  0x2510f3  {prty_sts_h_0 0x252000 mem005_tm_2_tm 0x25204c}
map GRC            GRC             0x260000  0x260d20
map RDI            RDI             0x270000  0x273e00
map DB             DB              0x280000  0x28922c  {mem001_tm_3_tm 0x28922c}
map CAG            CAG             0x300000  0x31b34c  {mem006_ram_tm 0x31b34c}
map STAT           STAT            0x380000  0x380c14
map BDERBD         BDERBD          0x400000  0x413248
map RE_CFA         RE_CFA          0x1000000 0x111ffff
map RE_VNIC        RE_VNIC         0x1400000 0x1462a7f
map RE_DEC         RE_DEC          0x1480000 0x148dfff
map SQRE_DEC       SQRE_DEC        0x148c000 0x148d064 {mem002_tm_0_tm 0x148d064}
map RE_MBR         RE_MBR          0x1490000 0x1490308
map RE_PARSE       RE_PARSE        0x14a0000 0x14af1ff {gparse_regs_UNUSED 0x14af1ff}
map RE_GPARSE      RE_GPARSE       0x14af000 0x14af100
map RE_PLC         RE_PLC          0x14c0000 0x14d61ff
map MQREBD         MQREBD          0x14d0000 0x14d6000
map RE_TPA         RE_TPA          0x1500000 0x1533fff
map TE_CFA         TE_CFA          0x2000000 0x211ffff
map MQTE_DEC_ROCE  MQTE_DEC_ROCE   0x23f0000 0x23f6000
map TE_DEC         TE_DEC          0x2400000 0x240ffff
map MQTE_DEC       MQTE_DEC        0x2408000 0x240e000
map TE_MBR         TE_MBR          0x2410000 0x2413000
map TE_PARSE       TE_PARSE        0x2420000 0x242f1ff {gparse_regs_UNUSED 0x242f1ff}
map TE_GPARSE      TE_GPARSE       0x242f000 0x242f100
map TE_NIC         TE_NIC          0x2430000 0x2430824 {mem003_tm_0_tm 0x2430824}
map TE_MGMT        TE_MGMT         0x2440000 0x244f7ff
map TE_MGMT_FILTER TE_MGMT_FILTER  0x244f000 0x244f734
map TE_BLD         TE_BLD          0x2450000 0x2456004
map MQTE_DEC_CNP   MQTE_DEC_CNP    0x2460000 0x2466000
map RODOD          GRC_RODOD       0x3040000 0x319ffff
map APE            GRC_APE         0x3300000 0x342703f
map TANG           GRC_TANG        0x3500000 0x35283ff
map KONG           GRC_KONG        0x3800000 0x390b024
map BONO           GRC_BONO        0x3a00000 0x3b0efff
map BONO_CFCQ_CFL  {blk_disable 0x3b0e000 cfl_mintf_wr_data_side_UNUSED 0x3b0e32f}
map BONO_CFCS_CFL  {blk_disable 0x3b0e400 cfl_mintf_wr_data_side_UNUSED 0x3b0e72f}
map BONO_CFCC_CFL  {blk_disable 0x3b0e800 cfl_mintf_wr_data_side_UNUSED 0x3b0eb2f}
map BONO_CFCM_CFL  {blk_disable 0x3b0ec00 cfl_mintf_wr_data_side_UNUSED 0x3b0ef2f}
map IPC            IPC             0x4010000 0x40103ac
map DBGW           DBGW            0x4020000 0x402ffff
map DBG            DBG             0x4028004 0x402efff {intr_buffer_UNUSED 0x402efff}
map RSTCTRL        RSTCTRL         0x4030000 0x40300a4
map AVS            AVS             0x4032000 0x4032054 {mem002_tm_0_tm 0x4032054}
map NIC_PM_BRDG    NIC_PM_BRDG     0x4040000 0x40400d4
map EMAC           EMAC            0x4050000 0x4050080
map TQM            TQM             0x5000000 0x5001134
map TAU            TAU             0x5100000 0x5104280 {mem001_tm_0_tm 0x5104280}
map TAU_CFLQ       {blk_disable 0x5101000 cfl_mintf_wr_data_side_UNUSED 0x510132f}
map TWE            TWE             0x5200100 0x520b87f {prty_sts_h_0 0x5200100}
map TRP            TRP             0x5300000 0x5304fff
map TRP_CFLQ       {blk_disable 0x5304000 cfl_mintf_wr_data_side_UNUSED 0x530432f}
map TRH            TRH             0x5400000 0x54045a8 {mem001_tm_1_tm 0x54045a8}
map RIP            RIP             0x5500000 0x55023ff
map RIP_CFL        {rip_blk_disable 0x5502000 mintf_wr_data_side_UNUSED 0x550232f}
map RWE            RWE             0x5600000 0x5602c3f {tph_srq_ctrl_UNUSED 0x5602c3f}
map RWE_CFLS       {rwe_blk_disable 0x5601000 rwe_cfl_mintf_wr_data_side_UNUSED 0x560132f}
map RDIR           RDIR            0x5700000 0x5702218
map RDIR_CFL       {blk_disable 0x5701000 cfl_mintf_wr_data_side_UNUSED 0x570132f}
map TIM            TIM             0x5800000 0x5805408
map CAGR           CAGR            0x5900000 0x5900cff
map CDU            CDU             0x5b00000 0x5b042ff
map CFCQ           CFCQ            0x5c00000 0x5c00a1c
map CFCS           CFCS            0x5d00000 0x5d00a1c
map CFCC           CFCC            0x5e00000 0x5e00a1c
map CFCM           CFCM            0x5f00000 0x5f00a1c
map SSC            SSC             0x6000000 0x600157f
map SSC_CFL        {blk_disable 0x6001000 cfl_mintf_wr_data_side_UNUSED 0x600132f}
map PTU            PTU             0x6100000 0x6100914 {intf_dbg_128bit_mode 0x6100914}
map DBR            DBR             0x6200000 0x620120f {db_message_error_dpi_3_UNUSED 0x620120f}
map DBR_CFLQ       {blk_disable 0x6200400 cfl_mintf_wr_data_side_UNUSED 0x620072f}
map DBR_CFLS       {blk_disable 0x6200800 cfl_mintf_wr_data_side_UNUSED 0x6200b2f}
map DBR_CFLC       {blk_disable 0x6200c00 cfl_mintf_wr_data_side_UNUSED 0x6200f2f}
map LED            LED             0x6300000 0x6300148 {port_mode 0x6300000}
# A message window has 128 bytes. Its trigger register follows 0x100 bytes after the start of the window. The addresses
# of KONG's windows are derived from this rule.
map GRCPF {
    rodod_comm      0x0   rodod_comm_UNUSED      0x7f   rodod_comm_trigger      0x100
    rodod_root_comm 0x200 rodod_root_comm_UNUSED 0x27f  rodod_root_comm_trigger 0x300
    window_base_out 0x400
    kong_comm       0xa00 kong_comm_UNUSED       0xa7f  kong_comm_trigger       0xb00
    kong_root_comm  0xc00 kong_root_comm_UNUSED  0xc7f  kong_root_comm_trigger  0xd00
}
map GRCVF {
    rodod_comm      0x0   rodod_comm_UNUSED      0x7f   rodod_comm_trigger      0x100
    kong_comm       0xa00 kong_comm_UNUSED       0xa7f  kong_comm_trigger       0xb00
}
map XLMAC          XLMAC           0x0       0x3c

processor CPU_RODOD {centcomm 0x60000000 grc 0xb1000000 grc_UNUSED 0xb8ffffff nvram 0xc0000000 nvram_UNUSED 0xc0ffffff} RODOD {
    0xb0011000 0x3040000 0x30407ff  0xb0011fb0 0x3040800 0x304083f  0xb0012000 0x3042000 0x30421ff
}
processor CPU_APE  {rom_boot_loader 0x60000000 grc 0xa8000000 grc_UNUSED 0xafffffff} APE {
    0x60200000 0x3420000 0x3423fff  0x60220000 0x3424000 0x3425fff  0x60240400 0x3427000 0x342703f
    0xb0000000 0x3300000 0x341ffff
}
processor CPU_TANG {rom_boot_loader 0x60000000 grc 0xa8000000 grc_UNUSED 0xafffffff} TANG {
    0x60200000 0x3520000 0x3523fff  0x60220000 0x3524000 0x3525fff  0x60240400 0x3527000 0x352703f
    0xb0000000 0x3500000 0x351ffff
}
processor CPU_KONG {grc 0xa8000000 grc_UNUSED 0xafffffff} KONG {
    0x0 0x3800000 0x383ffff  0x800000 0x3840000 0x387ffff  0x81500000 0x3900000 0x390ffff
}
processor CPU_BONO {grc 0xa8000000 grc_UNUSED 0xafffffff} BONO {
    0x0 0x3a00000 0x3a3ffff  0x800000 0x3a40000 0x3a7ffff  0x81500000 0x3b00000 0x3b0ffff
}

config PCIE PCIE_EP 0x0 0x2000 {unused_ob_ip_blk800 0x86c}
