/*
 * Checks the operations of the PHY templates against simulated PHYs: what they write, which links
 * result, how long they wait and how they end on a bus that hangs. In the first test, run() calls
 * the operation of a row through the pointers in bench.phy.ops, and the bench's records are
 * compared with the row. Tests that run operations share one bench among their rows, so each row
 * begins with start(), which clears the records and puts back the PHY, the parameters and the
 * variables. Numbers in the row texts are hexadecimal; speeds and times in the C++ columns are
 * decimal.
 */
#include "vlink_bench.h"

namespace {

using enum vlink::kind;

// These names share a scope with the enumerators that `using enum` brings in, so an operation
// can't have the name of a PHY. A new value also needs its case in run(). Without it, run() would
// return the row's number, and a row that expects no writes would pass without calling anything.
enum operation { init, status, reset, loop, hw_reset, led, action };

// The rows fill this aggregate by position. A new field belongs at the end and needs a default, or
// the existing rows would put their values into the wrong fields. The rows of the timing test stop
// after `writes`.
struct Case {
    // start() copies the template of this kind into params.phys[1], so the words of a row change
    // the copy and not the template.
    vlink::kind phy;
    operation runs;
    uint32_t number; // the argument of `led` and `action`, or the result of `init` and `status`
    // The words apply from left to right after start() has set its defaults, so they can override
    // these: `phys=1` replaces the 2 in num_phys. With one `=` a PHY register is only preset, and
    // the operation may change it. With `==` the reads are pinned, but writes are still recorded.
    std::string given;
    // Pins and PHY registers share one sequence, so a row also fixes the order between them: qp11
    // must drive gpio2 before it writes 1.0. An empty text demands that nothing is written. Writes
    // to chip registers aren't recorded here and show only through `after`, as in `@A5A8=1FF`.
    std::string writes; // all writes in order; "..." stands for any
    // `after` is compared as a string with what state() prints, so it needs upper-case digits, no
    // leading zeros and single spaces: `speed=3E8` can pass, `speed=03E8` can't. `trace` only has
    // to occur somewhere in the trace text. If left empty, neither checks anything.
    std::string after = "", trace = "";
};

// The shared memory begins at 1F000. It has the transmitter's setting at 1F06C, pins at 1F070 and 1F074, taps at 1F080,
// the port's interface at 1F190, and the module policy at 1F358. The PHY's own device is 6. Speeds are hexadecimal too:
// 64 is 100M, 3E8 1G, 9C4 2.5G, 2710 10G, and 4E20 20G.
const std::string hold = "6.FFDE=0 3.8345=C000 ", release = " 3.8345=C001 3.8345=C000 3.8345=0";
// The spaces at the ends of these pieces count, because record() puts exactly one space between
// two writes. `hold`, `lane_init` and `lpi` end with a space, while `release` begins with one and
// so follows a piece without it. Two loomcore rows use this piece, the ones with `req=64` and
// `speed=2710`.
const std::string lane_init = "3.83C0=6000 7.0=0 3.8400=14A 3.8402=800 3.833C=8008 3.8300=195 3.8301=7 3.8302=2 "
                              "3.8308=6000 3.82E2=0 3.0=2040 3.FFE0=140 3.8067=990 ";
// The row with `req=9C4` expects the last of these writes and then `release` at once: for a speed
// that isn't supported, nothing more is set up, but the closing writes still come.
const std::string lpi = "3.8390=7C 3.833E=C000 ";
// These values hold for registers that start at zero. The first write keeps the upper bits that it
// finds: the qp434 row presets 1.A83B=FFFF and expects FE92, where the upper seven bits stay and
// the low nine become 092.
const std::string qp4xx_leds = "1.A83B=92 1.A82C=80 1.A82F=18 1.A832=6 1.A834=0 1.A82B=2F 7.FFFB=FFFD ";
// The writes after 1.A817=9 depend on an answer in 1.A818. The qp423 row that pins this register
// to 0 expects the LED writes directly after 1.A817=9. It also presets the version word at 1FF80
// to 1, so that the expected 0 shows that the failure was stored.
const std::string qp4xx_version = "1.A819=14 1.A81A=C200 1.A81B=0 1.A81C=300 1.A817=9 1.A819=0 1.A81A=C200 1.A817=A ";

// clang-format off
const Case cases[] = {
    {serdes, init, 0, "phys=1 can=700000 ieee_fc=1A0 6.8300=C",
     "6.8329=11 6.832B=400 6.FFE4=1A0 6.10=C00 6.FFE0=1000 6.8300=11 6.8350=3 6.8370=E 6.8372=E000 6.11=60 6.0=1000 6.0=1200"},
    {serdes, init, 0, "ieee_fc=120", "6.8329=0 6.832B=400 6.FFE4=120 6.10=800 6.FFE0=1000 6.8300=11 6.8350=3 6.0=0 6.FFE0=1200"},
    {serdes, init, 0, "mode=2 speed=64 6.8300=FFFF 6.FFE0=1040", "6.8300=FFCE 6.FFE0=2100"},
    {serdes, init, 0, "mode=2 speed=9C4 req_duplex=2", "6.8300=8 6.FFE0=0", "", "Invalid line_speed 0x9c4\n"},
    {xgxs, init, 0, "speed=2710 6.FFE0=1200 6.8300=10 6.8350=3 6.8308=1F", "6.FFE0=0 6.8300=1 6.8350=0 6.0=0 6.FFE0=100 6.8308=6014"},
    {xgxs, init, 0, "speed=3E8 phys=1 features=1 6.8308=3F",
     "6.80BC=FFFF 6.80CC=FFFF 6.80DC=FFFF 6.80EC=FFFF 6.8067=FFFF 6.8077=FFFF 6.8087=FFFF 6.8097=FFFF ... 6.8308=20"},
    {xgxs, init, 0, "phys=1 loop=5", "... 6.8308=6010", "", "not SGMII, no AN\n"},
    {serdes, status, 0, "phys=1 6.812B=D0F 6.FFE4=180 6.FFE5=100 6.14=20 6.832C=1", "", "up=1 speed=3E8 duplex=1 flow=200 status=28026F"},
    {xgxs, status, 0, "phys=1 6.812B=61D 6.10=800 6.13=C00 6.14=40", "", "speed=2710 flow=100 status=8C0075", "pause_result CL73 0xb\n"},
    {xgxs, status, 0, "phys=1 6.812B=105 6.8305=2 forced_flow=300", "", "speed=64 duplex=2 flow=300 status=E7", "1G parallel detect"},
    {serdes, status, 1, "6.812B=404", "", "up=0 status=20", "link speed unsupported  gp_status 0x400\n"},
    {serdes, status, 0, "phys=1 up=1", "6.0=1000", "up=0 flow=400", "Signal is not detected."},
    {serdes, status, 0, "phys=1 6.80B0=8000 6.8371=100 6.8330=610", "", "", "CL73 state-machine is not stable."},
    {serdes, status, 0, "phys=1 6.80B0=8000 6.8371=500 6.8330=600", "", "", "No CL37 FSM"},
    {serdes, status, 0, "phys=1 6.80B0=8000 6.8371=500 6.8330=610", "6.0=0 6.FFE0=1200"},
    {serdes, reset, 0, "port=1", "", "@A5A8=1FF0000"},
    {xgxs, reset, 0, "", "", "@A5A8=1FF"},
    {xgxs, loop, 0, "req=3E8", "5.FFE0=4000"},
    {xgxs, loop, 0, "@1033C=7 @A758=1", "5.FFDE=2800 5.0=6041 6.FFDE=2", "@1033C=7"},
    {xgxs, action, 3, "port=1 @10350=9", "", "@10350=0 @10354=6"},

    {loomcore, init, 0, "req=64 @1F190=3000000",
     hold + lane_init + "3.83C0=0 " + lpi + "3.FFE0=1140 3.8300=100 3.8301=3 3.8301=7 3.8300=110" + release, "mode=3"},
    {loomcore, init, 0, "@1F190=1000000 phys=1 speed=3E8 req=3E8", "... 3.FFE0=140 3.8300=1 3.8301=3 3.8301=7 3.8300=11" + release, "", "1G Fiber\n"},
    {loomcore, init, 0, "@1F190=1000000 req=9C4", "... 3.833E=C000" + release, "", "Speed not supported: 0x9c4\n"},
    {loomcore, init, 0, "@1F190=1000000 speed=2710",
     hold + lane_init + "3.821E=8000 3.8302=3 7.0=0 3.8400=14A 3.8402=880 3.833C=8008 3.8300=184 3.8301=6 3.8308=6005 "
     "3.82E2=A370 3.8067=230 3.8300=18D 3.833C=8088 " + lpi + "3.0=100 3.8302=2 3.821E=0" + release},
    {loomcore, init, 0, "@1F190=2000000 req0=2710 module", "... 3.8308=6009 3.82E2=BEB2 3.8067=3260 ...", "media=1 req=2710 3.8345=0"},
    {loomcore, init, 0, "@1F190=2000000 req0=2710 @1F080=51234 @3040344=8 @1F070=1", hold + "gpio0=0 ... 3.82E2=9234 3.8067=3560 ..."},
    {loomcore, init, 0, "@1F190=2000000 req0=2710 module eeprom=3:0", "...", "media=5 3.8300=11", "Setting 1G Fiber\n"},
    {loomcore, init, 0, "@1F190=3100000 can=D00000 flags=10 @A758=1 req_flow=300",
     "6.FFDE=201 3.8345=C000 3.8301=7 1.7=0 3.83C0=7415 3.8309=6190 7.0=0 1.96=2 3.82E2=0 3.82E3=3800 3.8301=7 6.FFDE=0 "
     "7.8131=1 6.FFDE=201 3.8087=2690 3.8097=2690 3.82E6=3F0 3.82E8=3F0 7.11=A0 7.12=C000 3.8350=1 7.10=C00 3.8349=100 "
     "3.8329=1F 6.FFDE=2 3.80EA=800 3.8142=7 6.FFDE=201 6.FFDE=2 7.0=1200 6.FFDE=201" + release, "checks=4 ieee_fc=1A0"},
    {loomcore, init, 0, "@1F190=3000000 loop=5 3.8015=FF",
     hold + "3.8301=7 3.82E3=3F00 7.11=0 7.0=0 3.8329=1 3.8349=A 1.96=2 6.FFDE=0 3.8015=EE 3.8016=303 6.FFDE=0 1.0=2040 "
     "1.7=B 3.8309=30 3.83B0=9 3.83C0=F9 3.0=4000 3.0=0" + release},
    {loomcore, init, 0, "@1F190=4000000 speed=4E20",
     hold + "3.80B9=90 3.80D9=90 3.83C2=E070 3.83C3=C0D0 3.83C4=A0B0 3.83C5=8090 3.83C6=F0F0 3.83C7=F0F0 3.83C8=F0F0 "
     "3.83C9=F0F0 3.8308=6008 3.833C=8088 3.82E2=CAD0 3.8067=2220" + release},
    {loomcore, init, 1, "@1F190=4000000 speed=2710", hold + "3.8345=0", "", "Speed not supported yet\n"},
    {loomcore, init, 1, "@1F190=5000000", hold + "3.8345=0", "", "Unsupported Serdes Net Interface 0x5000000\n"},
    {loomcore, status, 0, "phys=1 port=1 @A720=3 @A75C=1 3.81D1=800 3.81D3=F02 3.81D4=8000 7.81D4=8080 7.10=400 7.13=400 7.14=80",
     "3.8345=1 3.8345=0", "up=1 speed=2710 duplex=1 flow=300 status=840075", "lane 3 gp_speed 0xf02\n"},
    {loomcore, status, 0, "phys=1 3.81D1=1 3.81D2=F02 3.81D4=1000 7.FFE4=80 7.FFE5=80", "...", "speed=3E8 flow=300 status=4006F"},
    {loomcore, status, 0, "req=4E20 3.1=4 3.81D2=1F forced_flow=100", "...", "up=1 flow=100"},
    {loomcore, status, 0, "loop=3 flags=10 3.834D=1 3.81D2=3", "...", "up=1 speed=9C4"},
    {loomcore, status, 0, "media=F0 3.81D1=EEEE up=1", "...", "up=0 checks=4"},
    {loomcore, reset, 0, "flags=10 @1F070=2 can=800000 3.FFE0=4001 3.0=3 3.8000=11 3.8017=FFF 3.8016=FFFF",
     "gpio1=1 gpio0=1 6.FFDE=200 3.8345=C000 3.FFE0=1 3.0=2 6.FFDE=0 3.8000=1 3.8017=F00 3.8015=33 3.8016=F5F5 6.FFDE=200",
     "@40500B4=804A0000"},
    {loomcore, reset, 0, "can=800000", "6.FFDE=0 ... 3.8015=11 3.8016=101 6.FFDE=0"},
    {loomcore, loop, 0, "req=2710", "3.FFE0=4000 3.0=1"},
    {loomcore, loop, 0, "flags=10 @A758=1", "6.FFDE=0 3.8000=10 3.8017=C 6.FFDE=201"},
    {loomcore, hw_reset, 0, "@1F070=3000000 @AA78=1 @AA7C=1", "gpio2=1", "@AC30=C0E @AA74=1 @AA78=0 @AA7C=0"},

    {qp11, init, 0, "", "gpio2=1 1.0=A040 1.CA0A=8288 1.C800=7FBF 1.CA09=100 2.9002=1", "", "control reg 0x2040 (after 2 ms)\n"},
    {qp11, init, 0, "1.0==8000", "... 2.9002=1", "", "control reg 0x8000 (after 1000 ms)\n"},
    {qp11, status, 1, "1.A=1 1.C809=200 req_flow=100 7.10=400 7.13=400", "", "speed=2710 flow=100 status=40000"},
    {qp11, status, 0, "1.A=1 1.C809=300", ""},
    {qp11, reset, 0, "", "gpio1=0 gpio2=0"},
    {qp12, init, 0, "1.CA19=1 1.CA1A=203 features=1 4.80CC=10",
     "gpio2=1 1.0=A040 4.80BC=7 4.80CC=17 4.80DC=7 4.80EC=7 7.8370=40C 7.FFE5=20 7.FFE0=1000 7.11=20 7.0=1200 1.9000=400 1.9002=4",
     "@1FF80=10203"},
    {qp12, init, 0, "req=2710 @1F06C=1 1.CA19==0", "gpio2=1 1.0=A040 1.C808=400 1.9001=0 1.9002=3 1.C808=401", "", "initialized after 100 ms\n"},
    {qp12, status, 1, "1.A=1 3.20=1 1.9004=1 1.9001=3", "1.9001=2", "speed=2710 duplex=1 flow=400 fault=1"},
    {qp12, status, 0, "1.A=1", "1.9001=1"},
    {qp12, reset, 0, "", "gpio1=0 gpio2=0"},
    {qp21, init, 0, "module req0=2710 features=1",
     "1.0=8000 1.CA10=18B 1.CA10=18A 1.CA85=1 1.CA10=188 1.CA85=0 1.8002=A002 1.8003=2 1.8000=2C0F 1.8002=A002 1.8003=40 "
     "1.8000=2C0F 1.CA1A=44 1.9002=1 1.CA01=FFFF 1.CA05=FFFF"},
    {qp21, init, 0, "module eeprom=3:0", "... 1.CA1A=44 1.0=40 1.7=D 1.9002=5 1.9000=400"},
    {qp21, init, 0, "can=100000", "... 7.10=0 7.11=20 7.8370=40C 7.FFE4=20 7.FFE0=1000 7.0=1200 1.9002=4 1.9000=400"},
    {qp21, status, 1, "7.8304=2 1.9004=1", "...", "speed=3E8 fault=0"},
    {qp21, status, 0, "7.8304=2 1.C800=8000", "...", "speed=0", "Tx is disabled\n"},
    {qp21, reset, 0, "", "1.CA10=1"},
    {qp21, loop, 0, "", "1.0=1"},
    {qp22, init, 0, "1.C808=71 1.C800=8301 features=1 @1F06C=1 1.C8E4=11",
     "1.9000=24 1.9001=0 1.9002=6 1.C808=1001 1.C800=8001 1.9=0 1.C80E=10 7.8309=20 7.FFE0=100 1.0=2040 1.7=8 1.CA02=FFFF "
     "1.CA05=FFFF 1.C8E4=1001 1.C800=1"},
    {qp22, init, 0, "flags=2 1.C800=300 req=3E8 phys=3", "... 1.C808=1060 1.C800=200 1.9=0 1.0=40 1.7=D 1.C842=C00"},
    {qp22, init, 0, "can=100000", "... 1.C80E=10 7.8309=0 7.FFE0=1300"},
    {qp22, status, 0, "1.C820=5", ""},
    {qp22, status, 1, "1.9002=6 1.C80E=100 1.C820=5", "1.9001=1", "speed=2710 duplex=1", "port 0: External link up in 10G\n"},
    {qp22, status, 1, "1.9002=6 flags=2 1.C820=3 phys=3 req=3E8 1.C842=C01", "1.9001=1 1.C842=1", "speed=3E8"},
    {qp22, status, 0, "1.9002=6 flags=2 1.C820=2001 phys=3 req=3E8", "1.9001=1 1.C842=C00", "speed=0"},
    {qp22, status, 0, "1.9002=6 1.C820=5 port=1", "1.9001=1 1.9000=20 1.C800=100 1.C80E=2", "", "Power fault has been detected on port 2\n"},
    {qp22, status, 0, "1.9002=6 1.9003=20 1.C800=301 media=1", "1.9001=1 1.C800=1 1.9000=24", "media=FF"},
    {qp22, status, 1, "1.9002=6 1.9003=20 1.C820=5 module 1.CA1A=1234",
     "1.9001=1 1.C800=300 1.8005=A001 1.8002=2 1.8003=1 1.8004=8007 1.8000=8002 1.C80E=10 ... 1.C800=100 1.CA1A=1244 1.C800=300 "
     "7.8309=20 ... 1.9000=24", "media=1"},
    {qp22, status, 0, "1.9002=6 1.9003=20 1.C820=5 module @1F358=20000000 features=8", "...", "flags=1084", "Tx is disabled\n"},
    {qp22, reset, 0, "", "1.9002=0", "", "NOT disabling PMD transmitter\n"},
    {qp22, reset, 0, "features=400", "1.9=1 1.9002=0"},
    {qp22, hw_reset, 0, "", "gpio1=0"},
    {qp22, led, 2, "flags=2 1.C808=11 1.C80E=FF", "1.C808=61 1.C80E=F1"},
    {qp22, led, 2, "", ""},
    {qp22, action, 4, "", "", "", "Function 0x4 not supported by QP22\n"},

    {qp31, init, 0, "can=600000 req_flow=100 7.FFE4=80 lanes=10000 @1F190=100000 1.C801=1 1.CA1A=102",
     "gpio2=1 gpio1=1 1.9000=4 1.9002=4 7.FFE4=100 1.CD08=600 7.8350=1 1.96=2 7.11=A0 7.8329=1 7.FFE4=120 7.FFE0=1000 "
     "1.CA1B=FB0C 7.12=8000 7.10=800 7.0=1200", "", "Advertise 1G=1, 10G=1\n"},
    {qp31, init, 0, "req=9C4 req_duplex=2 7.8329=3", "... 7.11=20 7.8329=2 7.FFE4=40 7.FFE0=1000 7.12=8000 ...", "", "Add 2.5G\n"},
    {qp31, init, 0, "loop=5", "... 7.FFE4=0 1.0=2040 1.7=B 1.96=0 7.0=0"},
    {qp31, status, 1, "1.1=4 1.C801=1 1.CA1A=102 1.C820=4 7.1=21 7.14=A0 7.FFE4=80 7.FFE5=80", "1.CA1D=26BC 1.CA46=333",
     "speed=2710 duplex=1 flow=300 status=840240"},
    {qp31, status, 1, "1.1=4 1.C820=8007", "", "speed=9C4 status=80", "XAUI work-around not required\n"},
    {qp31, status, 1, "1.C820=4003 lanes=10000", "4.80FA=8", "speed=3E8"},
    {qp31, status, 1, "1.1=4 1.C820=6004 1.C841=8000", "", "", "XAUI workaround has completed\n"},
    {qp31, status, 0, "1.1=4 1.C820=6004", "", "", "Warning: XAUI work-around timeout !!!\n"},
    {qp31, status, 0, "1.1=4 1.C820=E004 1.C841=8000", "", "", "Warning: XAUI work-around timeout !!!\n"},
    {qp31, reset, 0, "", "gpio2=0"},
    {qp31, action, 2, "", ""},

    {sfx7101, init, 0, "1.C026=3132 1.C027=3334 forced_flow=200", "gpio2=1 1.9002=1 1.C007=8 7.10=800 7.0=200", "@1FF80=31323334"},
    {sfx7101, status, 1, "1.1=4 7.21=4800 7.1=21 7.10=C00 7.13=800", "", "speed=2710 duplex=1 flow=200 status=880040"},
    {sfx7101, status, 0, "", ""},
    {sfx7101, reset, 0, "", "gpio1=0 gpio2=0"},
    {sfx7101, loop, 0, "", "4.C00A=100"},
    {sfx7101, hw_reset, 0, "", "gpio2=0 gpio1=0"},
    {sfx7101, led, 3, "", "1.C009=2"},
    {sfx7101, led, 7, "", "1.C009=0"},

    {qp41, init, 0, "can=5F0000 7.FFE4=FFFF",
     "gpio2=1 1.0=8000 " + qp4xx_version + qp4xx_leds + "1.A8E3=80 1.0=0 7.10=0 7.FFE9=300 7.FFE4=FFFF 7.FFE0=1300 7.20=1000 7.0=3200",
     "@1FF80=10203 @16210=1"},
    {qp41, init, 0, "req=64 req_duplex=2 7.FFE9=301 7.FFE0=FFFF", "... 7.FFE9=1 7.FFF8=8207 7.FFE4=180 7.FFE0=ECBF 7.20=1"},
    {qp41, init, 0, "type=D00 req=3E8", "... 7.FFE9=300 7.FFE4=0 7.20=1"},
    {qp41, status, 0, "1.1=4", ""},
    {qp41, reset, 0, "", "7.0=0 1.0=1"},
    {qp41, hw_reset, 0, "", "gpio1=0"},
    {qp41, led, 2, "", ""},
    {qp423, init, 0, "", ""},
    {qp423, reset, 0, "", "gpio3=0"},
    {qp423, action, 3, "1.A818==0 @1FF80=1", "... 1.A817=9 " + qp4xx_leds + "1.A8E3=80", "@1FF80=0", "Unable to read QP4xx phy fw version(1)\n"},
    {qp423, action, 1, "", ""},
    {qp433, reset, 0, "30.401A=1", "30.401A=8001"},
    {qp433, hw_reset, 0, "", "7.FFE0=40 7.FFF0=8"},
    {qp433, action, 3, "port=1", qp4xx_leds + "1.A8EC=80", "@16214=1"},
    {qp434, reset, 0, "", "30.401A=8000"},
    {qp434, hw_reset, 0, "", "7.FFE0=40 7.FFF0=8"},
    {qp434, action, 3, "1.A83B=FFFF", "1.A83B=FE92 ... 1.A8EC=80"},

    {qg51se, init, 0, "@1F074=200 can=1F0000 req_flow=300 m.4=1 eee=3FFFF",
     "gpio1=1 m.0=8000 m.1C=3800 m.1C=B860 m.1B=FFFD m.1C=7800 m.1C=F900 m.9=300 m.4=DE1 m.0=1300", "eee=10000"},
    {qg51se, init, 0, "req=64 req_duplex=2 m.4=FFFF flags=2000 features=200 @1FF00=130", "... m.9=0 m.18=8207 7.3C=6 m.4=F21F m.0=2000"},
    {qg51se, init, 0, "flags=2000 @1FF00=131 eee_mode=E0000001 m.15=3", "... m.17=D40 m.15=2 7.3C=4 m.4=0 m.0=100",
     "eee=30220001 @A8A0=A00 @A888=FC20"},
    {qg51se, init, 0, "flags=2000 @1FF00=131 eee_mode=B0012340", "... 7.3C=4 ...", "eee=90221234 @A8A0=12340"},
    {qg51se, init, 0, "flags=2000 @1FF00=131 @1F388=3 @A84C=1", "... 7.3C=0 ...", "eee=20003 @A8A0=6000 @A84C=0"},
    {qg51se, init, 0, "flags=2000 @1FF00=131 eee_mode=F0000000", "... 7.3C=0 ...", "", "Failed to configure EEE timers\n"},
    {qg51se, status, 1, "m.19=604 m.1=20 m.6=1 m.4=400 m.5=520 m.A=400", "", "speed=3E8 duplex=2 flow=300 status=49440"},
    {qg51se, status, 1, "m.19=404 speed=A duplex=2", "", "speed=0 duplex=2 status=80"},
    {qg51se, status, 1, "m.19=704 flags=2000 @1FF00=131 7.3C=4 7.3D=6", "", "eee=43000000", "EEE negotiated - 1G\n"},
    {qg51se, status, 0, "m.19=700", ""},
    {qg51se, reset, 0, "@1F074=200", "m.0=800 gpio1=0"},
    {qg51se, loop, 0, "port=1 m.0=3001", "m.9=1800 m.0=141 m.18=7 m.18=8407", "@1005C=1 @160414=2710"},
    {qg51se, led, 2, "m.1C==35AA", "m.1C=3400 m.1C=B501"},
};
// clang-format on

uint32_t run(VlinkBench& bench, const Case& c) {
    // Nothing here tests a pointer for null, so a row may only name an operation that the template
    // has. TemplatesDescribeTheirPhys shows which these are: qp11, for example, has no `loop`.
    const vlink::operations& ops = bench.phy.ops;
    switch (c.runs) {
    // The results of `init` and `status` go back to the test, which compares them with the row's
    // number. A loomcore `init` returns 1 when it refuses the set-up, as for the interface
    // 5000000.
    case init: return ops.config_init(bench.on, bench.vars);
    case status: return ops.read_status(bench.on, bench.vars);
    case reset: ops.link_reset(bench.on); break;
    case loop: ops.config_loopback(bench.on); break;
    case hw_reset: ops.hw_reset(bench.on); break;
    case led: ops.set_link_led(bench.on, static_cast<uint8_t>(c.number)); break;
    case action: ops.phy_specific_func(bench.on, c.number); break;
    }
    // The operations that leave the switch by `break` give no result to compare. Returning the
    // row's own number makes the caller's comparison hold, so such a row is judged by its writes,
    // state and trace alone.
    return c.number;
}

// The match covers the whole text, so a pattern without `...` must equal it. `... 7.3C=0 ...`
// needs a write before and one after 7.3C=0, because of the spaces around it. `?`, `[` and the
// backslash are special to Tcl too, so patterns must not contain them as plain characters.
bool matches(const std::string& writes, std::string pattern) {
    // A `*` matches any run of characters, even an empty one. Each turn takes away three dots and
    // adds none, so the loop ends.
    for (size_t at; (at = pattern.find("...")) != pattern.npos;) pattern.replace(at, 3, "*");
    return Tcl_StringMatch(writes.c_str(), pattern.c_str());
}

TEST(Vlink, EachTemplateRunsItsOperations) {
    VlinkBench bench;
    for (const Case& c : cases) {
        // `c` must stay a reference: the row's index is the distance of its address from the start
        // of the array, which a copy wouldn't have.
        SCOPED_TRACE(format("case %td: %s", &c - cases, c.given.c_str()));
        bench.start(c.phy, c.given);
        EXPECT_EQ(run(bench, c), c.number);
        EXPECT_PRED2(matches, bench.written, c.writes);
        // Looking up a chip register also notes it in chip_words, and the next start() sets the
        // noted registers to zero. A register that an operation changes but no row names would
        // keep its value for the rows that follow.
        EXPECT_EQ(bench.state(c.after), c.after);
        EXPECT_NE(bench.said.find(c.trace), std::string::npos) << bench.said;
    }
}

// This test presets no status registers: the simulated PHY has a link only after the right set-up.
TEST(Vlink, ALinkComesWithTheSetUpAndGoesWithCableAndReset) {
    struct {
        vlink::kind phy;
        const char* given;
        // Decimal, unlike the numbers of registers and members in `given`: `speed=64` goes with
        // 100. `partner=2500` is decimal as well, since given() passes the whole word to the
        // simulated board.
        uint32_t mbps;
        // clang-format off
    } const links[] = {
        {serdes,   "phys=1 can=100000", 1000},            {serdes,   "can=200000", 2500},
        {serdes,   "mode=2 speed=64", 100},               {xgxs,     "speed=2710", 10000},
        {xgxs,     "phys=1 can=500000", 10000},           {xgxs,     "phys=1 can=500000 partner=1000", 1000},
        {loomcore, "partner=100", 100},                   {loomcore, "@1F190=1000000 speed=2710", 10000},
        {loomcore, "@1F190=1000000 req=3E8", 1000},       {loomcore, "@1F190=2000000 req0=2710 module", 10000},
        {loomcore, "@1F190=3000000 loop=5", 10000},       {loomcore, "@1F190=3000000 can=500000 @A758=1", 10000},
        {loomcore, "@1F190=3000000 can=100000 port=1 @A750=1 @A75C=1", 1000},
        {qp11,     "", 10000},                            {sfx7101,  "", 10000},
        {qp12,     "req=2710", 10000},                    {qp12,     "", 1000},
        {qp21,     "module req0=2710", 10000},            {qp21,     "module eeprom=3:0", 1000},
        {qp21,     "module can=100000", 1000},            {qp22,     "module", 10000},
        {qp22,     "module req=3E8", 1000},               {qp22,     "module can=100000", 1000},
        {qp31,     "can=700000", 10000},                  {qp31,     "can=700000 partner=2500 1.C801=1", 2500},
        {qp31,     "can=700000 partner=2500", 1000},      {qp31,     "loop=5", 10000},
        {qg51se,   "can=1F0000", 1000},                   {qg51se,   "can=1F0000 partner=100", 100},
        {qg51se,   "can=30000 req_duplex=2", 10},         {qg51se,   "req=64", 100},
    };
    // clang-format on
    VlinkBench bench;
    // Returns the speed of the link, or 0 if there is none. read_status must run in both cases,
    // because it refreshes `vars`. For the direct type its result doesn't tell whether the link is
    // up, so phy_link_up decides: among the cases above, loomcore returns 0 with up=1, and serdes
    // returns 1 with up=0.
    const auto link = [&]() -> uint32_t {
        const bool answer = bench.phy.ops.read_status(bench.on, bench.vars);
        return (bench.phy.type == EXT_PHY_TYPE_DIRECT ? bench.vars.phy_link_up : answer) ? bench.vars.line_speed : 0;
    };
    for (const auto& c : links) {
        SCOPED_TRACE(format("link %td: %s", &c - links, c.given));
        // The link_reset of serdes and xgxs changes A5A8 in the chip and writes nothing to the
        // PHY. start() clears only chip registers that some words have named, so without this word
        // the reset of one row would reach into the next.
        const std::string given = std::string("@A5A8=0 ") + c.given;
        bench.start(c.phy, given);
        // Without this check, a link that is there from the start would make the set-up look
        // successful.
        EXPECT_EQ(link(), 0u);
        EXPECT_EQ(bench.phy.ops.config_init(bench.on, bench.vars), 0);
        EXPECT_EQ(link(), c.mbps) << bench.said;

        bench.given("unplugged");
        EXPECT_EQ(link(), 0u);
        // `module` and `partner=1000` reach the board through the same fail() as `unplugged`, so
        // the row's words are given again after the repair. config_init isn't called again: the
        // set-up has to outlast the time without a cable.
        bench.board->repair();
        bench.given(given);
        EXPECT_EQ(link(), c.mbps);
        bench.phy.ops.link_reset(bench.on);
        EXPECT_EQ(link(), 0u);
    }
}

// The times are milliseconds, and a sum lists waits that follow one another, such as 2 + 30 for a
// QP12. The `writes` of these rows are empty but aren't compared.
TEST(Vlink, WaitsTakeTheirTime) {
    // The simulated PHY needs 2 ms for a reset, and a QP12 30 ms for its firmware.
    const std::pair<Case, double> waits[] = {
        {{xgxs, loop, 0, "", ""}, 200},
        {{qp11, init, 0, "1.0==8000", ""}, 1000},
        {{qp12, init, 0, "", ""}, 2 + 30},
        {{qp12, init, 0, "1.CA19==0", ""}, 2 + 1000},
        {{qp21, init, 0, "module", ""}, 2 + 100 + 150 + 200},
        {{qp21, init, 0, "module 1.8000==4", ""}, 2 + 450 + 100},
        {{qp31, init, 0, "", ""}, 500 + 500},
        {{qp31, status, 0, "1.1=4 1.C820=E000", ""}, 3000},
        {{qp31, status, 0, "1.1=4 1.C820=6000", ""}, 3000},
        {{qg51se, init, 0, "", ""}, 1 + 50 + 2 + 50},
    };
    VlinkBench bench;
    for (const auto& [c, ms] : waits) {
        bench.start(c.phy, c.given);
        // Read after start(), so that preparing the row doesn't count. Only the difference
        // matters, because the rows share one bench and its clock runs on.
        const uint64_t before = bench.chip.clock.now();
        run(bench, c);
        // The clock counts nanoseconds, so 1e6 of them make a millisecond.
        const double took = static_cast<double>(bench.chip.clock.now() - before) / 1e6;
        // The lower bound finds a wait that is cut short, the upper one a wait that is too long or
        // repeated. For 32 ms the upper bound is 35.28 ms, for 3000 ms it is 3122 ms.
        EXPECT_GE(took, ms);
        EXPECT_LT(took, 1.04 * ms + 2); // the accesses take their time too
    }
}

// By its row `0 0 EBF 4 xxx-----`, serdes has type 0, no flags, EBF as supported, media type 4 and
// only the first three operations. Nothing compares the rows with the list of kinds, so a new
// template is checked only once it has a row.
TEST(Vlink, TemplatesDescribeTheirPhys) {
    // Each row has the type, the flags, what the PHY supports, the media type, and an x for each operation that isn't
    // null.
    // clang-format off
    const std::pair<vlink::kind, const char*> rows[] = {
        {qp21,     "600 1008 F50 FF xxxxx---"},   {qp22,    "900 1004 D50 FF xxx-xxxx"},
        {qp41,     "700 44 EDF 4 xxx-xxx-"},      {qp423,   "B00 1044 EDF 4 xxx-x-xx"},
        {qp433,    "D00 5044 EDC 4 xxx-xxxx"},    {qp434,   "1100 44 EDC 4 xxx-xxxx"},
        {qg51se,   "E00 8 E9F 4 xxxx--xx"},       {null,    "FF00 8 0 FF --------"},
        {serdes,   "0 0 EBF 4 xxx-----"},         {xgxs,    "0 0 F7F F1 xxxx---x"},
        {loomcore, "0 1000 200F5F 0 xxxx-x--"},   {sfx7101, "800 4 EC0 4 xxxxxxx-"},
        {qp31,     "300 0 F70 F0 xxx-x--x"},      {qp11,    "400 8 D40 2 xxx-x---"},
        {qp12,     "500 8 D50 1 xxx-x---"},
    };
    // clang-format on
    for (const auto& [kind, expected] : rows) {
        const vlink_phy_t& phy = vlink::template_of(kind);
        // Gives one character for each pointer, in the order of the arguments. The braces make the
        // string from a list of characters.
        const auto marks = [](auto*... slots) { return std::string{(slots ? 'x' : '-')...}; };
        // The binding needs exactly one name for each member, so a ninth operation stops the build
        // until it is added here; the rows then need a ninth mark. The marks follow the order in
        // which the members are declared.
        const auto& [a, b, c, d, e, f, g, h] = phy.ops;
        EXPECT_EQ(format("%X %X %X %X ", phy.type, phy.flags, phy.supported, phy.media_type) +
                      marks(a, b, c, d, e, f, g, h),
                  expected);
        // A template's address is only a placeholder until its user sets one, as start() does with
        // 5. `null` is a vlink::kind here, not a pointer.
        EXPECT_EQ(phy.address, kind == null ? 0 : 0xFF);
    }
}

// `null` isn't in the list, since its template has no operations that could be called.
TEST(Vlink, ABusThatHangsEndsEveryTemplateWithoutALink) {
    VlinkBench bench;
    for (const auto kind :
         {qp21, qp22, qp41, qp423, qp433, qp434, qg51se, serdes, xgxs, loomcore, sfx7101, qp31, qp11, qp12}) {
        SCOPED_TRACE(static_cast<int>(kind));
        // This `stuck` isn't the `==` form. The word names no register or member, so given()
        // passes it whole to the board as a fault. 0x40500AC lies AC above the base that start()
        // puts into mdio_base. The fault is there before the first operation runs.
        bench.start(kind, "stuck=0x40500AC:0x2000FFFF");
        bench.phy.ops.link_reset(bench.on);
        EXPECT_EQ(bench.phy.ops.config_init(bench.on, bench.vars), 0);
        EXPECT_EQ(bench.phy.ops.read_status(bench.on, bench.vars), 0);
        // A result of 0 doesn't rule out a link for serdes, xgxs and loomcore, which report it in
        // `vars`. start() has cleared this member, so the check fails if an operation sets it in
        // spite of the failed accesses.
        EXPECT_FALSE(bench.vars.phy_link_up);
        // Comparing two truth values covers both directions: the message must appear for thirteen
        // kinds and must not appear for qp423.
        EXPECT_EQ(bench.times_said(" phy register failed\n") != 0, kind != qp423); // its operations only set a pin
    }
}

}
