/*
 * Checks that interrupts of the simulated board reach the driver's handlers, and that they stop
 * once they are switched off or the device is cleaned up. A test raises a vector or fakes a status
 * register, lets time pass with os_if_udelay, and then looks at counters, registers or memory. The
 * delay belongs between cause and check, because it gives the handlers their time to run.
 */
#include "adapter/chip.h"
#include "bench.h"
#include "host/time.h"
#include <gtest/gtest.h>

namespace {

// A PCI function whose interrupt status register reports the given signals. In the simulated chip, this register never
// reports any.
struct Signalling : platform::PciFunction {
    platform::PciFunction& real;
    uint64_t status_at, signals;

    Signalling(platform::PciFunction& io, uint64_t at, uint64_t bits) : real(io), status_at(at), signals(bits) {}
    platform::Location location() const override { return real.location(); }
    int config_read(uint32_t at, int width, uint32_t& value) override { return real.config_read(at, width, value); }
    int config_write(uint32_t at, int width, uint32_t value) override { return real.config_write(at, width, value); }
    int bar_read(int bar, uint64_t at, int width, uint64_t& value) override {
        // The number of the BAR isn't compared. Reading doesn't clear the signals, so each later
        // read reports them again.
        if (at != status_at) return real.bar_read(bar, at, width, value);
        value = signals;
        return 0;
    }
    int bar_write(int bar, uint64_t at, int width, uint64_t value) override {
        return real.bar_write(bar, at, width, value);
    }
};

}

TEST(Interrupts, ReachTheDriverWhileTheyAreOn) {
    // A static variable can be used by the service lambda, which captures nothing. It outlives a
    // run of the test, so it is set to 0 explicitly.
    static int served;
    served = 0;
    Bench bench;
    bench.device();
    lm_device& device = *br_devices()[1]->device; // the second function: its data differs from the first one's
    // The middle entry belongs to the second function: its three rings use the vectors 0 to 2.
    device.settings.cag_ring_cnt = {1, 3, 1};
    device.intr.service = [](lm_device&) { ++served; };
    const auto served_after = [&](uint32_t vector) {
        served = 0;
        bench.board->inside().raise(1, vector);
        os_if_udelay(300);
        return served;
    };

    um_intr_enable(device, true);
    um_attach_timer(device);
    // Attaching twice counts as once: at the end, one detach succeeds and the next returns -1.
    um_attach_timer(device);
    EXPECT_EQ(um_set_intr(device, 2), -1);
    EXPECT_EQ(um_set_intr(device, 2), -1);
    EXPECT_EQ(served_after(0), 0);

    ASSERT_EQ(um_set_intr(device, 1), 0);
    EXPECT_EQ(served_after(0), 3); // at first each vector is served once, because work may wait already
    EXPECT_EQ(served_after(0), 1);
    EXPECT_EQ(served_after(2), 1);
    EXPECT_EQ(served_after(3), 0); // no ring uses this vector

    // This clears bit 31, which turns the function's vectors on. um_set_intr must then set them up
    // anew, and each is served once again.
    device.pci_io.config_write(0xA0, 4, 0); // as if another board had come
    EXPECT_EQ(served_after(0), 0);
    ASSERT_EQ(um_set_intr(device, 1), 0);
    EXPECT_EQ(served_after(0), 3);

    EXPECT_EQ(um_set_intr(device, 0), 0);
    EXPECT_EQ(served_after(0), 0);
    // Bit 31 is forced on again, so that only the mask can hold the vector back. BAR 2 begins with
    // the address to which vector 0 writes.
    device.pci_io.config_write(0xA0, 4, 0x80000000);
    uint64_t address = 0;
    device.pci_io.bar_read(2, 0, 8, address);
    bench.board->inside().raise(1, 0);
    EXPECT_EQ(bench.memory.at(address, 1)[0], 0); // the vector is masked too

    EXPECT_EQ(um_detach_timer(device), 0);
    EXPECT_EQ(um_detach_timer(device), -1);
}

TEST(Interrupts, APlaceholderCountsSignalsAndCopiesTheirRegisters) {
    Bench bench;
    bench.device();
    Signalling io(br_devices()[1]->device->pci_io, 0x443030, 0b101);
    lm_device device(io);
    lm_reg_wr(device, 0x108300, 0xA0);
    lm_reg_wr(device, 0x108204, 0xA2);

    EXPECT_EQ(um_detach_dummy_intr(device), -1);
    um_attach_dummy_intr(device, 0);
    os_if_udelay(100);
    // 0b101 contains two signals, so one run of the handler adds 2.
    EXPECT_EQ(device.intr.intr_cnt, 2u);
    EXPECT_EQ(lm_reg_rd(device, 0x108314), 0u);

    device.irq = 5;
    um_attach_dummy_intr(device, 1);
    os_if_udelay(100);
    EXPECT_EQ(device.intr.intr_cnt, 4u);
    EXPECT_EQ(lm_reg_rd(device, 0x108314), 0xA0u);
    EXPECT_EQ(lm_reg_rd(device, 0x108284), 0xA2u);
    EXPECT_EQ(um_detach_dummy_intr(device), 0);
    os_if_udelay(100);
    EXPECT_EQ(device.intr.intr_cnt, 4u);
}

TEST(Interrupts, LeaveNothingBehindWhenTheDeviceGoes) {
    Bench bench;
    lm_device& device = bench.device();
    // The function and the address are fetched before the cleanup, because the device can't be
    // asked for them afterwards.
    platform::PciFunction& io = device.pci_io;
    um_attach_timer(device);
    um_attach_dummy_intr(device, 0);
    ASSERT_EQ(um_set_intr(device, 1), 0);
    uint64_t address = 0;
    io.bar_read(2, 0, 8, address);
    dg_cleanup();

    EXPECT_TRUE(bench.memory.at(address, 1).empty());
    uint32_t control = 0;
    io.config_read(0xA0, 4, control);
    EXPECT_EQ(control >> 31, 0u);
    os_if_udelay(100); // a handler that is still attached would use the device, which is gone
}
