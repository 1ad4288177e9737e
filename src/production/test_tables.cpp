#include "production/nictest.h"

namespace {

// People name a test by its place, as in "-t A8": a new one goes to the end of its group.
// clang-format off
constexpr nictest_entry_t register_tests[] = {
    {"regtest -b bderbd",          "Block BDERBD Register Test",          0x1f, 126}, // 1
    {"regtest -b bdetbd",          "Block BDETBD Register Test",          0x1f, 100}, // 2
    {"regtest -b bmrbm",           "Block BMRBM Register Test",           0x1f, 115}, // 3
    {"regtest -b bmtbm",           "Block BMTBM Register Test",           0x1f, 103}, // 4
    {"regtest -b cag",             "Block CAG Register Test",             0x1f, 125}, // 5
    {"regtest -b db",              "Block DB Register Test",              0x1f, 220}, // 6
    {"regtest -b dbgw",            "Block DBGW Register Test",            0x1f, 221}, // 7
    {"regtest -b emac",            "Block EMAC Register Test",            0x12, 112}, // 8
    {"regtest -b grc",             "Block GRC Register Test",             0x1f, 127}, // 9
    {"regtest -b grc_ape",         "Block GRC_APE Register Test",         0x1f, 222}, // 10
    {"regtest -b grc_rodod",       "Block GRC_RODOD Register Test",       0x1f, 223}, // 11
    {"regtest -b grc_kong",        "Block GRC_KONG Register Test",        0x1f, 224}, // 12
    {"regtest -b grc_tang",        "Block GRC_TANG Register Test",        0x1f, 225}, // 13
    {"regtest -b mbrmb",           "Block MBRMB Register Test",           0x1f, 116}, // 14
    {"regtest -b mbtmb",           "Block MBTMB Register Test",           0x1f, 104}, // 15
    {"regtest -b mqrebd",          "Block MQREBD Register Test",          0x1f, 226}, // 16
    {"regtest -b mqtdi",           "Block MQTDI Register Test",           0x1f, 227}, // 17
    {"regtest -b mqte_dec",        "Block MQTE_DEC Register Test",        0x1f, 228}, // 18
    {"regtest -b pa",              "Block PA Register Test",              0x1f, 229}, // 19
    {"regtest -b pxp",             "Block PXP Register Test",             0x1f, 230}, // 20
    {"regtest -b rdi",             "Block RDI Register Test",             0x1f, 124}, // 21
    {"regtest -b re_cfa",          "Block RE_CFA Register Test",          0x1f, 121}, // 22
    {"regtest -b re_dec",          "Block RE_DEC Register Test",          0x1f, 117}, // 23
    {"regtest -b re_gparse",       "Block RE_GPARSE Register Test",       0x1f, 240}, // 24
    {"regtest -b re_mbr",          "Block RE_MBR Register Test",          0x1f, 118}, // 25
    {"regtest -b re_parse",        "Block RE_PAR Register Test",          0x1f, 119}, // 26
    {"regtest -b re_plc",          "Block RE_PLC Register Test",          0x1f, 122}, // 27
    {"regtest -b re_tpa",          "Block RE_TPA Register Test",          0x1f, 239}, // 28
    {"regtest -b re_vnic",         "Block RE_NIC Register Test",          0x1f, 120}, // 29
    {"regtest -b rmp",             "Block RMP Register Test",             0x1f, 114}, // 30
    {"regtest -b rstctrl",         "Block RSTCTRL Register Test",         0x1f, 231}, // 31
    {"regtest -b rxp",             "Block RXP Register Test",             0x1f, 113}, // 32
    {"regtest -b rxp_gparse",      "Block RXP_GPARSE Register Test",      0x1f, 232}, // 33
    {"regtest -b rxp_mgmt_filter", "Block RXP_MGMT_FILTER Register Test", 0x1f, 233}, // 34
    {"regtest -b sqre_dec",        "Block SQRE_DEC Register Test",        0x1f, 234}, // 35
    {"regtest -b stat",            "Block STAT Register Test",            0x1f, 235}, // 36
    {"regtest -b tdc",             "Block TDC Register Test",             0x1f, 102}, // 37
    {"regtest -b tdi",             "Block TDI Register Test",             0x1f, 101}, // 38
    {"regtest -b te_bld",          "Block TE_BLD Register Test",          0x1f, 215}, // 39
    {"regtest -b te_cfa",          "Block TE_CFA Register Test",          0x1f, 107}, // 40
    {"regtest -b te_dec",          "Block TE_DEC Register Test",          0x1f, 105}, // 41
    {"regtest -b te_gparse",       "Block TE_GPARSE Register Test",       0x1f, 214}, // 42
    {"regtest -b te_mbr",          "Block TE_MBR Register Test",          0x1f, 106}, // 43
    {"regtest -b te_mgmt",         "Block TE_MGMT Register Test",         0x1f, 213}, // 44
    {"regtest -b te_mgmt_filter",  "Block TE_MGMT_FILTER Register Test",  0x1f, 216}, // 45
    {"regtest -b te_nic",          "Block TE_NIC Register Test",          0x1f, 218}, // 46
    {"regtest -b te_parse",        "Block TE_PARSE Register Test",        0x1f, 217}, // 47
    {"regtest -b tmp",             "Block TMP Register Test",             0x1f, 110}, // 48
    {"regtest -b txp0",            "Block TXP0 Register Test",            0x1f, 236}, // 49
    {"regtest -b txp1",            "Block TXP1 Register Test",            0x1f, 237}, // 50
    {"regtest -b txp2",            "Block TXP2 Register Test",            0x1f, 238}, // 51
    {"regtest -b txp3",            "Block TXP3 Register Test",            0x14, 421}, // 52
    {"regtest -b txp4",            "Block TXP4 Register Test",            0x14, 422}, // 53
    {"regtest -b cdu",             "Block CDU Register Test",             0x1a, 400}, // 54
    {"regtest -b dbr",             "Block DBR Register Test",             0x1a, 401}, // 55
    {"regtest -b tau",             "Block TAU Register Test",             0x1a, 402}, // 56
    {"regtest -b tqm",             "Block TQM Register Test",             0x1a, 403}, // 57
    {"regtest -b twe",             "Block TWE Register Test",             0x1a, 404}, // 58
    {"regtest -b trp",             "Block TRP Register Test",             0x1a, 405}, // 59
    {"regtest -b trh",             "Block TRH Register Test",             0x1a, 406}, // 60
    {"regtest -b rip",             "Block RIP Register Test",             0x1a, 407}, // 61
    {"regtest -b rwe",             "Block RWE Register Test",             0x1a, 408}, // 62
    {"regtest -b rdir",            "Block RDIR Register Test",            0x1a, 409}, // 63
    {"regtest -b bono",            "Block BONO Register Test",            0x1a, 410}, // 64
    {"regtest -b ssc",             "Block SSC Register Test",             0x1a, 411}, // 65
    {"regtest -b ptu",             "Block PTU Register Test",             0x1a, 412}, // 66
    {"regtest -b cagr",            "Block CAGR Register Test",            0x1a, 413}, // 67
    {"regtest -b mqte_dec_roce",   "Block MQTE_DEC_ROCE Register Test",   0x1a, 414}, // 68
    {"regtest -b cfcc",            "Block CFCC Register Test",            0x1a, 415}, // 69
    {"regtest -b cfcm",            "Block CFCM Register Test",            0x1a, 416}, // 70
    {"regtest -b cfcq",            "Block CFCQ Register Test",            0x1a, 417}, // 71
    {"regtest -b cfcs",            "Block CFCS Register Test",            0x1a, 418}, // 72
    {"regtest -b tim",             "Block TIM Register Test",             0x1a, 419}, // 73
    {"regtest -b unused_blocks",   "UNUSED Register Test",                0x1d, 111}, // 74
};

constexpr nictest_entry_t memory_tests[] = {
    {"memtest -b BDETBD",          "Block BDETBD Memory Test",          0x1f, 131}, // 1
    {"memtest -b BMTBM",           "Block BMTBM  Memory Test",          0x1f, 132}, // 2
    {"memtest -b MBTMB",           "Block MBTMB  Memory Test",          0x1f, 133}, // 3
    {"memtest -b BMRBM",           "Block BMRBM  Memory Test",          0x1f, 134}, // 4
    {"memtest -b MBRMB",           "Block MBRMB Memory Test",           0x1f, 135}, // 5
    {"memtest -b BDERBD",          "Block BDERBD Memory Test",          0x1f, 136}, // 6
    {"memtest -b MQTDI",           "Block MQTDI Memory Test",           0x1f, 137}, // 7
    {"memtest -b TDI",             "Block TDI Memory Test",             0x1f, 296}, // 8
    {"memtest -b TMP",             "Block TMP Memory Test",             0x1f, 297}, // 9
    {"memtest -b TXP0",            "Block TXP0 Memory Test",            0x1f, 298}, // 10
    {"memtest -b TXP1",            "Block TXP1 Memory Test",            0x1f, 299}, // 11
    {"memtest -b TXP2",            "Block TXP2 Memory Test",            0x1f, 300}, // 12
    {"memtest -b RXP",             "Block RXP Memory Test",             0x1f, 301}, // 13
    {"memtest -b RXP_MGMT_FILTER", "Block RXP_MGMT_FILTER Memory Test", 0x1f, 302}, // 14
    {"memtest -b RMP",             "Block RMP Memory Test",             0x1f, 303}, // 15
    {"memtest -b PA",              "Block PA Memory Test",              0x1f, 304}, // 16
    {"memtest -b GRC",             "Block GRC Memory Test",             0x1f, 305}, // 17
    {"memtest -b RDI",             "Block RDI Memory Test",             0x1f, 306}, // 18
    {"memtest -b DB",              "Block DB Memory Test",              0x1f, 307}, // 19
    {"memtest -b STAT",            "Block STAT Memory Test",            0x1f, 308}, // 20
    {"memtest -b RE_CFA",          "Block RE_CFA Memory Test",          0x1f, 309}, // 21
    {"memtest -b RE_VNIC",         "Block RE_VNIC Memory Test",         0x1f, 310}, // 22
    {"memtest -b RE_DEC",          "Block RE_DEC Memory Test",          0x1f, 311}, // 23
    {"memtest -b SQRE_DEC",        "Block SQRE_DEC Memory Test",        0x1f, 312}, // 24
    {"memtest -b RE_PLC",          "Block RE_PLC Memory Test",          0x1f, 313}, // 25
    {"memtest -b MQREBD",          "Block MQREBD Memory Test",          0x1f, 314}, // 26
    {"memtest -b RE_TPA",          "Block RE_TPA Memory Test",          0x1f, 315}, // 27
    {"memtest -b TE_CFA",          "Block TE_CFA Memory Test",          0x1f, 316}, // 28
    {"memtest -b TE_DEC",          "Block TE_DEC Memory Test",          0x1f, 317}, // 29
    {"memtest -b MQTE_DEC",        "Block MQTE_DEC Memory Test",        0x1f, 318}, // 30
    {"memtest -b TE_MBR",          "Block TE_MBR Memory Test",          0x1f, 319}, // 31
    {"memtest -b TE_MGMT",         "Block TE_MGMT Memory Test",         0x1f, 320}, // 32
    {"memtest -b TE_MGMT_FILTER",  "Block TE_MGMT_FILTER Memory Test",  0x1f, 321}, // 33
    {"memtest -b TE_BLD",          "Block TE_BLD Memory Test",          0x1f, 322}, // 34
    {"memtest -b GRC_RODOD",       "Block GRC_RODOD Memory Test",       0x1f, 323}, // 35
    {"memtest -b GRC_APE",         "Block GRC_APE Memory Test",         0x1f, 324}, // 36
    {"memtest -b GRC_TANG",        "Block GRC_TANG Memory Test",        0x1f, 325}, // 37
    {"memtest -b GRC_KONG",        "Block GRC_KONG Memory Test",        0x02, 326}, // 38
    {"memtest -b CDU",             "Block CDU Memory Test",             0x1a, 423}, // 39
    {"memtest -b DBR",             "Block DBR Memory Test",             0x1a, 424}, // 40
    {"memtest -b TAU",             "Block TAU Memory Test",             0x1a, 425}, // 41
    {"memtest -b TQM",             "Block TQM Memory Test",             0x1a, 426}, // 42
    {"memtest -b TWE",             "Block TWE Memory Test",             0x1a, 427}, // 43
    {"memtest -b TRP",             "Block TRP Memory Test",             0x1a, 428}, // 44
    {"memtest -b TRH",             "Block TRH Memory Test",             0x1a, 429}, // 45
    {"memtest -b RIP",             "Block RIP Memory Test",             0x1a, 430}, // 46
    {"memtest -b RWE",             "Block RWE Memory Test",             0x1a, 431}, // 47
    {"memtest -b RDIR",            "Block RDIR Memory Test",            0x1a, 432}, // 48
    {"memtest -b BONO",            "Block BONO Memory Test",            0x1a, 433}, // 49
    {"memtest -b SSC",             "Block SSC Memory Test",             0x1a, 434}, // 50
    {"memtest -b PTU",             "Block PTU Memory Test",             0x1a, 435}, // 51
    {"memtest -b CAGR",            "Block CAGR Memory Test",            0x1a, 436}, // 52
    {"memtest -b MQTE_DEC_ROCE",   "Block MQTE_DEC_ROCE Memory Test",   0x1a, 437}, // 53
    {"memtest -b CFCC",            "Block CFCC Memory Test",            0x1a, 438}, // 54
    {"memtest -b CFCM",            "Block CFCM Memory Test",            0x1a, 439}, // 55
    {"memtest -b CFCQ",            "Block CFCQ Memory Test",            0x1a, 440}, // 56
    {"memtest -b CFCS",            "Block CFCS Memory Test",            0x1a, 441}, // 57
    {"memtest -b TIM",             "Block TIM Memory Test",             0x1a, 442}, // 58
};

constexpr nictest_entry_t traffic_tests[] = {
    {"maclb_test -case 3 -subcase 1",       "MAC Loopback Test",      0x1f,  38}, // 1
    {"cfa_ar -lb XMAC -case 1000-1100",     "CFA Action Record Test", 0x1f, 327}, // 2
    {"cfa_tcam -lb XMAC -case 1-100",       "CFA TCAM Test",          0x1f, 328}, // 3
    {"cfa_veb -lb XMAC -case 1-100",        "CFA VEB Test",           0x12, 329}, // 4
    {"extlb_test -case 3 -subcase 1 -poll", "External Loopback Test", 0x00,  40}, // 5
    {"phylb_test -case 3 -subcase 1",       "PHY Loopback Test",      0x00,  39}, // 6
};

constexpr nictest_entry_t rodod_tests[] = {
    {"cpu -cpu rodod -b event",     "RODOD Event Test",         0x17, 241}, // 1
    {"cpu -cpu rodod -b mutex",     "RODOD Mutex Test",         0x17, 242}, // 2
    {"cpu -cpu rodod -b timer",     "RODOD Timer Test",         0x17, 243}, // 3
    {"cpu -cpu rodod -b centcomm",  "RODOD Centcomm Test",      0x17, 244}, // 4
    {"cpu -cpu rodod -b commchnl",  "RODOD hostCommChnl Test",  0x17, 245}, // 5
    {"cpu -cpu rodod -b udma",      "RODOD UDMA PL330 Test",    0x17, 247}, // 6
    {"cpu -cpu rodod -b nvram",     "RODOD NVRAM Test",         0x17, 248}, // 7
    {"cpu -cpu rodod -b ipc",       "RODOD Rodod2CPU IPC Test", 0x13, 249}, // 8
    {"cpu -cpu rodod -b apespace",  "RODOD Rodod2APE Test",     0x13, 250}, // 9
    {"cpu -cpu rodod -b tangspace", "RODOD Rodod2Tang Test",    0x11, 251}, // 10
    {"cpu -cpu rodod -b kongspace", "RODOD Rodod2Kong Test",    0x13, 252}, // 11
    {"cpu -cpu rodod -b pme",       "RODOD PME Test",           0x17, 253}, // 12
    {"cpu -cpu rodod -b stat",      "RODOD STAT Test",          0x17, 254}, // 13
    {"cpu -cpu rodod -b hdma",      "RODOD hostDMA Test",       0x17, 255}, // 14
    {"cpu -cpu rodod -b grcreg",    "RODOD GRC_register Test",  0x17, 256}, // 15
    {"cpu -cpu rodod -b bonospace", "RODOD Rodod2Bono Test",    0x12, 368}, // 16
    {"cpu -cpu rodod -b db_ring",   "RODOD DB_RING Test",       0x12, 364}, // 17
    {"cpu -cpu rodod -b cag",       "RODOD CAG Test",           0x12, 365}, // 18
    {"cpu -cpu rodod -b flr",       "RODOD FLR Test",           0x12, 366}, // 19
};

constexpr nictest_entry_t ape_tests[] = {
    {"cpu -cpu ape -b event",       "APE Event Test",            0x13, 257}, // 1
    {"cpu -cpu ape -b mutex",       "APE Mutex Test",            0x13, 258}, // 2
    {"cpu -cpu ape -b timer",       "APE Timer Test",            0x13, 260}, // 3
    {"cpu -cpu ape -b shmem",       "APE Share mem Test",        0x13, 261}, // 4
    {"cpu -cpu ape -b eth",         "APE TMP/RMP loopback Test", 0x13, 262}, // 5
    {"cpu -cpu ape -b tmpcam",      "APE TMP CAM Test",          0x12, 263}, // 6
    {"cpu -cpu ape -b rmu -ext_lb", "APE RMU External LB Test",  0x00, 264}, // 7
    {"cpu -cpu ape -b smb",         "APE SMBUS Test",            0x00, 265}, // 8
    {"cpu -cpu ape -b i2c",         "APE I2C Test",              0x00, 266}, // 9
    {"cpu -cpu ape -b ipc",         "APE CPU2Rodod IPC Test",    0x13, 268}, // 10
    {"cpu -cpu ape -b rododspace",  "APE CPU2Rodod Space Test",  0x13, 269}, // 11
    {"cpu -cpu ape -b grcreg",      "APE GRC_register Test",     0x13, 270}, // 12
};

constexpr nictest_entry_t tang_tests[] = {
    {"cpu -cpu tang -b event",      "TANG Event Test",            0x01, 271}, // 1
    {"cpu -cpu tang -b mutex",      "TANG Mutex Test",            0x01, 272}, // 2
    {"cpu -cpu tang -b timer",      "TANG Timer Test",            0x01, 273}, // 3
    {"cpu -cpu tang -b shmem",      "TANG Share mem Test",        0x01, 274}, // 4
    {"cpu -cpu tang -b eth",        "TANG TMP/RMP loopback Test", 0x01, 275}, // 5
    {"cpu -cpu tang -b tmpcam",     "TANG TMP CAM Test",          0x00, 276}, // 6
    {"cpu -cpu tang -b ipc",        "TANG CPU2Rodod IPC Test",    0x01, 278}, // 7
    {"cpu -cpu tang -b rododspace", "TANG CPU2Rodod Space Test",  0x01, 279}, // 8
    {"cpu -cpu tang -b grcreg",     "TANG GRC_register Test",     0x01, 280}, // 9
};

constexpr nictest_entry_t kong_tests[] = {
    {"cpu -cpu kong -b event",      "KONG Event Test",            0x13, 281}, // 1
    {"cpu -cpu kong -b mutex",      "KONG Mutex Test",            0x13, 282}, // 2
    {"cpu -cpu kong -b timer",      "KONG Timer Test",            0x13, 283}, // 3
    {"cpu -cpu kong -b centcomm",   "KONG CentComm Test",         0x13, 284}, // 4
    {"cpu -cpu kong -b eth",        "KONG TMP/RMP loopback Test", 0x13, 285}, // 5
    {"cpu -cpu kong -b tmpcam",     "KONG TMP CAM Test",          0x12, 286}, // 6
    {"cpu -cpu kong -b ipc",        "KONG CPU2Rodod IPC Test",    0x13, 288}, // 7
    {"cpu -cpu kong -b rododspace", "KONG CPU2Rodod Space Test",  0x13, 289}, // 8
    {"cpu -cpu kong -b cfa",        "KONG CFA access Test",       0x13, 290}, // 9
    {"cpu -cpu kong -b udma",       "KONG UDMA PL330 Test",       0x13, 295}, // 10
    {"cpu -cpu kong -b rate",       "KONG RATE Test",             0x13, 291}, // 11
    {"cpu -cpu kong -b hdma",       "KONG hostDMA Test",          0x13, 292}, // 12
    {"cpu -cpu kong -b idle",       "KONG IDLE check Test",       0x13, 293}, // 13
    {"cpu -cpu kong -b grcreg",     "KONG GRC_register Test",     0x13, 294}, // 14
    {"cpu -cpu kong -b commchnl",   "KONG hostCommChnl Test",     0x12, 361}, // 15
    {"cpu -cpu kong -b kong2ape",   "KONG ToAPE Test",            0x12, 362}, // 16
    {"cpu -cpu kong -b db_ring",    "KONG DB_RING Test",          0x12, 359}, // 17
    {"cpu -cpu kong -b cag",        "KONG CAG Test",              0x12, 360}, // 18
    {"cpu -cpu kong -b ptudma",     "KONG PTU DMA Test",          0x12, 357}, // 19
};

constexpr nictest_entry_t bono_tests[] = {
    {"cpu -cpu bono -b event",      "BONO Event Test",           0x12, 337}, // 1
    {"cpu -cpu bono -b mutex",      "BONO Mutex Test",           0x12, 338}, // 2
    {"cpu -cpu bono -b timer",      "BONO Timer Test",           0x12, 339}, // 3
    {"cpu -cpu bono -b centcomm",   "BONO CentComm Test",        0x12, 340}, // 4
    {"cpu -cpu bono -b commchnl",   "BONO hostCommChnl Test",    0x12, 342}, // 5
    {"cpu -cpu bono -b rododspace", "BONO CPU2Rodod Space Test", 0x12, 343}, // 6
    {"cpu -cpu bono -b ipc",        "BONO CPU2Rodod IPC Test",   0x12, 344}, // 7
    {"cpu -cpu bono -b udma",       "BONO UDMA PL330 Test",      0x12, 345}, // 8
    {"cpu -cpu bono -b tau",        "BONO TAU Test",             0x12, 346}, // 9
    {"cpu -cpu bono -b cdu",        "BONO CDU Test",             0x12, 347}, // 10
    {"cpu -cpu bono -b hdma",       "BONO hostDMA Test",         0x12, 348}, // 11
    {"cpu -cpu bono -b idle",       "BONO IDLE check Test",      0x12, 349}, // 12
    {"cpu -cpu bono -b grcreg",     "BONO GRC_register Test",    0x12, 350}, // 13
    {"cpu -cpu bono -b db_ring",    "BONO DB_RING Test",         0x12, 351}, // 14
    {"cpu -cpu bono -b cag",        "BONO CAG Test",             0x12, 352}, // 15
    {"cpu -cpu bono -b ptudma",     "BONO PTU DMA Test",         0x12, 354}, // 16
};

constexpr nictest_entry_t sysop_basic[] = {
    {"pcitest -g3",      "PCI Configuration Test",                      0x13,   2}, // 1
    {"pcitest -g4",      "PCI Configuration Test",                      0x60,   2}, // 2
    {"regtest -b bmtbm", "Block BMTBM Register Test",                   0xff, 103}, // 3
    {"xtal -t 1000",     "Clock Crystal Test",                          0xf3, 446}, // 4
    {"pci eyescan hw",   "PCI Eyescan Test",                            0x40, 450}, // 5
    {"pci eyescan sw",   "PCI Full Eyescan Test",                       0x40, 450}, // 6
    {"pcitest -mh",      "PCI multi-host Test",                         0x00,   2}, // 7
    {"return 1",         "PCI multi-host Test (2-host G3 x4) Disabled", 0x00, 469}, // 8
    {"return 1",         "PCI multi-host Test (2-host G3 x8) Disabled", 0x00, 469}, // 9
    {"return 1",         "PCI multi-host Test (4-host G3 x2) Disabled", 0x00, 469}, // 10
    {"return 1",         "PCI multi-host Test (4-host G3 x4) Disabled", 0x00, 469}, // 11
    {"return 1",         "PCI multi-host Test (2-host G4 x2) Disabled", 0x00, 469}, // 12
    {"return 1",         "PCI multi-host Test (2-host G4 x4) Disabled", 0x00, 469}, // 13
    {"return 1",         "PCI multi-host Test (2-host G4 x8) Disabled", 0x00, 469}, // 14
    {"return 1",         "PCI multi-host Test (4-host G4 x2) Disabled", 0x00, 469}, // 15
    {"return 1",         "PCI multi-host Test (4-host G4 x4) Disabled", 0x00, 469}, // 16
};

constexpr nictest_entry_t sysop_traffic[] = {
    {"extlb_test -case 3 -subcase 1 -poll", "External Loopback Test (Built-in)", 0x00,  40}, // 1
    {"tdwe_prbs_test",                      "PRBS Loopback Test",                0x20, 454}, // 2
    {"extlb",                               "External Loopback Test (Socket)",   0x00,  40}, // 3
    {"omdmi_test",                          "Optical Module I2C Test",           0x3a, 470}, // 4
    {"rmu_lpbk",                            "NCSI(rmu) loopback Test",           0x32, 471}, // 5
};

constexpr nictest_entry_t sysop_rodod[] = {
    {"nvram_test",             "NVRAM Test",                  0x00,  32}, // 1
    {"cpu -cpu rodod -b hdma", "RODOD hostDMA Test",          0x13, 255}, // 2
    {"hdma",                   "Dazorez hostDMA Test",        0xe0, 255}, // 3
    {"hdma_test 0 0 0 0",      "Dazorez hostDMA Test (hwrm)", 0xe0, 255}, // 4
    {"provision_check",        "Provisioning check",          0x00, 477}, // 5
};

constexpr nictest_entry_t sysop_wrap_up[] = {
    {"chdmp_chk",                   "FW Crash Check Test", 0x62, 457}, // 1
    {"led_test_blind -a -l",        "LED Blind Test",      0x33, 448}, // 2
    {"led_test_manual -a -p",       "LED Manual Test",     0x00, 458}, // 3
    {"led_test_manual -a -p -once", "LED Manual Test",     0x00, 458}, // 4
};

constexpr production::test_group nictest_groups[] = {
    {"Group A. Basic Tests (Registers PCI ect.)", register_tests},
    {"Group B. Memory Tests",                     memory_tests},
    {"Group C. Traffic Tests",                    traffic_tests},
    {"Group D. Rodod Tests",                      rodod_tests},
    {"Group E. Ape Tests",                        ape_tests},
    {"Group F. Tang Tests",                       tang_tests},
    {"Group G. Kong Tests",                       kong_tests},
    {"Group H. Bono Tests",                       bono_tests},
};

constexpr production::test_group sysop_groups[] = {
    {"Group A. Basic Tests (PCI/Register etc.)", sysop_basic},
    {"Group B. Memory Tests",                    {}},
    {"Group C. Traffic Tests",                   sysop_traffic},
    {"Group D. RodOD Tests",                     sysop_rodod},
    {"Group E. Wrap Up Tests (on all devices)",  sysop_wrap_up},
};
// clang-format on

}

std::span<const production::test_group> production::groups_of(test_table table) {
    if (table == test_table::sysop) return sysop_groups;
    return nictest_groups;
}
