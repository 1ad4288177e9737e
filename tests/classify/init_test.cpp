/*
 * Checks what the engines' setup leaves in the registers of an older chip and of a P4 chip. A test
 * first sets the state that setup depends on, then runs lm_cfa_init, mostly through loaded(), and
 * compares runs of consecutive words at fixed addresses. Other tests cover the bitmap that hands
 * out table indices, a second function beside the first, repeated unloads, a memory that stays
 * unready, and the conversion of record addresses to pointers.
 */
#include "classify/actions/actions.h"
#include "classify/engine_bench.h"

namespace {

using namespace classify;

TEST(Bitmap, HandsOutRunsInsideOneWord) {
    // A run must fit in one word and start where the bits of align_mask are zero. With {3}, a run
    // of 4 and mask 3, bits 0 and 1 are taken, so the first aligned start is 4. With 0x3FFFFFFF
    // only bits 30 and 31 are free in the first word, too few for a run of 3, so it starts at 32.
    const struct {
        words before;
        uint8_t run;
        uint32_t align_mask;
        int32_t index;
    } cases[] = {{{}, 1, 0, -1}, {{~0u}, 1, 0, -1},           {{1}, 1, 0, 1},
                 {{3}, 4, 3, 4}, {{0x3FFFFFFF, 0}, 3, 0, 32}, {{0x100, 0}, 32, 0, 32}};
    for (const auto& [before, run, align_mask, index] : cases) {
        words bitmap = before;
        EXPECT_EQ(lm_cfa_alloc_idx(bitmap, run, align_mask), index);
        EXPECT_EQ(bitmap == before, index < 0);
        if (index >= 0) lm_cfa_free_idx(bitmap, static_cast<uint32_t>(index), run);
        EXPECT_EQ(bitmap, before);
    }
}

using settings = std::initializer_list<std::pair<uint32_t, words>>;

void expect(EngineBench& bench, settings registers) {
    for (const auto& [address, values] : registers)
        EXPECT_EQ(bench.at(address, static_cast<uint32_t>(values.size())), values) << std::hex << address;
}

TEST(Init, DescribesTheRegionsOfAnOlderChip) {
    EngineBench bench(p3_chip);
    expect(bench.loaded(), {{0x1000608, {0x10000, 0x190100, 0x210300, 0x390700}},
                            {0x200068C, {0x203C0, 0, 0x243C8, 0, 0x303E8, 0, 0x344E8}},
                            {0x1000664, {0x118D68, 0x70064}},
                            {0x2000664, {0x918D68, 0x70064}},
                            {0x100008C, {0x3400, 4, 0xFFFFFFFF, 15}},
                            {transmit + older_sram + 3584 + 9 * 16, {0, 9 << 17, 0, 4 << 15}},
                            {older_sram + 3584, {0, 0, 0, 9 << 15}}});
}

TEST(Init, SetsUpBothEnginesOfAP4Chip) {
    EngineBench bench(p4_chip);
    // Preset to show that setup replaces only some fields: afterwards the low halves read 0x1E60
    // and 0x1F60, bits 20 to 22 of the second word have gone from 0 to 7, and the other ones are
    // still there.
    bench.put(0x2016518, {0xFFFFFFFF, 0xFF8FFFFF});
    state_of(bench.function, tx).fields.enable = state_of(bench.function).veb_enable = true;
    expect(
        bench.loaded(),
        {{0x1000608, {0x10000, 0x190040, 0x2100C0, 0x3901C0}},
         {0x2016504, {0x403C0, 0xC04C0, 0x1405C0, 0x1C06C0, 0x40001068, 0xFFFF1E60, 0xFFFF1F60, 0x1101E40, 0x4301168}},
         {0x1016520, {0}},
         {0x1016534,
          {0x15BC15B8, 0x15781568, 0x15981570, 0xAE8, 0xCE8, 0xEE8, 0x1007C0, 0x11007C8, 0x41007E8, 0x51008E8}},
         {0x1016640, {0x15C0, 0x6001640}},
         {0x1000604, {0x88880839}},
         {0x2000604, {0x88880308}},
         {0x200008C, {0x3400, 0x194, 0xFFFFFFFF, 0}},
         {0x1000000, {2}},
         {0x2000000, {3}},
         {0x1000400, {0xFFFF0005}},
         {0x2000700, {0, 0x40, 0x20, 0x10, 8, 4, 2, 1, 0}},
         {0x2001000, {0x4000, 5, 0x800080, 1}},
         {0x20043F8, {254, 255}},
         {transmit + p4_sram + 3584 + 9 * 16, {0, 0, 0, 4 << 13}},
         {transmit + p4_sram + 3584 + 32 * 16, {0, 0, 0, 0x20000000}}, // the partitions' default: to drop
         {0x200053C, {768 + 32}},
         {0x1000500, {0}},
         {0x20005BC, {1}},
         {transmit + p4_sram + 26432 + 16, {0xBBCCC0C0, 0x027D5AAA, 0, 0xC0C00000}},
         {p4_sram + 18240 + 128, {0x5A112233, 0x8200027D}}});
    EXPECT_EQ(state_of(bench.function, rx).encap_pointer, 97u);
}

TEST(Init, ASecondFunctionSharesTablesAndSeeds) {
    EngineBench bench(p4_chip);
    const words seeds = bench.loaded().at(0x2030000, 512);
    EXPECT_EQ(std::ranges::count(seeds, 0), 0);

    // The bench prepares only its first function, so this one needs its own driver_flag before it
    // is loaded.
    lm_device& second = *br_devices()[1]->device;
    second.driver_flag = p4_chip;
    ASSERT_EQ(lm_cfa_init(second), 0);
    EXPECT_EQ(state_of(second, rx).action_address, 3584u + 16);
    EXPECT_EQ(bench.at(0x2030000, 512), seeds);
}

TEST(Init, GivesItsRecordsBackAtEachUnload) {
    EngineBench bench(p4_chip);
    // Equal addresses in all three rounds show that the unload frees the records. A leak would
    // move the later rounds to other addresses.
    for (int round = 0; round < 3; ++round) {
        state_of(bench.function, rx).fields.enable = true;
        const engine_state& own = state_of(bench.loaded().function, rx);
        EXPECT_EQ((words{own.action_address, own.source_address, own.encap_pointer, bench.at(0x1000500)}),
                  (words{3584, 22336, 97, 769}));
        um_util_free_resources(bench.function);
    }
}

TEST(Init, FailsWhenAMemoryStaysUnready) {
    EngineBench bench(p4_chip);
    bench.board->fail("stuck=0x1000088:0x37FFE61C");
    EXPECT_EQ(lm_cfa_init(bench.function), 1);
    EXPECT_TRUE(bench.said("Condition failed: if(idx >= 2000)\n"));
    EXPECT_EQ(bench.at(0x1000098), 0u); // nothing is configured
}

TEST(Pointers, CountRecordsOnP4AndHalfWordsBefore) {
    EngineBench bench(p4_chip);
    bench.loaded();
    for (const auto& [address, pointer] :
         {std::pair{510u, 255u}, {512, 256}, {3600, 769}, {30528 + 48, 2}, {33616, 0x8835}})
        EXPECT_EQ(lm_cfa_act_rec_base(bench.function, tx, address), pointer);
    EXPECT_EQ(lm_cfa_act_rec_base(bench.function, tx, 0x1E00), 0u);
    EXPECT_TRUE(bench.said("lm_cfa_act_rec_base got a bad address 1e00\n"));

    // No new load is needed, as the conversion goes by driver_flag at each call: address 3600 gave
    // 769 on P4 and is now simply halved.
    bench.function.driver_flag = p3_chip;
    EXPECT_EQ(lm_cfa_act_rec_base(bench.function, tx, 3600), 1800u);
}

}
