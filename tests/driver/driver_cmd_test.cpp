// Tests the commands `driver` and `lmdev` in situations that the simulated adapter can't bring about: some states of
// the link, some interrupts, and a lack of memory.
#include "bench.h"
#include "driver/commands/driver_cmd.h"
#include "driver/commands/lmdev.h"
#include "driver/life_cycle.h"
#include "host/time.h"
#include <gtest/gtest.h>

namespace {

std::string driver_says(const std::string& words) {
    Tcl_Interp* const interp = shell::interpreter();
    Tcl_CreateObjCommand(interp, "driver", tcl_al_driver_cmd, nullptr, nullptr);
    EXPECT_EQ(Tcl_Eval(interp, ("driver " + words).c_str()), TCL_OK);
    return Tcl_GetStringResult(interp);
}

}

TEST(DriverCommand, TellsTheLinkInWords) {
    const std::pair<uint32_t, const char*> cases[] = {
        {0x01E04, "SERDES 200MBPS FULL_DUPLEX DOWN"},
        {0x1E302, "UTP 19900MBPS HALF_DUPLEX DOWN"},
        {0x00509, "UNKNOWN UNKNOWN FULL_DUPLEX DOWN"},
        {0x00DFD, "PHY_LOOPBACK 25GBPS FULL_DUPLEX DOWN"},
    };
    Bench bench;
    lm_device& device = bench.device();
    for (const auto& [medium, words] : cases) {
        mm_indicate_link(device, chip::link_up, medium); // the medium stays as reported; the state is read anew
        EXPECT_EQ(driver_says("link_state"), words);
    }
}

TEST(DriverCommand, TheBackgroundPollServicesEveryDeviceAndLeavesInterruptsOff) {
    static int served;
    Bench bench;
    lm_device& device = bench.device();
    driver::attach_to_devices();
    br_devices()[1]->device->intr.service = [](lm_device&) { ++served; };
    driver_says("intr 0");
    for (const int on : {1, 0}) {
        driver_says("bgpoll " + std::to_string(on));
        served = 0;
        os_if_udelay(300);
        EXPECT_EQ(served, 3 * on);
    }
    EXPECT_TRUE(device.intr.disabled);
}

TEST(DriverCommand, TheLastInterruptIsReadOnce) {
    Bench bench;
    EXPECT_EQ(driver_says("last_intr"), "-1"); // no device is selected
    bench.device().intr.last_intr = 5;
    EXPECT_EQ(driver_says("last_intr"), "5");
    EXPECT_EQ(driver_says("last_intr"), "0");
}

TEST(LmdevCommand, TheRoadStaysWhenTheFirmwaresBuffersCantBeHad) {
    Bench bench;
    bench.device().hwrm.rss_key_buf.reset();
    for (size_t size = 16 << 20; size >= 64; size /= 2) {
        while (bench.memory.take(size)) {}
    }

    Tcl_Interp* const interp = shell::interpreter();
    Tcl_CreateObjCommand(interp, "lmdev", tcl_al_lmdev_cmd, nullptr, nullptr);
    EXPECT_EQ(Tcl_Eval(interp, "lmdev hwrm on"), TCL_ERROR);
    EXPECT_EQ(hwrm_get_mode(), 0u);
    EXPECT_STREQ(Tcl_GetVar2(interp, "::current", "HWRM", TCL_GLOBAL_ONLY), "0");
}
