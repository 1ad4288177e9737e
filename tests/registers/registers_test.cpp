#include <algorithm>
#include <cstdlib>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include <gtest/gtest.h>
#include <tcl.h>

#include "registers/registers.h"

namespace {
struct reading {
    uint32_t address, value;
    std::string text;
};

void expect_texts(std::span<const reading> readings) {
    for (const reading& r : readings) EXPECT_EQ(regdec_decode_reg(r.address, r.value), r.text);
}

using interpreter = std::unique_ptr<Tcl_Interp, decltype(&Tcl_DeleteInterp)>;

interpreter make_interpreter() {
    Tcl_FindExecutable(nullptr);
    return {Tcl_CreateInterp(), &Tcl_DeleteInterp};
}

std::string evaluate(const interpreter& interp, const std::string& script) {
    Tcl_Eval(interp.get(), script.c_str());
    return Tcl_GetStringResult(interp.get());
}
}

TEST(registers, print_in_words) {
    const reading readings[] = {
        // Registers with a description, without one, and with a long one
        {0x403100c, 0xffffffff,
         "\nCLKCTRL_CLK_TS_DISABLE: 403100c=ffffffff(ACCESS:RW  DataWidth:4)\n"
         "This register disables time sync clk clients.\n"},
        {0x4031000, 0, "\nCLKCTRL_CLK_CORE_DISABLE: 4031000=00000000(ACCESS:RW  DataWidth:32)\n"},
        {0x6400100, 0x20,
         "\nCPMU_CPU_SLEEP_DEBOUNCE_CNTL: 6400100=00000020(ACCESS:RW  DataWidth:8)\n"
         "Reg removed in Tavik B0!!! De-bounce Timer Setting for CPU sleep status\n"
         "signals. Unit is in Number of 25MHz Clock Cycles. Default is 32 25MHz\nClocks.\n"},

        // Fields: with short names, with long names, with a negative value, and not documented
        {0x4010348, 0x127,
         "\nIPC_CHIP_TOP: 4010348=00000127(ACCESS:  DataWidth:9)\nMulti Field Register. \n    Debug\n"
         "      debug_cm (5:0) :        0x27 (39 decimal)  \n    Debug\n"
         "      debug_byp (8:8) :       0x1 (1 decimal)\n"},
        {0x6400018, 0x51f,
         "\nCPMU_KONG_CLK_POLICY: 6400018=0000051f(ACCESS:  DataWidth:11)\nMulti Field Register. \n"
         "    Field removed\n      KONG_CLK_SLOWDN_SW_TQ_A0 (4:0) : 0x1f (31 decimal)  \n"
         "    Field removed\n      RUNTIME_KONG_CLK_ALT_EN_TQ_A0 (8:8) : 0x1 (1 decimal)  \n"
         "    Field removed\n      KONG_FCLK_ENABLE_TQ_A0 (10:10) : 0x1 (1 decimal)\n"},
        {0x6400158, 0x80000001,
         "\nCPMU_PCIE_STATUS2: 6400158=80000001(ACCESS:  DataWidth:32)\nMulti Field Register. \n"
         "    Each bit indicates corresponding Function is in D0uninitialized state\n"
         "      PCIE_D0USTATE (31:0) : 0x80000001 (-2147483647 decimal)\n"},
        {0x4032004, 0xa5, "\nAVS_STATUS: 4032004=000000a5(ACCESS:  DataWidth:8)\nMulti Field Register.\n"},

        // An address between two words of an array belongs to the array, but one inside a register is unknown
        {0x4032049, 0x12,
         "\nAVS_WRAP_MSTR[0x2]: 4032049=00000012\nMASTER_TAP_MODULE Registers, Ref=master_tap_module.\n"},
        {0x4031001, 1, "\n(Unknown CLKCTRL GRC: 0x4031001=00000001)\n"},

        // Registers of the PCI configuration space: without a description, with a field, and inside an array
        {0x38, 0x12345678, "\nPCIER_REG_RESERVED: 00038=12345678(ACCESS:Unknown Access  DataWidth:32)\n"},
        {0x11c, 0x80000000,
         "\nPCIER_REG_HEADER_LOG1: 0011c=80000000(ACCESS:RO  DataWidth:32) "
         "Path= i_cfg_func.i_cfg_public.i_cfg_adv_err_cap \n"
         "     First DW of TLP header associated with Error. Path=\n    i_cfg_func.i_cfg_public.i_cfg_adv_err_cap\n"
         "      PCIER_REG_HEADER_LOG1_HEADER_LOG1 (31:0) : 0x80000000 (-2147483648 decimal)\n"},
        {0x40d, 7, "\nPCIER_REG_UNUSED_1B_EP[0x2]: 0040d=00000007\n"},
    };
    expect_texts(readings);
}

// Each register has a value whose meaning is known, and the printed text must contain these lines.
TEST(registers, tell_what_a_board_is_asked_for) {
    const struct {
        uint32_t address, value;
        std::vector<std::string> lines;
    } cases[] = {
        // The PCIe link has 16 lanes at 8 GT/s, and its power management (ASPM) is off. The device could run at 16 GT/s
        {0xbc, 0x11030040, {"LINK_WIDTH (25:20) : 0x10 ", "LINK_SPEED (19:16) : 0x3 ", "ASPM_CONTROL (1:0) : 0x0 "}},
        {0xb8, 0x00000104, {"MAX_LINK_WIDTH (9:4) : 0x10 ", "MAX_LINK_SPEED (3:0) : 0x4 "}},
        {0x110, 0x00001040, {"REPLAY_TIMEOUT (12:12) : 0x1 ", "BAD_TLP (6:6) : 0x1 ", "RECEIVER_ERROR (0:0) : 0x0 "}},
        {0x1cc, 0x00400010, {"TOTALVF (31:16) : 0x40 ", "INITIALVF (15:0) : 0x10 "}},
        {0x1b0,
         0x1b810018,
         {"LTR_CAP_NEXT (31:20) : 0x1b8 ", "LTR_CAP_VER (19:16) : 0x1 ", "LTR_CAP_ID (15:0) : 0x18 "}},
        {0x244, 0x0028001f, {"L1SUB_PWR_ON_VALUE (23:19) : 0x5 ", "PM_L1_2_SUPP (0:0) : 0x1 "}},

        // Two registers for the clocks of the processors. A later chip has removed the fields of the second one
        {0x3042030,
         0x01f00009,
         {"RODOD_RUNTIME_APE_CLK_ALT_EN_STA (0:0) : 0x1 ", "RODOD_APE_FCLK_ENABLE_STA (3:3) : 0x1 ",
          "RODOD_BONO_CLK_SLOWDN_STA (24:20) : 0x1f "}},
        {0x6400024, 0x00030400, {"TLP_CLK_ENABLE_TQ_A0 (10:10) : 0x1 ", "PCI_CFG_CLK_SLOWDN_SW_TQ_A0 (20:16) : 0x3 "}},

        // Two DMA engines: one works for virtual function 18 of function 3, and the other is doing its second transfer
        {0x3907130,
         0x01001203,
         {"KONG_pfid_5_A0 (4:0) : 0x3 ", "KONG_vfid_5_A0 (19:8) : 0x12 ", "KONG_vfid_valid_5_A0 (24:24) : 0x1 "}},
        {0x3b0d03c, 0x00000004, {"BONO_CDUDMA_DESC_STATUS_0 (1:0) : 0x0 ", "BONO_CDUDMA_DESC_STATUS_1 (3:2) : 0x1 "}},
    };
    for (const auto& c : cases) {
        const std::string_view text = regdec_decode_reg(c.address, c.value);
        for (const std::string& line : c.lines) EXPECT_NE(text.find(line), text.npos) << line << "\n" << text;
    }
}

TEST(registers, belong_to_the_block_of_their_window) {
    const reading readings[] = {
        {0x2efc, 1, "\n(Unknown PXP GRC: 0x02efc=00000001)\n"},
        {0x2f00, 1,
         "\nPXP_DBGMUX_DBG_SELECT: 02f00=00000001(ACCESS:RW  DataWidth:8)\n"
         "DBGMUX register for selecting a line to output\n"},
        {0x264000, 1, "\n(Unknown GRC_DBGMUX GRC: 0x264000=00000001)\n"},
        {0x3b0f100, 1, "\n(Unknown GRC_BONO_CFCM_CFL GRC: 0x3b0f100=00000001)\n"},
        {0x60004, 0x5a, "\nPCSD0_ARRAY[0x1]: 60004=0000005a\n\n"},
        {0x7f00003, 0, "\nNICCGPV_ARRAY[0x0]: 7f00003=00000000\n\n"},
        {0x703fffc, 1, "\nNVA_ATI_ARRAY[0xffff]: 703fffc=00000001\n\n"},
        {0x7040000, 1, "\n(Unknown NVA_ATI GRC: 0x7040000=00000001)\n"},
        {0x4038010, 0, "(Undefined vtmon_aon GRC4038010=00000000)"},
        {0x1c2d00, 1,
         "\nTXP[1]:\n\nTXP0_DBGMUX_DBG_SELECT: 1c0d00=00000001(ACCESS:RW  DataWidth:8)\n"
         "DBGMUX register for selecting a line to output\n"},
        {0xffffffff, 0, "\n(Unknown GRC_PRIMATE_PKT_DEBUG GRC: 0xffffffff=00000000)\n"},

        // After the addresses of the debug multiplexers, there are more registers of the Dazorez
        {0xc0000e04, 1,
         "\nGRC_PRIMATE_AMAC_IO_STATUS: c0000e04=00000001(ACCESS:  DataWidth:18)\nMulti Field Register.\n"},
        {0xb0403128, 0xffffffff,
         "\nGRC_PRIMATE_AMAC_GMAC_FIFOACCESSDATA: b0403128=ffffffff(ACCESS:  DataWidth:32)\nMulti Field Register. \n"
         "    Field removed\n      AMAC_GMAC_FIFODATA (31:0) : 0xffffffff (4294967295 decimal)\n"},
        {0xefffffff, 1,
         "\nGRC_PRIMATE_SOC_ACCESS_WINDOW3[0xffffff]: efffffff=00000001\n"
         "SOC access using Window3 configuration registers\n"},
    };
    expect_texts(readings);
}

TEST(registers, of_the_mac_show_two_words) {
    EXPECT_EQ(regdec_xlmac(8, 0x3fe8, 1),
              "\nXLMAC_XLMAC_RX_MAX_SIZE: 00008=00000001 00003fe8(ACCESS:RW  DataWidth:64)\n");
    EXPECT_EQ(regdec_xlmac(0x36, 0x12, 0x34), "\n(Unknown XLMAC GRC: 0x00036=00000012)\n");
}

TEST(registers, cut_a_text_that_is_too_long) {
    std::string_view text = regdec_decode_reg(0x6520084, 0);
    EXPECT_EQ(text.size(), REGDEC_TEXT_SIZE - 1);
    EXPECT_EQ(text.data()[text.size()], '\0');
}

// The script registers/decode.tcl checks the tables, and must find no mistake. It also explains the values of
// registers, and the program must print the same texts.
TEST(registers, print_as_their_sound_tables_say) {
    interpreter interp = make_interpreter();
    ASSERT_EQ(Tcl_EvalFile(interp.get(), "registers/decode.tcl"), TCL_OK) << Tcl_GetStringResult(interp.get());
    EXPECT_EQ(evaluate(interp, "registers::faults"), "");

    std::string addresses = evaluate(interp, R"(
        set n 0
        foreach block [lsort [array names registers::rows]] {
            foreach row $registers::rows($block) { if {[incr n] % 11 == 0} { lappend list [lindex $row 0] } }
        }
        set list
    )");
    uint32_t value = 1;
    for (const char* next = addresses.c_str(); *next;) {
        char* end;
        uint32_t address = uint32_t(std::strtoul(next, &end, 0));
        next = end;
        value = value * 1664525 + 1013904223;
        std::string call = "registers::decode " + std::to_string(address) + " " + std::to_string(value);
        ASSERT_EQ(regdec_decode_reg(address, value), evaluate(interp, call)) << call;
    }
}

TEST(registers, have_names_in_scripts) {
    interpreter interp = make_interpreter();
    regmap_init_pcie_array(interp.get());
    regmap_init_blk_arrays(interp.get());

    const std::pair<const char*, const char*> values[] = {
        {"GRC(chip_num)", "0x260048"},           {"PXP(pcie_ep)", "0x0"},
        {"PXP(pcie_ep_UNUSED)", "0x1fff"},       {"TDI(ring_rl_counter_data_UNUSED)", "0x10b40f"},
        {"RXP(gparse_regs_UNUSED)", "0x21f1ff"}, {"GRCPF(kong_root_comm)", "0xc00"},
        {"CAG(cag_flush)", "0x30d080"},          {"LED(port_mode)", "0x6300000"},
        {"XLMAC(ctrl_UNUSED)", "0x7"},           {"CPU_RODOD(nvram_UNUSED)", "0xc0ffffff"},
        {"RODOD(delay_tmr1)", "0x30400a8"},      {"PCIE(function1)", "0x2000"},
        {"CPU_APE(scpad_UNUSED)", "0xb011ffff"}, {"CPU_TANG(scpad_UNUSED)", "0xb001ffff"},
        {"CPU_KONG(atcm_UNUSED)", "0x1ffff"},    {"CPU_BONO(ctrl_mode)", "0x81500000"},
        {"CPU_RODOD(bpe_mode)", "0xb0011000"},   {"CPU_APE(mutex)", "0x60240400"},
        {"PCIE(unused_ob_ip_blk800)", "0x86c"},  {"GRCPF(rodod_comm_trigger)", "0x100"},
        {"GRCVF(kong_comm)", "0xa00"},
    };
    for (auto [name, value] : values) EXPECT_EQ(evaluate(interp, std::string("set ::") + name), value) << name;

    EXPECT_EQ(evaluate(interp, "info exists ::GRC(eco_reserved_UNUSED)"), "0"); // this register has only one word
    EXPECT_EQ(evaluate(interp, "array size ::PCIE"), "518");
    EXPECT_EQ(evaluate(interp, "array size ::KONG"), "389");
    EXPECT_EQ(evaluate(interp, "array size ::DBG"), "472"); // without the registers of later chips
    EXPECT_EQ(evaluate(interp, "list [llength $::BLK_LIST] [lindex $::BLK_LIST 0] [lindex $::BLK_LIST end]"),
              "96 PXP XLMAC");

    // The element NAME_UNUSED follows directly after NAME: no other register has an address between them. No two
    // elements have the same address.
    EXPECT_EQ(evaluate(interp, R"(
        set bad {}
        foreach block [lsearch -all -inline -not -exact [concat $::BLK_LIST CPU_RODOD CPU_APE CPU_TANG CPU_KONG CPU_BONO] XLMAC] {
            set last {}; set end -1
            foreach {name at} [lsort -integer -stride 2 -index 1 [array get ::$block]] {
                set open [info exists ::${block}(${last}_UNUSED)]
                if {$at == $end || ($open && $name ne "${last}_UNUSED")} { lappend bad $block $name }
                set last $name; set end $at
            }
        }
        set bad
    )"),
              "");
}

TEST(registers, have_constants_for_their_fields) {
    interpreter interp = make_interpreter();
    EXPECT_FALSE(registers::set_field_constants(interp.get(), "utils.tcl"));
    ASSERT_TRUE(registers::set_field_constants(interp.get(), "avs_creg.tcl"));
    ASSERT_TRUE(registers::set_field_constants(interp.get(), "grc_kon0.tcl"));
    ASSERT_TRUE(registers::set_field_constants(interp.get(), "xlmac_c0.tcl"));

    EXPECT_EQ(evaluate(interp, "list $::AVS_STATUS_IN_MASK $::AVS_STATUS_IN_SFT"), "0xff 0");
    EXPECT_EQ(evaluate(interp, "list $::AVS_TP_CONTROL_TP_OUT_SELECT_MASK $::AVS_TP_CONTROL_TP_OUT_SELECT_SFT"),
              "0x6 1");
    EXPECT_EQ(evaluate(interp, "set ::AVS_CONTROL_LOCK_CPU_START"), "0x100");
    EXPECT_EQ(evaluate(interp, "list $::XLMAC_MODE_SPEED_MODE_MASK $::XLMAC_TX_CTRL_TX_THRESHOLD_HI_MASK"),
              "0x70 0x3c0");
    EXPECT_EQ(evaluate(interp, "info vars ::IPC_*"), ""); // the script with these constants hasn't run
}

// The simulated adapter is built from the same list (registers/kinds.tcl). So a wrong pattern in the list wouldn't be
// noticed in any other test.
TEST(registers, that_are_no_plain_storage_are_known) {
    using enum chip_cfg::generation;
    const struct {
        const char *block, *name;
        chip_cfg::generation chip;
        const char* kind;
    } cases[] = {
        {"BMTBM", "COS_XOFF_THRESHOLD", tavik, ""},
        {"BMTBM", "INTF_DBG_128BIT_MODE", skarrow, ""},
        {"BMTBM", "INTF_DBG_128BIT_MODE", tavik, "what this chip no longer has"},
        {"RMP", "APE_BUF_SIZE_PORT_A0", nimbra_a, ""},
        {"RMP", "APE_BUF_SIZE_PORT_A0", nimbra_b, "what this chip no longer has"},
        {"BMTBM", "DBG_OUT_DATA", nimbra_b, "debug outputs"},
        {"STAT", "CTX_STAT_CONTEXT", nimbra_b, ""}, // selects whose counters are shown
        {"STAT", "CTX_STAT_TE_UNI_PKT", nimbra_b, "counters"},
        {"STAT", "L1_CTX_HOLDING", nimbra_b, "windows into contexts"},
        {"RSTCTRL", "PERST_ASSERT_CNT_0", nimbra_b, "counters"},
        {"RSTCTRL", "PCIE_HARD_RESET_0", nimbra_b, "resets and clocks"},
        {"TRP", "AC_MQP_STATE", nimbra_b, ""}, // a setting for loading contexts
        {"MQTDI", "QUEUE_SIZE_CONFIG", tavik, ""},
        {"MQTDI", "QUEUE_HEAD_STATUS", nimbra_b, "states"},
        {"TQM", "MARB_INIT", nimbra_b, "commands"},
        {"TQM", "MARB_INIT_CREDIT", nimbra_b, ""},
        {"TE_BLD", "TE_BLD_CTX", nimbra_b, ""}, // behind the block's first window
        {"TE_BLD", "TE_BLD_CTX", tavik, "what this chip no longer has"},
        {"GRC_APE", "MUTEX", nimbra_b, "mutexes and memory protection"},
        {"GRC_TANG", "SCPAD", nimbra_b, "memories of running firmware"},
    };
    for (const auto& c : cases) {
        const auto rows = registers::rows_in_window(c.block, c.chip);
        ASSERT_TRUE(rows) << c.block;
        const auto row = std::ranges::find(*rows, c.name, &registers::listed_row::name);
        ASSERT_NE(row, rows->end()) << c.name;
        EXPECT_EQ(row->kind, c.kind) << c.block << " " << c.name;
    }
}
