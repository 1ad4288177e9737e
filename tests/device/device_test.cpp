#include "bench.h"
#include "chip/chip_id.h"
#include "device/access.h"
#include "device/adapter.h"
#include "device/selection.h"
#include "device/vf.h"
#include "formats/maker.h"
#include "shell/tcl.h"
#include <gtest/gtest.h>
#include <map>

namespace {

using device::any;

// A PCI function that has only a configuration space.
struct PlainFunction : platform::PciFunction {
    platform::Location at;
    std::map<uint32_t, uint8_t> bytes;

    explicit PlainFunction(platform::Location place, uint16_t device_id = 0x16D7) : at(place) {
        config_write(0, 4, uint32_t(device_id) << 16 | maker::vendor_id);
    }
    platform::Location location() const override { return at; }
    int config_read(uint32_t offset, int width, uint32_t& value) override {
        value = 0;
        for (int i = width; i-- > 0;) value = value << 8 | bytes[offset + uint32_t(i)];
        return 0;
    }
    int config_write(uint32_t offset, int width, uint32_t value) override {
        for (int i = 0; i < width; ++i) bytes[offset + uint32_t(i)] = uint8_t(value >> i * 8);
        return 0;
    }
    int bar_read(int, uint64_t, int, uint64_t&) override { return -1; }
    int bar_write(int, uint64_t, int, uint64_t) override { return -1; }
};

// Two adapters with two functions each, on bus 3 and on another bus. There is also a device of the same maker that the
// tool doesn't support.
struct TwoAdapters : Bench {
    explicit TwoAdapters(uint16_t segment = 0, uint8_t bus = 5) : Bench("none") {
        for (const platform::Location at :
             {platform::Location{segment, bus, 0, 1}, {0, 3, 0, 0}, {0, 3, 0, 1}, {segment, bus, 0, 0}}) {
            host.functions.push_back(std::make_unique<PlainFunction>(at));
        }
        host.functions.push_back(std::make_unique<PlainFunction>(platform::Location{0, 4, 0, 0}, 0x1234));
    }
};

}

TEST(DeviceTable, NumbersTheAdaptersInTheOrderOfTheirPlaces) {
    TwoAdapters bench;
    ASSERT_EQ(dg_pci_scan(any, any), 0);
    std::vector<int> buses, boards;
    for (const pci_dev_info_t* device : br_devices()) {
        buses.push_back(device->pci_info.location.bus);
        boards.push_back(device->board_idx);
    }
    EXPECT_EQ(buses, (std::vector{3, 3, 5, 5}));
    EXPECT_EQ(boards, (std::vector{0, 0, 1, 1}));
    EXPECT_EQ(dg_dev_info_by_idx(0), nullptr);
    EXPECT_EQ(dg_dev_info_by_idx(5), nullptr);
    EXPECT_EQ(dg_dev_info_by_idx(1, 1), nullptr);

    dg_cleanup();
    ASSERT_EQ(dg_pci_scan(0, 5), 0);
    EXPECT_EQ(br_devices().size(), 2u);
    EXPECT_EQ(dg_pci_devices().size(), 6u); // includes the host's bridge
}

TEST(DeviceTable, KnowsWhichFunctionsShareAnAdapter) {
    TwoAdapters bench;
    bench.host.functions.push_back(std::make_unique<PlainFunction>(platform::Location{0, 5, 1, 0})); // a ninth function
    dg_pci_scan(any, any);
    EXPECT_EQ(dg_get_other_pf_idx(std::array{1u}), 2);
    EXPECT_EQ(dg_get_other_pf_idx(std::array{4u}), 3);
    EXPECT_EQ(dg_get_other_pf_idx(std::array{1u, 2u}), -1);
    EXPECT_EQ(dg_get_other_pf_idx(std::array{3u, 4u}), 5);
    EXPECT_EQ(dg_get_other_pf_idx(std::array{9u}), -1);

    EXPECT_EQ(dg_select_other_asic(), -1);
    dg_select_dev(*dg_dev_info_by_idx(2));
    EXPECT_EQ(dg_select_other_asic(), 0);
    EXPECT_EQ(dg_current(), dg_dev_info_by_idx(3));
    EXPECT_EQ(dg_select_other_asic(), 0);
    EXPECT_EQ(dg_current(), dg_dev_info_by_idx(3));
}

TEST(DeviceTable, TellsAdaptersOfTwoSegmentsApart) {
    TwoAdapters bench(1, 3);
    dg_pci_scan(any, any);
    std::vector<int> segments, boards;
    for (const pci_dev_info_t* device : br_devices()) {
        segments.push_back(device->pci_info.location.segment);
        boards.push_back(device->board_idx);
    }
    EXPECT_EQ(segments, (std::vector{0, 1, 1, 0})); // functions with equal numbers stay in the host's order
    EXPECT_EQ(boards, (std::vector{0, 1, 1, 0}));

    EXPECT_EQ(dg_get_other_pf_idx(std::array{1u}), 4);
    dg_select_dev(*dg_dev_info_by_idx(1));
    EXPECT_EQ(dg_select_other_asic(), 0);
    EXPECT_EQ(dg_current(), dg_dev_info_by_idx(2));
}

TEST(DeviceTable, HidesAnAdapterThatDoesNotAnswer) {
    for (const char* fault : {"nimbra unmapped=0", "nimbra dead=70", "nimbra removed=70"}) {
        Bench bench(fault);
        bench.device();
        EXPECT_TRUE(br_devices()[0]->hidden) << fault;
        EXPECT_STREQ(dg_get_drv_state(), "UNLOADED");
        EXPECT_NE(bench.console.written.find("Device 1 is not configured\n"), std::string::npos);
    }
}

TEST(DeviceTable, KeepsWhatItKnewWhenTheAdapterGoes) {
    Bench bench;
    bench.device();
    const um_dev_info_t before = dg_get_info();
    int failed = 0;
    for (int access = 0; access < 50; ++access) { // the adapter disappears at a different access each time
        bench.board->fail("removed=" + std::to_string(access));
        failed += dg_refresh_cur_dev() != 0;
        bench.board->repair();
        const um_dev_info_t after = dg_get_info();
        EXPECT_EQ(after.irq, before.irq) << access;
        EXPECT_EQ(after.device_id, before.device_id) << access;
        EXPECT_EQ(after.bar, before.bar) << access;
        EXPECT_EQ(after.revision, "B0") << access;
    }
    EXPECT_GT(failed, 20);
}

TEST(RegisterAccess, ReachesTheSameRegisterOnEveryRoad) {
    Bench bench;
    uint32_t value = 0;
    EXPECT_EQ(dg_reg_read(0x260048, &value), -1); // no device is selected
    pcicfg_dut_set_bdf({0, 0, 0, 0});
    EXPECT_EQ(dg_reg_write_indirect(0x2010, 1), -1); // otherwise it would write to the host's bridge

    bench.device();
    EXPECT_EQ(dg_reg_write(0x2010, 0xCAFE), 0);
    for (const bool hidden : {false, true}) {
        dg_current()->hidden = hidden;
        EXPECT_EQ(dg_reg_read(0x2010, &value), 0);
        EXPECT_EQ(value, 0xCAFEu);
    }
    EXPECT_EQ(dg_get_info().nvram_size, dg_get_nvram_size());
}

TEST(Capabilities, EndEvenWhenTheirListDoesNot) {
    Bench bench("none");
    const platform::Location at = {0, 7, 0, 0};
    auto function = std::make_unique<PlainFunction>(at);
    function->config_write(6, 2, 0x10);
    function->config_write(0x34, 1, 0x50);
    function->config_write(0x50, 2, 0x6005);
    function->config_write(0x60, 2, 0x5010); // a loop: back to the first capability
    PlainFunction& plain = *function;
    bench.host.functions.push_back(std::move(function));

    pcicfg_dut_set_bdf(at);
    EXPECT_EQ(pcicfg_dut_find_cap(0x10), 0x60);
    EXPECT_EQ(pcicfg_dut_find_cap(0x11), 0);
    plain.config_write(6, 2, 0);
    EXPECT_EQ(pcicfg_dut_find_cap(0x10), 0);

    pcicfg_dut_set_bdf({0, 8, 0, 0}); // there is no such function
    uint32_t value = 0;
    EXPECT_EQ(pcicfg_dut_read(0, 4, &value), -1);
}

TEST(VirtualFunctions, ComeAndGoTogether) {
    Bench bench;
    bench.device();
    EXPECT_EQ(dg_vf_en(9), -4); // more than the device supports
    ASSERT_EQ(dg_vf_en(3), 0);
    ASSERT_EQ(dg_current()->vf_devices.size(), 3u);

    pci_dev_info_t* const vf = dg_dev_info_by_idx(1, 3);
    um_dev_info_t info;
    ASSERT_TRUE(dg_get_dev_info(*vf, info));
    EXPECT_EQ(info.device_id, maker::vf_device_id);
    EXPECT_EQ(info.chip_id >> 16, 0x16D7u);
    for (size_t bar = 0; bar < 3; ++bar)
        EXPECT_EQ(info.bar[bar] - dg_dev_info_by_idx(1, 2)->device->bar_addr[bar], 0x4000u);
    dg_select_dev(*vf);
    EXPECT_EQ(dg_vf_en(1), -1); // a virtual function can't have virtual functions itself

    EXPECT_EQ(dg_vfs_cleanup(*dg_dev_info_by_idx(1), true), 0);
    EXPECT_EQ(dg_current(), nullptr); // the selected virtual function doesn't exist any more
    EXPECT_EQ(dg_dev_info_by_idx(1, 1), nullptr);
}

TEST(VirtualFunctions, BelongToTheirParentAlsoFromTheNextBus) {
    Bench bench;
    lm_device& parent = bench.device();
    ASSERT_EQ(dg_vf_en(1), 0);
    EXPECT_EQ(dg_dev_info_by_idx(1, 1)->device->parent, parent.parent);

    PlainFunction on_next_bus({0, static_cast<uint8_t>(parent.parent.bus + 1), 0, 0});
    lm_device vf(on_next_bus);
    vf.is_vf = true;
    vf.parent = parent.parent;
    EXPECT_EQ(&device::first_function(vf), &parent);

    lm_get_shmem_info(vf);
    const chip::mac_address first = vf.perm_mac;
    vf.vf_num = 16;
    lm_get_shmem_info(vf);
    EXPECT_NE(vf.perm_mac, first);
}

TEST(VirtualFunctions, AreTakenBackWhenOneOfThemFails) {
    // The tool needs some 30 accesses to enable the virtual functions, and some 30 more to set up each of them. The
    // adapter fails after a different number of accesses each time, so that it fails in different steps.
    for (const char* fault : {"removed=5", "removed=40", "removed=80", "dead=60"}) {
        Bench bench;
        bench.device();
        bench.board->fail(fault);
        EXPECT_LT(dg_vf_en(4), 0) << fault;
        EXPECT_TRUE(dg_current()->vf_devices.empty()) << fault;
        bench.board->repair();
        EXPECT_EQ(dg_vf_en(4), 0) << fault;
    }

    Bench bench; // the firmware has no queues left for the virtual functions
    lm_device& device = bench.device();
    device.first_vf_id = 16;
    device.max_vfs = 8;
    hwrm_set_mode(device, 1);
    bench.board->fail("error=1");
    EXPECT_EQ(dg_vf_en(4), -1);
    EXPECT_TRUE(dg_current()->vf_devices.empty());
    bench.board->repair();
    EXPECT_EQ(dg_vf_en(4), 0);
    hwrm_set_mode(device, 0);
}

TEST(Polling, ServesEveryFunctionOnceADeviceIsSelected) {
    static int polled, unloaded;
    polled = unloaded = 0;
    device::set_driver({[](lm_device&) { return ++unloaded, 0; }, [](lm_device&) { ++polled; }});
    {
        Bench bench;
        bench.device();
        ASSERT_EQ(dg_vf_en(2), 0);
        dg_drv_poll_all();
        EXPECT_EQ(polled, 4);
        dg_unselect_dev();
        dg_drv_poll_all();
        EXPECT_EQ(polled, 4);
    }
    EXPECT_EQ(unloaded, 4);
    device::set_driver({});
}

TEST(FastBoot, IsEndedUnlessSomebodyAskedForIt) {
    struct {
        uint32_t signature, command, test, after;
    } const cases[] = {{0x47414944, 5, 39, 4}, {0x47414944, 1, 8, 4}, {0x47414944, 5, 8, 0}, {0, 5, 8, 4}};
    Bench bench;
    lm_device& device = bench.device();
    for (const auto& c : cases) {
        lm_reg_wr(device, 0x3040000, 4);
        lm_reg_wr(device, 0x3040008, 0x129003); // the low bits aren't part of the address
        lm_reg_wr(device, 0x3129000, c.signature);
        lm_reg_wr(device, 0x3128000, c.command);
        lm_reg_wr(device, 0x3128004, c.test);
        dg_reset_fastboot();
        EXPECT_EQ(lm_reg_rd(device, 0x3040000), c.after) << c.command << ' ' << c.test;
    }
}

TEST(DeviceArgument, IsANumberOrTwo) {
    Bench bench("none");
    struct {
        const char* text;
        int status;
        uint32_t device, function;
    } const cases[] = {{"3", 0, 3, 0}, {"2.1", 0, 2, 1}, {"0", 1}, {"0.0", 1}, {"a", 1}, {"1.", 1}, {"-1", 1}, {"", 1}};
    for (const auto& c : cases) {
        uint32_t device = 0, function = 0;
        EXPECT_EQ(split_dev_arg(c.text, &device, &function), c.status) << c.text;
        EXPECT_TRUE(c.status != 0 || (device == c.device && function == c.function)) << c.text;
    }
}

TEST(Prompt, ShowsTheDeviceAsTextNeverAsScript) {
    Bench bench("none");
    Tcl_Interp* const interp = Tcl_CreateInterp();
    shell::set(interp, "::current", "DEV", "[exit 9]\"");
    set_tcl_prompt(interp);
    EXPECT_EQ(shell::run(interp, {"lindex", Tcl_GetVar(interp, "tcl_prompt1", TCL_GLOBAL_ONLY), "2"}), TCL_OK);
    EXPECT_STREQ(Tcl_GetStringResult(interp), "tdwxmt [exit 9]\":> ");
    Tcl_DeleteInterp(interp);
}
