/*
 * Holds two catalogues of tests as constant tables and hands out one of them as a list of groups.
 * A row gives a command, a title, the chip bits it applies to and a number; rows form a table, and
 * the two group arrays near the end put a title on each table. groups_of is the way in from
 * outside: it picks one group array, and the caller goes from there to the groups and their rows.
 * No command is run here and nothing changes at run time. The order of rows and of groups carries
 * meaning, because a place such as A8 is made of a group's letter and a row's position.
 */
#include "production/nictest.h"

using namespace production::chip_bits;

namespace {

// People choose a test by its place in the table, as in "-t A8". So a new test must be added at the end of its group.
// clang-format off
constexpr nictest_entry_t register_tests[] = {
    {"regtest -b bderbd",          "Block BDERBD Register Test",          NA | NB | SK, 126}, // 1
    {"regtest -b bdetbd",          "Block BDETBD Register Test",          NA | NB | SK, 100}, // 2
    {"regtest -b bmrbm",           "Block BMRBM Register Test",           NA | NB | SK, 115}, // 3
    {"regtest -b bmtbm",           "Block BMTBM Register Test",           NA | NB | SK, 103}, // 4
    {"regtest -b cag",             "Block CAG Register Test",             NA | NB | SK, 125}, // 5
    {"regtest -b db",              "Block DB Register Test",              NA | NB | SK, 220}, // 6
    {"regtest -b dbgw",            "Block DBGW Register Test",            NA | NB | SK, 221}, // 7
    {"regtest -b emac",            "Block EMAC Register Test",            NB | SK,      112}, // 8
    {"regtest -b grc",             "Block GRC Register Test",             NA | NB | SK, 127}, // 9
    {"regtest -b grc_ape",         "Block GRC_APE Register Test",         NA | NB | SK, 222}, // 10
    {"regtest -b grc_rodod",       "Block GRC_RODOD Register Test",       NA | NB | SK, 223}, // 11
    {"regtest -b grc_kong",        "Block GRC_KONG Register Test",        NA | NB | SK, 224}, // 12
    {"regtest -b grc_tang",        "Block GRC_TANG Register Test",        NA | NB | SK, 225}, // 13
    {"regtest -b mbrmb",           "Block MBRMB Register Test",           NA | NB | SK, 116}, // 14
    {"regtest -b mbtmb",           "Block MBTMB Register Test",           NA | NB | SK, 104}, // 15
    {"regtest -b mqrebd",          "Block MQREBD Register Test",          NA | NB | SK, 226}, // 16
    {"regtest -b mqtdi",           "Block MQTDI Register Test",           NA | NB | SK, 227}, // 17
    {"regtest -b mqte_dec",        "Block MQTE_DEC Register Test",        NA | NB | SK, 228}, // 18
    {"regtest -b pa",              "Block PA Register Test",              NA | NB | SK, 229}, // 19
    {"regtest -b pxp",             "Block PXP Register Test",             NA | NB | SK, 230}, // 20
    {"regtest -b rdi",             "Block RDI Register Test",             NA | NB | SK, 124}, // 21
    {"regtest -b re_cfa",          "Block RE_CFA Register Test",          NA | NB | SK, 121}, // 22
    {"regtest -b re_dec",          "Block RE_DEC Register Test",          NA | NB | SK, 117}, // 23
    {"regtest -b re_gparse",       "Block RE_GPARSE Register Test",       NA | NB | SK, 240}, // 24
    {"regtest -b re_mbr",          "Block RE_MBR Register Test",          NA | NB | SK, 118}, // 25
    {"regtest -b re_parse",        "Block RE_PAR Register Test",          NA | NB | SK, 119}, // 26
    {"regtest -b re_plc",          "Block RE_PLC Register Test",          NA | NB | SK, 122}, // 27
    {"regtest -b re_tpa",          "Block RE_TPA Register Test",          NA | NB | SK, 239}, // 28
    {"regtest -b re_vnic",         "Block RE_NIC Register Test",          NA | NB | SK, 120}, // 29
    {"regtest -b rmp",             "Block RMP Register Test",             NA | NB | SK, 114}, // 30
    {"regtest -b rstctrl",         "Block RSTCTRL Register Test",         NA | NB | SK, 231}, // 31
    {"regtest -b rxp",             "Block RXP Register Test",             NA | NB | SK, 113}, // 32
    {"regtest -b rxp_gparse",      "Block RXP_GPARSE Register Test",      NA | NB | SK, 232}, // 33
    {"regtest -b rxp_mgmt_filter", "Block RXP_MGMT_FILTER Register Test", NA | NB | SK, 233}, // 34
    {"regtest -b sqre_dec",        "Block SQRE_DEC Register Test",        NA | NB | SK, 234}, // 35
    {"regtest -b stat",            "Block STAT Register Test",            NA | NB | SK, 235}, // 36
    {"regtest -b tdc",             "Block TDC Register Test",             NA | NB | SK, 102}, // 37
    {"regtest -b tdi",             "Block TDI Register Test",             NA | NB | SK, 101}, // 38
    {"regtest -b te_bld",          "Block TE_BLD Register Test",          NA | NB | SK, 215}, // 39
    {"regtest -b te_cfa",          "Block TE_CFA Register Test",          NA | NB | SK, 107}, // 40
    {"regtest -b te_dec",          "Block TE_DEC Register Test",          NA | NB | SK, 105}, // 41
    {"regtest -b te_gparse",       "Block TE_GPARSE Register Test",       NA | NB | SK, 214}, // 42
    {"regtest -b te_mbr",          "Block TE_MBR Register Test",          NA | NB | SK, 106}, // 43
    {"regtest -b te_mgmt",         "Block TE_MGMT Register Test",         NA | NB | SK, 213}, // 44
    {"regtest -b te_mgmt_filter",  "Block TE_MGMT_FILTER Register Test",  NA | NB | SK, 216}, // 45
    {"regtest -b te_nic",          "Block TE_NIC Register Test",          NA | NB | SK, 218}, // 46
    {"regtest -b te_parse",        "Block TE_PARSE Register Test",        NA | NB | SK, 217}, // 47
    {"regtest -b tmp",             "Block TMP Register Test",             NA | NB | SK, 110}, // 48
    {"regtest -b txp0",            "Block TXP0 Register Test",            NA | NB | SK, 236}, // 49
    {"regtest -b txp1",            "Block TXP1 Register Test",            NA | NB | SK, 237}, // 50
    {"regtest -b txp2",            "Block TXP2 Register Test",            NA | NB | SK, 238}, // 51
    {"regtest -b txp3",            "Block TXP3 Register Test",            SK,           421}, // 52
    {"regtest -b txp4",            "Block TXP4 Register Test",            SK,           422}, // 53
    {"regtest -b cdu",             "Block CDU Register Test",             NB | SK,      400}, // 54
    {"regtest -b dbr",             "Block DBR Register Test",             NB | SK,      401}, // 55
    {"regtest -b tau",             "Block TAU Register Test",             NB | SK,      402}, // 56
    {"regtest -b tqm",             "Block TQM Register Test",             NB | SK,      403}, // 57
    {"regtest -b twe",             "Block TWE Register Test",             NB | SK,      404}, // 58
    {"regtest -b trp",             "Block TRP Register Test",             NB | SK,      405}, // 59
    {"regtest -b trh",             "Block TRH Register Test",             NB | SK,      406}, // 60
    {"regtest -b rip",             "Block RIP Register Test",             NB | SK,      407}, // 61
    {"regtest -b rwe",             "Block RWE Register Test",             NB | SK,      408}, // 62
    {"regtest -b rdir",            "Block RDIR Register Test",            NB | SK,      409}, // 63
    {"regtest -b bono",            "Block BONO Register Test",            NB | SK,      410}, // 64
    {"regtest -b ssc",             "Block SSC Register Test",             NB | SK,      411}, // 65
    {"regtest -b ptu",             "Block PTU Register Test",             NB | SK,      412}, // 66
    {"regtest -b cagr",            "Block CAGR Register Test",            NB | SK,      413}, // 67
    {"regtest -b mqte_dec_roce",   "Block MQTE_DEC_ROCE Register Test",   NB | SK,      414}, // 68
    {"regtest -b cfcc",            "Block CFCC Register Test",            NB | SK,      415}, // 69
    {"regtest -b cfcm",            "Block CFCM Register Test",            NB | SK,      416}, // 70
    {"regtest -b cfcq",            "Block CFCQ Register Test",            NB | SK,      417}, // 71
    {"regtest -b cfcs",            "Block CFCS Register Test",            NB | SK,      418}, // 72
    {"regtest -b tim",             "Block TIM Register Test",             NB | SK,      419}, // 73
    {"regtest -b unused_blocks",   "UNUSED Register Test",                NA | SK,      111}, // 74
};

// Places here don't line up with register_tests, although the two tables share many blocks: BDERBD
// is the first row there and the sixth here. Block names are written in upper case here and in
// lower case there, so a command can't be copied over by changing just its first word. The last
// number doesn't follow the place either: it runs from 131 to 137, goes on at 296 for row 8 and at
// 423 for row 39. Row 38 is the one with NB alone; the rows before it name NA, NB and SK, and
// those after it NB and SK.
constexpr nictest_entry_t memory_tests[] = {
    {"memtest -b BDETBD",          "Block BDETBD Memory Test",          NA | NB | SK, 131}, // 1
    {"memtest -b BMTBM",           "Block BMTBM  Memory Test",          NA | NB | SK, 132}, // 2
    {"memtest -b MBTMB",           "Block MBTMB  Memory Test",          NA | NB | SK, 133}, // 3
    {"memtest -b BMRBM",           "Block BMRBM  Memory Test",          NA | NB | SK, 134}, // 4
    {"memtest -b MBRMB",           "Block MBRMB Memory Test",           NA | NB | SK, 135}, // 5
    {"memtest -b BDERBD",          "Block BDERBD Memory Test",          NA | NB | SK, 136}, // 6
    {"memtest -b MQTDI",           "Block MQTDI Memory Test",           NA | NB | SK, 137}, // 7
    {"memtest -b TDI",             "Block TDI Memory Test",             NA | NB | SK, 296}, // 8
    {"memtest -b TMP",             "Block TMP Memory Test",             NA | NB | SK, 297}, // 9
    {"memtest -b TXP0",            "Block TXP0 Memory Test",            NA | NB | SK, 298}, // 10
    {"memtest -b TXP1",            "Block TXP1 Memory Test",            NA | NB | SK, 299}, // 11
    {"memtest -b TXP2",            "Block TXP2 Memory Test",            NA | NB | SK, 300}, // 12
    {"memtest -b RXP",             "Block RXP Memory Test",             NA | NB | SK, 301}, // 13
    {"memtest -b RXP_MGMT_FILTER", "Block RXP_MGMT_FILTER Memory Test", NA | NB | SK, 302}, // 14
    {"memtest -b RMP",             "Block RMP Memory Test",             NA | NB | SK, 303}, // 15
    {"memtest -b PA",              "Block PA Memory Test",              NA | NB | SK, 304}, // 16
    {"memtest -b GRC",             "Block GRC Memory Test",             NA | NB | SK, 305}, // 17
    {"memtest -b RDI",             "Block RDI Memory Test",             NA | NB | SK, 306}, // 18
    {"memtest -b DB",              "Block DB Memory Test",              NA | NB | SK, 307}, // 19
    {"memtest -b STAT",            "Block STAT Memory Test",            NA | NB | SK, 308}, // 20
    {"memtest -b RE_CFA",          "Block RE_CFA Memory Test",          NA | NB | SK, 309}, // 21
    {"memtest -b RE_VNIC",         "Block RE_VNIC Memory Test",         NA | NB | SK, 310}, // 22
    {"memtest -b RE_DEC",          "Block RE_DEC Memory Test",          NA | NB | SK, 311}, // 23
    {"memtest -b SQRE_DEC",        "Block SQRE_DEC Memory Test",        NA | NB | SK, 312}, // 24
    {"memtest -b RE_PLC",          "Block RE_PLC Memory Test",          NA | NB | SK, 313}, // 25
    {"memtest -b MQREBD",          "Block MQREBD Memory Test",          NA | NB | SK, 314}, // 26
    {"memtest -b RE_TPA",          "Block RE_TPA Memory Test",          NA | NB | SK, 315}, // 27
    {"memtest -b TE_CFA",          "Block TE_CFA Memory Test",          NA | NB | SK, 316}, // 28
    {"memtest -b TE_DEC",          "Block TE_DEC Memory Test",          NA | NB | SK, 317}, // 29
    {"memtest -b MQTE_DEC",        "Block MQTE_DEC Memory Test",        NA | NB | SK, 318}, // 30
    {"memtest -b TE_MBR",          "Block TE_MBR Memory Test",          NA | NB | SK, 319}, // 31
    {"memtest -b TE_MGMT",         "Block TE_MGMT Memory Test",         NA | NB | SK, 320}, // 32
    {"memtest -b TE_MGMT_FILTER",  "Block TE_MGMT_FILTER Memory Test",  NA | NB | SK, 321}, // 33
    {"memtest -b TE_BLD",          "Block TE_BLD Memory Test",          NA | NB | SK, 322}, // 34
    {"memtest -b GRC_RODOD",       "Block GRC_RODOD Memory Test",       NA | NB | SK, 323}, // 35
    {"memtest -b GRC_APE",         "Block GRC_APE Memory Test",         NA | NB | SK, 324}, // 36
    {"memtest -b GRC_TANG",        "Block GRC_TANG Memory Test",        NA | NB | SK, 325}, // 37
    {"memtest -b GRC_KONG",        "Block GRC_KONG Memory Test",        NB,           326}, // 38
    {"memtest -b CDU",             "Block CDU Memory Test",             NB | SK,      423}, // 39
    {"memtest -b DBR",             "Block DBR Memory Test",             NB | SK,      424}, // 40
    {"memtest -b TAU",             "Block TAU Memory Test",             NB | SK,      425}, // 41
    {"memtest -b TQM",             "Block TQM Memory Test",             NB | SK,      426}, // 42
    {"memtest -b TWE",             "Block TWE Memory Test",             NB | SK,      427}, // 43
    {"memtest -b TRP",             "Block TRP Memory Test",             NB | SK,      428}, // 44
    {"memtest -b TRH",             "Block TRH Memory Test",             NB | SK,      429}, // 45
    {"memtest -b RIP",             "Block RIP Memory Test",             NB | SK,      430}, // 46
    {"memtest -b RWE",             "Block RWE Memory Test",             NB | SK,      431}, // 47
    {"memtest -b RDIR",            "Block RDIR Memory Test",            NB | SK,      432}, // 48
    {"memtest -b BONO",            "Block BONO Memory Test",            NB | SK,      433}, // 49
    {"memtest -b SSC",             "Block SSC Memory Test",             NB | SK,      434}, // 50
    {"memtest -b PTU",             "Block PTU Memory Test",             NB | SK,      435}, // 51
    {"memtest -b CAGR",            "Block CAGR Memory Test",            NB | SK,      436}, // 52
    {"memtest -b MQTE_DEC_ROCE",   "Block MQTE_DEC_ROCE Memory Test",   NB | SK,      437}, // 53
    {"memtest -b CFCC",            "Block CFCC Memory Test",            NB | SK,      438}, // 54
    {"memtest -b CFCM",            "Block CFCM Memory Test",            NB | SK,      439}, // 55
    {"memtest -b CFCQ",            "Block CFCQ Memory Test",            NB | SK,      440}, // 56
    {"memtest -b CFCS",            "Block CFCS Memory Test",            NB | SK,      441}, // 57
    {"memtest -b TIM",             "Block TIM Memory Test",             NB | SK,      442}, // 58
};

// These commands carry their own case selection, so the range of cases a row covers is fixed by
// its text: row 2 asks for cases 1000-1100, rows 3 and 4 for 1-100. The first four rows name
// chips, with NA left out of row 4, while the external and PHY loopback rows are marked none. The
// external loopback command of row 5 appears again, with the same number 40, as the first row of
// sysop_traffic. A change to its arguments has to be considered in both places, since neither
// table refers to the other.
constexpr nictest_entry_t traffic_tests[] = {
    {"maclb_test -case 3 -subcase 1",       "MAC Loopback Test",      NA | NB | SK,  38}, // 1
    {"cfa_ar -lb XMAC -case 1000-1100",     "CFA Action Record Test", NA | NB | SK, 327}, // 2
    {"cfa_tcam -lb XMAC -case 1-100",       "CFA TCAM Test",          NA | NB | SK, 328}, // 3
    {"cfa_veb -lb XMAC -case 1-100",        "CFA VEB Test",           NB | SK,      329}, // 4
    {"extlb_test -case 3 -subcase 1 -poll", "External Loopback Test", none,          40}, // 5
    {"phylb_test -case 3 -subcase 1",       "PHY Loopback Test",      none,          39}, // 6
};

// The part after -b selects the test, and the chip bits differ from row to row, so a new row needs
// its own check instead of a copy of its neighbour's bits. Row 10, tangspace, names NA and SK but
// not NB, whereas rows 16 to 19 name NB and SK but not NA. The numbers have gaps and steps back:
// 246 isn't used, and row 16 has 368 while row 17 has 364. The hdma command of row 14 is also
// listed in sysop_rodod, with the same chips and the same number 255.
constexpr nictest_entry_t rodod_tests[] = {
    {"cpu -cpu rodod -b event",     "RODOD Event Test",         NA | NB | SK, 241}, // 1
    {"cpu -cpu rodod -b mutex",     "RODOD Mutex Test",         NA | NB | SK, 242}, // 2
    {"cpu -cpu rodod -b timer",     "RODOD Timer Test",         NA | NB | SK, 243}, // 3
    {"cpu -cpu rodod -b centcomm",  "RODOD Centcomm Test",      NA | NB | SK, 244}, // 4
    {"cpu -cpu rodod -b commchnl",  "RODOD hostCommChnl Test",  NA | NB | SK, 245}, // 5
    {"cpu -cpu rodod -b udma",      "RODOD UDMA PL330 Test",    NA | NB | SK, 247}, // 6
    {"cpu -cpu rodod -b nvram",     "RODOD NVRAM Test",         NA | NB | SK, 248}, // 7
    {"cpu -cpu rodod -b ipc",       "RODOD Rodod2CPU IPC Test", NA | NB | SK, 249}, // 8
    {"cpu -cpu rodod -b apespace",  "RODOD Rodod2APE Test",     NA | NB | SK, 250}, // 9
    {"cpu -cpu rodod -b tangspace", "RODOD Rodod2Tang Test",    NA | SK,      251}, // 10
    {"cpu -cpu rodod -b kongspace", "RODOD Rodod2Kong Test",    NA | NB | SK, 252}, // 11
    {"cpu -cpu rodod -b pme",       "RODOD PME Test",           NA | NB | SK, 253}, // 12
    {"cpu -cpu rodod -b stat",      "RODOD STAT Test",          NA | NB | SK, 254}, // 13
    {"cpu -cpu rodod -b hdma",      "RODOD hostDMA Test",       NA | NB | SK, 255}, // 14
    {"cpu -cpu rodod -b grcreg",    "RODOD GRC_register Test",  NA | NB | SK, 256}, // 15
    {"cpu -cpu rodod -b bonospace", "RODOD Rodod2Bono Test",    NB | SK,      368}, // 16
    {"cpu -cpu rodod -b db_ring",   "RODOD DB_RING Test",       NB | SK,      364}, // 17
    {"cpu -cpu rodod -b cag",       "RODOD CAG Test",           NB | SK,      365}, // 18
    {"cpu -cpu rodod -b flr",       "RODOD FLR Test",           NB | SK,      366}, // 19
};

// Three kinds of rows are mixed here. Most name NA, NB and SK; row 6, tmpcam, leaves out NA; and
// rows 7 to 9, the external loopback, SMBUS and I2C tests, are marked none. Rows marked none still
// take up a place, so deleting one would move the rows below it: without row 7, the ipc test would
// change from E10 to E9. The numbers 259 and 267 are skipped, which means that a number can't be
// worked out from a position by adding a fixed offset.
constexpr nictest_entry_t ape_tests[] = {
    {"cpu -cpu ape -b event",       "APE Event Test",            NA | NB | SK, 257}, // 1
    {"cpu -cpu ape -b mutex",       "APE Mutex Test",            NA | NB | SK, 258}, // 2
    {"cpu -cpu ape -b timer",       "APE Timer Test",            NA | NB | SK, 260}, // 3
    {"cpu -cpu ape -b shmem",       "APE Share mem Test",        NA | NB | SK, 261}, // 4
    {"cpu -cpu ape -b eth",         "APE TMP/RMP loopback Test", NA | NB | SK, 262}, // 5
    {"cpu -cpu ape -b tmpcam",      "APE TMP CAM Test",          NB | SK,      263}, // 6
    {"cpu -cpu ape -b rmu -ext_lb", "APE RMU External LB Test",  none,         264}, // 7
    {"cpu -cpu ape -b smb",         "APE SMBUS Test",            none,         265}, // 8
    {"cpu -cpu ape -b i2c",         "APE I2C Test",              none,         266}, // 9
    {"cpu -cpu ape -b ipc",         "APE CPU2Rodod IPC Test",    NA | NB | SK, 268}, // 10
    {"cpu -cpu ape -b rododspace",  "APE CPU2Rodod Space Test",  NA | NB | SK, 269}, // 11
    {"cpu -cpu ape -b grcreg",      "APE GRC_register Test",     NA | NB | SK, 270}, // 12
};

// NA is the single chip bit used in this table, and row 6, tmpcam, is marked none. That is
// narrower than the register and memory rows for GRC_TANG, which name NA, NB and SK, so the chips
// of a block's tests don't tell which chips these processor tests apply to. The row for tmpcam
// keeps its place between eth and ipc, and with it ipc stays F7. Its number is 276 and that of ipc
// is 278, so here too the numbers have a gap where the places have none.
constexpr nictest_entry_t tang_tests[] = {
    {"cpu -cpu tang -b event",      "TANG Event Test",            NA,   271}, // 1
    {"cpu -cpu tang -b mutex",      "TANG Mutex Test",            NA,   272}, // 2
    {"cpu -cpu tang -b timer",      "TANG Timer Test",            NA,   273}, // 3
    {"cpu -cpu tang -b shmem",      "TANG Share mem Test",        NA,   274}, // 4
    {"cpu -cpu tang -b eth",        "TANG TMP/RMP loopback Test", NA,   275}, // 5
    {"cpu -cpu tang -b tmpcam",     "TANG TMP CAM Test",          none, 276}, // 6
    {"cpu -cpu tang -b ipc",        "TANG CPU2Rodod IPC Test",    NA,   278}, // 7
    {"cpu -cpu tang -b rododspace", "TANG CPU2Rodod Space Test",  NA,   279}, // 8
    {"cpu -cpu tang -b grcreg",     "TANG GRC_register Test",     NA,   280}, // 9
};

// Rows 1 to 14 name NA, NB and SK, except for tmpcam in row 6, which leaves out NA; rows 15 to 19
// leave it out as well. The numbers show why the place and the number must be kept apart: row 10,
// udma, has 295 but stands between 290 and 291, and the last row has 357, lower than the 361 of
// row 15. Sorting the rows by number would therefore give people different tests for the places
// they already use, for example the rate test in place of udma at G10.
constexpr nictest_entry_t kong_tests[] = {
    {"cpu -cpu kong -b event",      "KONG Event Test",            NA | NB | SK, 281}, // 1
    {"cpu -cpu kong -b mutex",      "KONG Mutex Test",            NA | NB | SK, 282}, // 2
    {"cpu -cpu kong -b timer",      "KONG Timer Test",            NA | NB | SK, 283}, // 3
    {"cpu -cpu kong -b centcomm",   "KONG CentComm Test",         NA | NB | SK, 284}, // 4
    {"cpu -cpu kong -b eth",        "KONG TMP/RMP loopback Test", NA | NB | SK, 285}, // 5
    {"cpu -cpu kong -b tmpcam",     "KONG TMP CAM Test",          NB | SK,      286}, // 6
    {"cpu -cpu kong -b ipc",        "KONG CPU2Rodod IPC Test",    NA | NB | SK, 288}, // 7
    {"cpu -cpu kong -b rododspace", "KONG CPU2Rodod Space Test",  NA | NB | SK, 289}, // 8
    {"cpu -cpu kong -b cfa",        "KONG CFA access Test",       NA | NB | SK, 290}, // 9
    {"cpu -cpu kong -b udma",       "KONG UDMA PL330 Test",       NA | NB | SK, 295}, // 10
    {"cpu -cpu kong -b rate",       "KONG RATE Test",             NA | NB | SK, 291}, // 11
    {"cpu -cpu kong -b hdma",       "KONG hostDMA Test",          NA | NB | SK, 292}, // 12
    {"cpu -cpu kong -b idle",       "KONG IDLE check Test",       NA | NB | SK, 293}, // 13
    {"cpu -cpu kong -b grcreg",     "KONG GRC_register Test",     NA | NB | SK, 294}, // 14
    {"cpu -cpu kong -b commchnl",   "KONG hostCommChnl Test",     NB | SK,      361}, // 15
    {"cpu -cpu kong -b kong2ape",   "KONG ToAPE Test",            NB | SK,      362}, // 16
    {"cpu -cpu kong -b db_ring",    "KONG DB_RING Test",          NB | SK,      359}, // 17
    {"cpu -cpu kong -b cag",        "KONG CAG Test",              NB | SK,      360}, // 18
    {"cpu -cpu kong -b ptudma",     "KONG PTU DMA Test",          NB | SK,      357}, // 19
};

// Every row names NB and SK, so this group has nothing marked for NA, in line with the bonospace
// row of rodod_tests. Several rows have the same -b word as rows for the other processors, such as
// event, mutex and timer, and only the -cpu argument tells them apart. The order isn't the same,
// though: ipc is H7 and comes after rododspace here, while in the Kong table it is also seventh
// but comes before it. Numbers run from 337 to 354 and leave out 341 and 353.
constexpr nictest_entry_t bono_tests[] = {
    {"cpu -cpu bono -b event",      "BONO Event Test",           NB | SK, 337}, // 1
    {"cpu -cpu bono -b mutex",      "BONO Mutex Test",           NB | SK, 338}, // 2
    {"cpu -cpu bono -b timer",      "BONO Timer Test",           NB | SK, 339}, // 3
    {"cpu -cpu bono -b centcomm",   "BONO CentComm Test",        NB | SK, 340}, // 4
    {"cpu -cpu bono -b commchnl",   "BONO hostCommChnl Test",    NB | SK, 342}, // 5
    {"cpu -cpu bono -b rododspace", "BONO CPU2Rodod Space Test", NB | SK, 343}, // 6
    {"cpu -cpu bono -b ipc",        "BONO CPU2Rodod IPC Test",   NB | SK, 344}, // 7
    {"cpu -cpu bono -b udma",       "BONO UDMA PL330 Test",      NB | SK, 345}, // 8
    {"cpu -cpu bono -b tau",        "BONO TAU Test",             NB | SK, 346}, // 9
    {"cpu -cpu bono -b cdu",        "BONO CDU Test",             NB | SK, 347}, // 10
    {"cpu -cpu bono -b hdma",       "BONO hostDMA Test",         NB | SK, 348}, // 11
    {"cpu -cpu bono -b idle",       "BONO IDLE check Test",      NB | SK, 349}, // 12
    {"cpu -cpu bono -b grcreg",     "BONO GRC_register Test",    NB | SK, 350}, // 13
    {"cpu -cpu bono -b db_ring",    "BONO DB_RING Test",         NB | SK, 351}, // 14
    {"cpu -cpu bono -b cag",        "BONO CAG Test",             NB | SK, 352}, // 15
    {"cpu -cpu bono -b ptudma",     "BONO PTU DMA Test",         NB | SK, 354}, // 16
};

// Several rows may share a number here, so it doesn't identify a row within this table. Rows 1, 2
// and 7 all have 2: the first two are the same PCI test with -g3 for NA, NB and SK and with -g4
// for TV and QL, and they even have the same title. Rows 5 and 6 share 450. Rows 8 to 16 are
// marked none, have "Disabled" in the title and the command "return 1" in place of a test; they
// hold their places, so the next row to be added becomes A17. Row 3 repeats the bmtbm command and
// the number 103 from register_tests, but is marked all.
constexpr nictest_entry_t sysop_basic[] = {
    {"pcitest -g3",      "PCI Configuration Test",                      NA | NB | SK,   2}, // 1
    {"pcitest -g4",      "PCI Configuration Test",                      TV | QL,        2}, // 2
    {"regtest -b bmtbm", "Block BMTBM Register Test",                   all,          103}, // 3
    {"xtal -t 1000",     "Clock Crystal Test",                          all,          446}, // 4
    {"pci eyescan hw",   "PCI Eyescan Test",                            QL,           450}, // 5
    {"pci eyescan sw",   "PCI Full Eyescan Test",                       QL,           450}, // 6
    {"pcitest -mh",      "PCI multi-host Test",                         none,           2}, // 7
    {"return 1",         "PCI multi-host Test (2-host G3 x4) Disabled", none,         469}, // 8
    {"return 1",         "PCI multi-host Test (2-host G3 x8) Disabled", none,         469}, // 9
    {"return 1",         "PCI multi-host Test (4-host G3 x2) Disabled", none,         469}, // 10
    {"return 1",         "PCI multi-host Test (4-host G3 x4) Disabled", none,         469}, // 11
    {"return 1",         "PCI multi-host Test (2-host G4 x2) Disabled", none,         469}, // 12
    {"return 1",         "PCI multi-host Test (2-host G4 x4) Disabled", none,         469}, // 13
    {"return 1",         "PCI multi-host Test (2-host G4 x8) Disabled", none,         469}, // 14
    {"return 1",         "PCI multi-host Test (4-host G4 x2) Disabled", none,         469}, // 15
    {"return 1",         "PCI multi-host Test (4-host G4 x4) Disabled", none,         469}, // 16
};

// Two rows have the number 40, the built-in and the socket form of the external loopback test;
// their commands and titles tell them apart, not the number. Both are marked none. Row 2 names TV
// alone, while rows 4 and 5 name NB, SK and TV. As a result, the rows that apply to a chip needn't
// be next to each other: TV has rows 2, 4 and 5, and they keep these positions instead of being
// counted anew for that chip.
constexpr nictest_entry_t sysop_traffic[] = {
    {"extlb_test -case 3 -subcase 1 -poll", "External Loopback Test (Built-in)", none,          40}, // 1
    {"tdwe_prbs_test",                      "PRBS Loopback Test",                TV,           454}, // 2
    {"extlb",                               "External Loopback Test (Socket)",   none,          40}, // 3
    {"omdmi_test",                          "Optical Module I2C Test",           NB | SK | TV, 470}, // 4
    {"rmu_lpbk",                            "NCSI(rmu) loopback Test",           NB | SK | TV, 471}, // 5
};

// Rows 2 to 4 are all host DMA tests with the number 255, divided by chip. NA, NB and SK have the
// cpu command that rodod_tests also lists. TV, QL and SK2 have two rows, one with hdma and one
// with hdma_test, so a chip of this kind matches both. SK2 is a name of its own next to SK, and a
// row meant for both has to list both. The first and last rows, for NVRAM and provisioning, are
// marked none.
constexpr nictest_entry_t sysop_rodod[] = {
    {"nvram_test",             "NVRAM Test",                  none,           32}, // 1
    {"cpu -cpu rodod -b hdma", "RODOD hostDMA Test",          NA | NB | SK,  255}, // 2
    {"hdma",                   "Dazorez hostDMA Test",        TV | QL | SK2, 255}, // 3
    {"hdma_test 0 0 0 0",      "Dazorez hostDMA Test (hwrm)", TV | QL | SK2, 255}, // 4
    {"provision_check",        "Provisioning check",          none,          477}, // 5
};

// Rows 3 and 4 have the same title and the number 458 and differ just in -once, so a list that
// shows titles alone can't tell them apart; the place does. Both are marked none. The blind LED
// test in row 2 names NA, NB, SK and TV, but not QL, while the crash check in row 1 names NB, TV
// and QL. No chip set can be taken over from one row to the next.
constexpr nictest_entry_t sysop_wrap_up[] = {
    {"chdmp_chk",                   "FW Crash Check Test", NB | TV | QL,      457}, // 1
    {"led_test_blind -a -l",        "LED Blind Test",      NA | NB | SK | TV, 448}, // 2
    {"led_test_manual -a -p",       "LED Manual Test",     none,              458}, // 3
    {"led_test_manual -a -p -once", "LED Manual Test",     none,              458}, // 4
};

// The letter that people type is part of the title text, so the order here must agree with it: the
// first group is A, the eighth is H. A new group belongs at the end with the next letter, since
// one put in between would move the groups below it away from their letters. The tables are named
// without a row count, so adding a row to a table needs no change here. With 74 rows in
// register_tests, for instance, group A runs from A1 to A74.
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

// The memory group is empty on purpose of its place: it keeps the traffic group third, in
// agreement with the C in its title. Code that goes through the groups must therefore accept one
// without rows. The same place means different tests in the two catalogues. C3 is the socket
// loopback test "extlb" here, but the CFA TCAM test in nictest_groups, so a place has a meaning
// only together with the chosen test_table.
constexpr production::test_group sysop_groups[] = {
    {"Group A. Basic Tests (PCI/Register etc.)", sysop_basic},
    {"Group B. Memory Tests",                    {}},
    {"Group C. Traffic Tests",                   sysop_traffic},
    {"Group D. RodOD Tests",                     sysop_rodod},
    {"Group E. Wrap Up Tests (on all devices)",  sysop_wrap_up},
};
// clang-format on

}

// Returns a view, not a copy. The group arrays are constants that live as long as the program, so
// the caller may keep the span and must not free or change anything. Its length comes from the
// array chosen, eight groups or five, which means that a group added to either array is seen by
// callers without a change here. The result is never empty, though the sysop list does contain a
// group with no rows.
std::span<const production::test_group> production::groups_of(test_table table) {
    // The comparison is with sysop alone, so this one value leads to the shorter catalogue with
    // its five groups.
    if (table == test_table::sysop) return sysop_groups;
    // Whatever isn't sysop ends up here. A further value added to test_table would silently get
    // this catalogue until it has its own branch above.
    return nictest_groups;
}
