#include "adapter/parts/table.h"
#include <gtest/gtest.h>

namespace {

using adapter::Table;

struct BusTest : testing::Test {
    adapter::Faults faults;
    adapter::Bus bus{faults};
};

TEST_F(BusTest, ClaimsEndWhereTheySayAndMayNotOverlap) {
    adapter::Bus other(faults);
    bus.claim(0x100, 8, [](uint32_t address) { return address; });
    other.alias(0xFFFFF000, 0x1000, bus, 0);
    for (uint32_t address = 0xFC; address <= 0x108; address += 4) other.write(0xFFFFF000 + address, 7);

    EXPECT_EQ(bus.read(0xFC), 7u);
    EXPECT_EQ(other.read(0xFFFFF104), 0x104u);
    EXPECT_EQ(bus.stored(0x104), 7u);
    EXPECT_EQ(bus.read(0x108), 7u);
    EXPECT_DEATH(bus.claim(0xF8, 12, {}), "0x100");
}

TEST_F(BusTest, TableShowsTheSelectedEntry) {
    const Table table(bus, {.select = 0x10, .data = 0x20, .words = 2, .entries = 16});
    bus.write(0x10, 0x4003);
    bus.write(0x20, 5);
    bus.write(0x10, 4);
    EXPECT_EQ(bus.read(0x20), 0u);
    bus.write(0x10, 3);
    EXPECT_EQ(bus.read(0x20), 5u);
}

TEST_F(BusTest, TcamStoresAtItsLastWordAndAnswersByRows) {
    const Table table(bus, {0x10, 0x20, 2, 16, Table::Kind::tcam_by_rows, 0x30});
    bus.write(0x10, 15);
    bus.write(0x30, 0xFF);
    bus.write(0x20, 5);
    EXPECT_TRUE(table.entries().empty());
    bus.write(0x24, 6);

    bus.write(0x10, 30);
    EXPECT_EQ(bus.read(0x20), 5u);
    bus.write(0x10, 31);
    EXPECT_EQ(bus.read(0x20), 0xFFu);
}

}
