// Checks which accesses appear on the bus when the driver reads or writes a SerDes register.
#include "fake_host.h"
#include "port/serdes/lanes.h"
#include "shell/print.h"
#include <gtest/gtest.h>

namespace {

// A bus on which every register reads as 0x1234. The access with the number FAILING fails.
struct SerdesAccess : testing::Test, FakeHost {
    std::string traffic;
    int count = 0, failing = -1;
    phyhub_bus_t bus = {
        .name = "test",
        .read =
            [](void* self, uint32_t, uint32_t address, uint32_t& value) {
                value = 0x1234;
                return static_cast<SerdesAccess*>(self)->note(format("r%x", address));
            },
        .write = [](void* self, uint32_t, uint32_t address,
                    uint32_t value) { return static_cast<SerdesAccess*>(self)->note(format("%x=%x", address, value)); },
        .flags = PHYHUB_BUS_MERGES | PHYHUB_BUS_TAKES_AER,
    };

    int note(const std::string& access) {
        traffic += (traffic.empty() ? "" : " ") + access;
        return count++ == failing ? -1 : 0;
    }
    std::string taken() { return std::exchange(traffic, {}); }
    phyhub_access_t on(uint32_t lane_mask) { return {.user = this, .bus = &bus, .lane_mask = lane_mask}; }
};

TEST_F(SerdesAccess, ReadNamesOneLaneAndDevice) {
    const struct {
        uint32_t mask, address, device_override;
        const char* traffic;
    } cases[] = {
        {0x4, 0x70010096, 0, "r8020096"},
        {0xC, 0x7010900E, 0, "r2900e"},
        {0x0, 0x7000C050, 0, "rc050"},
        {0x30, 0x7000C050, 0, "r5c050"},
        {0x8, 0x7900C050, 0, "r1c050"},
        {0x1, 0x7080C050, 0, ""},
        {0x1, 0x7000C050, 0x80000001, "r800c050"},
        {0x1, 0x7001D100, 0x80000002, "r800d100"},
        {0x1, 0x7001D100, 0x40000003, "r1800d100"},
    };
    for (const auto& test : cases) {
        phyhub_access_t access = on(test.mask);
        access.device_override = test.device_override;
        uint32_t value = 1;
        EXPECT_EQ(phyhub_reg_read(access, test.address, value), 0);
        EXPECT_EQ(value, traffic.empty() ? 0 : 0x1234);
        EXPECT_EQ(taken(), test.traffic);
    }
    uint32_t value;
    phyhub_reg_read8(on(0x60), 0x7000C050, value);
    EXPECT_EQ(taken(), "r201c050");
}

TEST_F(SerdesAccess, OnlyWholeRegistersAreBroadcast) {
    const struct {
        uint32_t mask, value;
        const char* traffic;
    } cases[] = {
        {0x0, 7, "c050=7"},  {0x3, 7, "4c050=7"},        {0xC, 7, "5c050=7"},
        {0xF, 7, "6c050=7"}, {0x5, 7, "c050=7 2c050=7"}, {0x3, 0x1000000, "c050=1000000 1c050=1000000"},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(phyhub_reg_write(on(test.mask), 0x7000C050, test.value), 0);
        EXPECT_EQ(taken(), test.traffic);
    }
}

TEST_F(SerdesAccess, PlainBusesAreToldTheLaneFirst) {
    bus.flags = 0;
    phyhub_access_t access = on(0x2);
    access.pll_index = 1;
    phyhub_reg_write(access, 0x7001D147, 5);
    EXPECT_EQ(taken(), "1f=ffd0 1e=901 1f=d140 17=5");

    access.flags = PHYHUB_ACCESS_CLAUSE45;
    phyhub_reg_write(access, 0x7001D147, 0x00F000A0);
    EXPECT_EQ(taken(), "21ffde=901 r21d147 21ffde=901 21d147=12a4");

    bus.write_disabled = [](void*, uint32_t& disabled) { return disabled = 1, 0; };
    EXPECT_EQ(phyhub_reg_write(access, 0x7001D147, 5), 0);
    EXPECT_EQ(taken(), "");
}

TEST_F(SerdesAccess, FieldWriteTriesEveryLane) {
    failing = 0;
    EXPECT_EQ(phyhub_pmd_field_write(on(0x13), 0xD000, 0x7000, 12, 0xF), 25);
    EXPECT_EQ(taken(), "800d000=70007000 801d000=70007000");
}

TEST_F(SerdesAccess, LanesOfAPort) {
    const uint32_t cases[][3] = {{0x8, 3, 1},    {0x7, 0, 3}, {0xC, 2, 2}, {0xF0, 4, 4},
                                 {0x400, 10, 1}, {0x5, 0, 4}, {0, 0, 4}};
    for (const auto [mask, first, lanes] : cases) {
        std::pair<uint32_t, uint32_t> found;
        EXPECT_EQ(phyhub_util_lane_config_get(on(mask), found.first, found.second), 0);
        EXPECT_EQ(found, std::pair(first, lanes)) << mask;
    }
}

TEST_F(SerdesAccess, FirstFailureEndsASequence) {
    failing = 1;
    int status = 0;
    const serdes::lanes port(on(0x1), status);
    EXPECT_EQ(port.get_signed(serdes::pcs(0xC050, 5, 2)), -3);
    port.set(serdes::pcs(0xC050), 1);

    const uint64_t before = clock.now();
    port.lane(1).set(serdes::pmd(0xD000, 3), 1);
    port.wait(1000);
    port.fail(PHYHUB_E_VALUE);
    EXPECT_EQ(port.get(serdes::pcs(0xC050)), 0);
    EXPECT_EQ(status, -1);
    EXPECT_EQ(taken(), "rc050 c050=1");
    EXPECT_LT(clock.now() - before, 1'000'000);
}

}
