#include "bench.h"
#include "debug/format.h"
#include "debug/structures/printer.h"
#include "debug/structures/values.h"
#include "formats/bytes.h"
#include "formats/firmware/device.h"
#include "formats/firmware/header.h"
#include "formats/firmware/hosts.h"
#include "formats/firmware/mailbox.h"
#include "formats/firmware/management.h"
#include "formats/firmware/otp.h"
#include "formats/firmware/tasks.h"
#include "noise.h"
#include <gtest/gtest.h>

using namespace firmware;

namespace {

// The structures that are no part of another structure.
constexpr const layout* outermost[] = {&hw_device_info, &vf_info,         &history_logs,   &cfw_shmem, &srt_host_shmem,
                                       &mgmt_shmem,     &mgmt_port_info,  &mgmt_mac_shmem, &nu_list,   &nu_tcb,
                                       &cm_otp,         &mhb_device_info, &fw_dbgcmd_shmem};

using pokes = std::vector<std::pair<size_t, uint32_t>>; // offsets and the dwords to write there

struct Structures : testing::Test {
    Bench bench;

    static std::vector<uint8_t> record(const layout& type, const pokes& values) {
        std::vector<uint8_t> bytes(type.size + 3u);
        for (const auto& [offset, value] : values) formats::put(bytes, offset, value);
        bytes.resize(type.size);
        return bytes;
    }
    std::string list(const layout& type, const pokes& values, int depth) {
        debug::print_structure(type, record(type, values), depth);
        return std::exchange(bench.console.written, "");
    }
    std::string row(const layout& type, const pokes& values, uint32_t index, int depth = 0) {
        debug::print_row(type, record(type, values), index, depth);
        return std::exchange(bench.console.written, "");
    }
};

void for_each_layout(const layout& type, const std::function<void(const layout&)>& visit) {
    visit(type);
    for (const member& field : type.members)
        if (field.holds.type) for_each_layout(*field.holds.type, visit);
}

TEST(Format, ReadsNoArgumentAsWhatItIsNot) {
    EXPECT_EQ(debug::fill("%d %u %lu %04x|%-4s|%3.2s|%c%%", {0xFFFFFFFFu, -1, 1ull << 40, 0xAB, "a", "xyz", 'q'}),
              "-1 4294967295 1099511627776 00ab|a   | xy|q%");
    EXPECT_EQ(debug::fill("%s %x %n %s %", {7, "%s%n", 1}), "7 %s%n 1 ? ?");
    EXPECT_EQ(debug::fill("<%s>", {std::string(300, 'x')}), '<' + std::string(300, 'x') + '>');
}

TEST(Values, InWords) {
    const std::tuple<form, uint32_t, const char*> cases[] = {
        {form::uptime, 0, "0.0 sec since POR"},
        {form::uptime, 600, " 1 min 0.0 sec since POR"},
        {form::uptime, 6048000, "01 week 0 day  0 hr  0 min 0.0 sec since POR"},
        {form::uptime, 2 * 864000 + 15, "2 days  0 hr  0 min 1.5 sec since POR"},
        {form::since_power_on, 0, "NOT UPDATE"},
        {form::timestamp, 599, "59.9      sec"},
        {form::timestamp, 123456, "03:25:45.6     "},
        {form::timestamp, 6048000, "1W0d00:00:0.0      "},
        {form::date, (21 * 512 + 3 * 32 + 15) * 86400u + 13 * 3600 + 45 * 60 + 30, "2021 3/15 01:45:30 PM"},
        {form::date, 33 * 86400, "2000 1/1 12:00:00 AM"},
        {form::calendar, 86400, "Fri Jan  2 00:00:00 1970\n"},
        {form::location, 0x000FFFFF, "Unknown(0xfffff)"},
        {form::location, 0x61440004, "KONG(b0tcm[0x4])"},
        {form::chip_config, 0x83, "nimbra (NJB_A) Fastboot mode"},
        {form::chip_config, 0x40, "nimbra (NJ_A) , Palladium, diag compiled for nimbra (NJB_A) "},
        {form::temperature, 255, "OVERFLOW"},
        {form::fixed_point, 0x2D80, "0x2d80: 45.500 øC"},
        {form::fixed_point, 0xF580, "0xf580: -10.500 øC"},
        {form::voltage, 30500, "0x7724: 3.0500 V"},
        {form::channel, 0x11, "Root PF1"},
        {form::channel, 0x25, "UNKNOWN CHNL 37"},
        {form::target, 0x4100, "APE          "},
        {form::target, 0x4005, "P1:0x0005      "},
        {form::target, 0xBFFD, "P2:ALL_PF    "},
        {form::event, 0x1200, "LINK_STATUS_CHANGE        00000012"},
        {form::event_set, 0x801, "{LINK_STATUS_CHANGE, Unknown decode, }"},
        {form::dma_length, 0x4000, "0x10000"},
        {form::fault_status, 0x02000020,
         "\nufsr[9] DIVBYZERO: the processor has executed an SDIV or UDIV instruction with a divisor of 0."},
    };
    for (const auto& [shown, value, text] : cases) EXPECT_EQ(debug::in_words(shown, formats::bytes_of(value)), text);
}

TEST(Values, AModuleIsReadByItsKind) {
    std::array<uint8_t, 96> page{0x11, 0, 0x21, 0x88};
    page[36] = 2, page[64] = 0x0B;
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "complianceCode@03-0a:40GBASE-CR4 extended:0b", disp_sfp_eeprom(page));
    page[0] = 0x18;
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "tranceiverId@00:18-\n", disp_sfp_eeprom(page));
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "complianceCode@03-0a:10GBASE-ER extended:02", disp_sfp_eeprom(page));
}

TEST_F(Structures, AWholeOneLineByLine) {
    EXPECT_EQ(list(nu_tcb, {{0, 0x100010}, {12, 0x5441534B}, {16, 0x73257325}, {20, 0x73257325}, {24, 0x9000D}}, 1),
              "Expected nu_tcb size = 68 bytes\n"
              "node: 12-byte structure\n"
              "Expected cs_node size = 12 bytes\n"
              "previous             : RODOD(scpad[0x10])\n"
              "next                 : Unknown(0x0)\n"
              "priority             : 0 decimal\n"
              "id                   : 0x5441534b\t TASK\n"
              "name                 : %s%s%s%s\n"
              "status               : 0x0d\t Unknown data->status\n"
              "priority             : 9 decimal\n"
              "stack_start          : Unknown(0x0)\n"
              "stack_end            : Unknown(0x0)\n"
              "stack_pointer        : Unknown(0x0)\n"
              "stack_sz             : 0x00000000 (0 decimal)\n");
}

TEST_F(Structures, StopForNoReader) {
    bench.console.is_keyboard = bench.console.is_screen = true;
    debug::print_structure(mgmt_shmem, std::vector<uint8_t>(mgmt_shmem.size, 0xC3), 100);
    EXPECT_GT(std::ranges::count(bench.console.written, '\n'), 48);
    EXPECT_EQ(bench.console.written.find("more..."), std::string::npos);
}

TEST_F(Structures, ShowWhatTheirRulesAsk) {
    const struct {
        const layout& type;
        pokes values;
        int depth;
        std::string has, lacks = "\b";
    } cases[] = {
        {cfw_shmem,
         {{20, 0xD4020000}},
         0,
         "flags                : 0x02\n  DBG_BLD(0:0):0  DUAL_IMAGE_BLD(1:1):1\n"
         "utc_offset           : -44 decimal\t PACIFIC_MIDWAY                \n"},
        {cfw_shmem, {{0, 0xBEEF1234}}, 1, "0xbeef1234\t VALID DATA->SIGNATURE\n", "Expected core_dump"},
        {cfw_shmem,
         {{336 + 12, 5}},
         1,
         "ueid[0..7]     (4-byte):\n  0: 0x00000000   1: 0x00000000   2: 0x00000000   3: 0x00000005 \n  4:"},
        {arm_scs, {{4, 0x8200}, {20, 0x44}}, 0, "caused the fault.\nbfar                 : 0x00000044\n", "mmfar"},
        {nu_tcb, {{12, 0x48495352}}, 0, "\t HISR\n", "status"},
        {mgmt_shmem, {{20, 0x18}, {28, 3 << 24}}, 0, "  SMBUS_SEL(4:3):3 Unknown (data->flags & 0x18)\n"},
        {mgmt_shmem, {{28, 3 << 24}}, 0, "3 decimal(INVALID: Too big)\nport_data[0..1] (4-byte):\npf_cnt "},
        {mgmt_mac_stats, {{4, 1}}, 100, ": 4294967296 decimal\n"},
        {mgmt_mac_stats, {}, 100, ">>>>>>>>>>>> HOLE after tx_truncated of mgmt_mac_stats_t : 4 bytes <<<<<<<<<<<<<\n"},
        {cm_otp, {}, 100, ">>>>>>>>>>>> HOLE: row_3_hi to row_4_7 : 2 bytes <<<<<<<<<<<<<\nrow_4_7[0..3]  (4-byte):\n"},
        {cm_otp, {}, 99, "avs: 16-byte structure\nExpected avs_info", "HOLE"},
        {pm_phy_cfg,
         {{104, 0xFFFE}},
         1,
         "nrz_txfir_pre[0..3] (2-byte):\n  0:   -2   1:    0   2:    0   3:    0 \nnrz"},
        {port_info, {{0, 853}}, 0, "sizeof(port_info_t) = 948 != actual_size(853)\n", "Expected"},
        {port_info, {{0, 854}, {292, 0x0300}}, 2, ": 0x03 (3 decimal)\nfor dscp_mask_pri_map[2]\nhw_", "map[3]"},
        {port_info,
         {{0, 948}, {910, 0x000102FF}},
         1,
         "  0: 0x02ff   SEL(7:0):255 NO_MUX  VALUE(15:8):2\n"
         "  1: 0x0001   SEL(7:0):1 Unknown (data->i2c_gpio_mux[idx] & 0xff)  VALUE(15:8):0\ni2c_reset"},
        {pf_info, {{0, 448 | 2 << 16}, {132, 2}, {136, 1}}, 0, "err_buf_addr         : 00100000002\n", "mhb_host_idx"},
        {cos_queue_cfg, {{0, 3}, {4, 4}}, 1, "(4-byte):\n  1: 0x00000004   ROCE(0:0):0  LOSSLESS(1:1):0  VALID(2:2):1"},
        {cos_queue_cfg, {{160 + 40 + 13, 1}}, 2, "for tx_queue[1]\n", "for tx_queue[0]"},
        {hw_device_info,
         {{0, 37952}, {8896, 0x1B}},
         0,
         "dflt_cos_prec_order  : 0x1b\t  DEFAULT(1:0):3 LOWEST       TUNNEL(3:2):2 2ND_LOWEST   L3(5:4):1 2ND_HIGHEST\n"
         "  L2(7:6):0 HIGHEST    \n FACTORY_SETTING\n",
         "max_rx_ring_per_host"},
        {hw_device_info,
         {{0, 42168}, {17420 + 20, 0x20000000}, {17420 + 24, 1}},
         1,
         "HOST(31:29):0 SINGLE_HOST\n  6: 0x00000001   VF(10:0):1",
         "0x20000000"},
        {hw_device_info, {{0, 42168}, {18452, 0x0007FFFE}}, 1, "async_cmpl_pf[0..15] (2-byte):\n  1: 0x0007   2:"},
        {hw_device_info, {{0, 42168}, {8 + 2 * 0x1F0, 0x0103}}, 2, "=\n 0x1f0        3 1              0  ", " 0x1ff "},
        {hw_device_info, {{0, 42168}}, 100, "\n 0x1ff        0 0  "},
    };
    for (const auto& [type, values, depth, has, lacks] : cases) {
        const std::string text = list(type, values, depth);
        EXPECT_PRED_FORMAT2(testing::IsSubstring, has, text);
        EXPECT_PRED_FORMAT2(testing::IsNotSubstring, lacks, text);
    }
    EXPECT_EQ(list(cfw_shmem, {}, -1), "");
    EXPECT_EQ(list(arm_scs, {{0, 1}, {16, 1}}, 0), "");
    EXPECT_EQ(list(pf_info, {{0, 1}}, 0), ""); // this function isn't configured, so its wrong size doesn't matter
}

TEST_F(Structures, RowsStandUnderOneHeader) {
    const std::string header = "idx            stats_dma_addr     update_period ",
                      rule = '\n' + std::string(48, '=') + '\n';
    EXPECT_EQ(row(hw_stat_ctx_update_tbl_en, {}, 0), header + rule);
    EXPECT_EQ(row(hw_stat_ctx_update_tbl_en, {}, 0, 100), header + " HOLE(3) " + rule);
    EXPECT_EQ(row(hw_stat_ctx_update_tbl_en, {{0, 2}, {4, 1}, {8, 2}}, 4),
              " 0x4          00100000002  500          \n");
    EXPECT_EQ(row(async_event_entry, {{0, 5}, {4, 0x100}, {8, 0x102}, {12, 0xFFFF}}, 1),
              " 0x1          0.5       sec APE           LINK_SPEED_CHANGE         00000001 IPC     \n");
    EXPECT_EQ(row(rx_credit_info, {{0, 0x20001}}, 0),
              "idx           ph         pd         nph        npd        \n" + std::string(58, '=') +
                  "\n 0x0          1          2          0          0          \n");
}

TEST_F(Structures, RowsOfEveryKindOfMember) {
    const struct {
        const layout& type;
        pokes values;
        std::string has;
    } cases[] = {
        {cfw_shmem, {}, " VALUE(5:0) PLDM_MODE(6:6) FASTBOOT(7:7) "},
        {core_dump, {{0, 0x301}, {12, 2}}, " NMI                 0 "},
        {mgmt_shmem, {{28, 3 << 24}}, " 3(Too big) "},
        {mgmt_port_info, {{0, 7}, {8, 0x20001}}, "7          00-00-00-00-00-00 0x1          0x2          0x0   "},
        {cm_otp,
         {{32, 1}, {36, 2 << 13}, {40, 3}, {44, 0x50004}},
         "0x1          2               0x3          0x4              0x5          \n"},
        {fw_dbgcmd_shmem,
         {{0, 0xFDEBC0AD}, {4, 1}, {8, 1}, {12, 7}},
         "=\n 0x0           VALID DATA->SIGNATURE VALID DATA->VERSION REQ       7          \n  0000: 00 "},
        {fw_dbgcmd_cmd, {{0, 2}, {20, 0xFFF8}}, " CACHE_OP  0x0          Unknown(0x0)Unknown(0x0) BUSY         \n"},
        {tx_pri_cos_mapping, {{4, 7 << 24}}, "\n 0x0           0x00 0x00 0x00 0x00 0x00 0x00 0x00 0x07\n"},
        {nu_tcb,
         {{12, 0x48495352}, {16, 'a'}, {24, 0x90001}, {48, 512}},
         "\n 0x0           HISR       a                   \n PURE_SUSPEND     9          "
         "Unknown(0x0)Unknown(0x0)Unknown(0x0)512        \n"},
    };
    for (const auto& [type, values, has] : cases) EXPECT_PRED_FORMAT2(testing::IsSubstring, has, row(type, values, 0));
    EXPECT_PRED_FORMAT2(testing::IsNotSubstring, "app_cfg", row(port_info, {{0, 948}}, 0));
}

TEST_F(Structures, MembersFollowEachOther) {
    for (const layout* outer : outermost) {
        for_each_layout(*outer, [](const layout& type) {
            if (&type == &sfp_info) return; // its members overlap, because it is a union
            uint32_t end = 0;
            for (const member& field : type.members) {
                EXPECT_GE(field.offset, end) << type.name << ' ' << field.name;
                end = field.offset + field.size();
            }
            EXPECT_LE(end, type.size) << type.name;
        });
    }
}

using StructuresNoise = Structures;

// Finds mistakes in the tables: a member beyond the structure's end, a name that doesn't exist, or a row with too few
// values.
TEST_F(StructuresNoise, AnyBytesPrintInBothForms) {
    Noise noise;
    for (const layout* outer : outermost) {
        for_each_layout(*outer, [&](const layout& type) {
            std::vector<uint8_t> bytes(type.size);
            // These bits are always set, so that no key is 0 and no text contains a '?'.
            for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(noise.word() | 0xC3);
            if (const member* told = type.find("actual_size")) std::ranges::fill_n(bytes.begin(), told->size(), 0);
            if (type.find("actual_size")) formats::put(bytes, 0, type.size);

            EXPECT_TRUE(debug::print_structure(type, bytes, 100)) << type.name;
            debug::print_row(type, bytes, 0, 100);
            EXPECT_EQ(std::exchange(bench.console.written, "").find('?'), std::string::npos) << type.name;
        });
    }
}

}
