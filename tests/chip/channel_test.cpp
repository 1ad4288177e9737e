#include "bench.h"
#include "chip/firmware/requests.h"
#include "shell/print.h"
#include <gtest/gtest.h>

namespace {

chip::status ask_capabilities(lm_device& device) {
    hwrm_func_qcaps_input request = {};
    hwrm_func_qcaps_output got;
    return chip::request(device, HWRM_FUNC_QCAPS, formats::bytes_of(request), chip::up_to(got, got.mac_address));
}

}

TEST(Channel, TellsEachFailureToThoseWhoWantWarnings) {
    const struct {
        const char* fault;
        uint64_t seconds;
        const char* told;
    } cases[] = {
        {"silent", 5, "HWRM Timout for HWRM req HWRM_FUNC_QCAPS (0x15)\n"},
        {"sequence", 5, "Unknown HWRM Error for HWRM req HWRM_FUNC_QCAPS (0x15)\n"},
        {"error=2", 0, "HWRM req HWRM_FUNC_QCAPS (0x15) -> INVALID_PARAMS (0x2) \n"},
        {"error=0x13", 0, "HWRM req HWRM_FUNC_QCAPS (0x15) -> Unknown decode (0x13) \n"},
        {"invalid", 5, "Valid byte = 0x0 (expected 0x1)\n"},
        {"length=900", 0, "HWRM large msg trucated from 900 to 704 for req_type 0x15\n"},
    };
    Bench bench;
    lm_device& device = bench.device();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.fault);
        bench.console.written.clear();
        bench.board->fail(c.fault);
        const uint64_t start = bench.clock.now();
        EXPECT_NE(ask_capabilities(device), chip::ok);
        EXPECT_EQ((bench.clock.now() - start) / 1'000'000'000, c.seconds);
        EXPECT_EQ(bench.console.written, "");

        msg_set_print_level(print_warning);
        ask_capabilities(device);
        msg_set_print_level(print_error);
        EXPECT_EQ(bench.console.written, std::string("0000:3b:00.0: ") + c.told);

        bench.board->repair();
        EXPECT_EQ(ask_capabilities(device), chip::ok);
    }
}

TEST(Channel, WaitsTenTimesAsLongOnAnEmulationOnly) {
    Bench bench;
    lm_device& device = bench.device();
    bench.board->fail("silent");
    for (const auto& [chip_id, seconds] : {std::pair(0x16F0E000u, 50u), {0x16F0F000, 5}}) {
        device.chip_id = chip_id;
        const uint64_t start = bench.clock.now();
        EXPECT_EQ(ask_capabilities(device), chip::no_answer);
        EXPECT_EQ((bench.clock.now() - start) / 1'000'000'000, seconds);
    }
}

TEST(Channel, ShowsTheMessagesThemselvesToThoseWhoWantInformation) {
    Bench bench;
    lm_device& device = bench.device();
    hwrm_set_mode(device, 1);
    for (const char* const fault : {"silent", "error=4", "length=900"}) {
        bench.board->fail(fault);
        ask_capabilities(device);
        bench.board->repair();
    }
    hwrm_dump_history(device, 0);
    EXPECT_EQ(bench.console.written.find("QCAPS"), std::string::npos);

    msg_set_print_level(print_inform);
    hwrm_dump_history(device, 0);
    msg_set_print_level(print_error);
    for (const char* const text :
         {"HWRM_FUNC_QCAPS -> no answer\n    15 00 FF FF 00 00 FF FF ",
          "HWRM_FUNC_QCAPS -> RESOURCE_ALLOC_ERROR\n    15 00 FF FF 01 00 ", "HWRM_FUNC_QCAPS\n    04 00 15 00 01 00 "})
        EXPECT_NE(bench.console.written.find(text), std::string::npos) << text << bench.console.written;
    EXPECT_EQ(device.hwrm.hist[4].data.size(), 704u);
    hwrm_set_mode(device, 0);
}

TEST(Channel, RemembersItsOwnLastFiftyMessages) {
    Bench bench;
    lm_device& device = bench.device();
    EXPECT_EQ(hwrm_dump_history(device, 0), 1);

    hwrm_set_mode(device, 2);
    ask_capabilities(device);
    EXPECT_EQ(hwrm_dump_history(device, 0), 0);
    hwrm_set_mode(device, 1);
    fw_warmboot_reset(device); // a request of the tools
    EXPECT_EQ(hwrm_dump_history(device, 0), 0);
    EXPECT_EQ(bench.console.written, "");

    for (int i = 0; i < 26; ++i) ask_capabilities(device);
    EXPECT_EQ(hwrm_dump_history(device, 3), 0);
    const std::string& text = bench.console.written;
    EXPECT_EQ(text.find("HWRM resp 49/50: TS:0x"), 0u) << text;
    EXPECT_NE(text.find("\nHWRM req 0/50: TS:0x"), std::string::npos) << text;
    EXPECT_NE(text.find("\nHWRM resp 1/50: TS:0x"), std::string::npos) << text;
    hwrm_set_mode(device, 0);
}
