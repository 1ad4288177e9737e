/*
 * Checks how lookup records are packed for each chip generation and where they are stored: L2
 * contexts, profiles, the bridge, exact match, wildcards, source properties and tables in host
 * memory. A typical test builds a key with key_of, adds it through an lm_cfa_add function, and
 * reads the result back. Rows of the chip's tables are read by writing the row's number to a
 * select register and then reading data registers, while tables in host memory are found through
 * the addresses that the engine has in its registers. No bench is shared between tests, so indices
 * start afresh in each; the shared keys are constant.
 */
#include "classify/actions/actions.h"
#include "classify/actions/transmit.h"
#include "classify/engine_bench.h"
#include "classify/lookups/contexts.h"
#include "classify/lookups/eem.h"
#include "classify/lookups/lookups.h"
#include "classify/lookups/profiles.h"
#include "shell/print.h"

namespace {

using namespace classify;
using enum key_field;

// Sets a field's presence along with its value, so a field given as 0 counts as present, unlike
// one left out. The presence bit depends on the kind, so a key built for one kind of lookup must
// not be passed to another.
cfa_lookup_t key_of(lookup_kind kind, uint8_t type, std::initializer_list<std::pair<key_field, key_value>> given,
                    cfa_profile_t profile = {5}) {
    cfa_lookup_t lookup{.key_id = type, .profile = profile};
    for (const auto& [name, value] : given) {
        lookup.key[name] = value;
        lookup.present |= presence_of(name, kind);
    }
    return lookup;
}

// The prefix is widened before the shift, because shifting a 64-bit value by 64 is undefined.
constexpr key_value ipv6(uint64_t prefix, uint64_t rest) { return key_value{prefix} << 64 | rest; }

// The values differ from field to field, so that a swapped or shifted field shows up in the packed
// words.
const cfa_l2_filter_t filter{.present = 0x1FFE,
                             .mac = {1, 2, 3, 4, 5, 6},
                             .t_mac = {0xA1, 0xA2, 0xA3, 0xA4, 0xA5, 0xA6},
                             .svif = 0x789,
                             .ivid = 0x111,
                             .ovid = 0x222,
                             .t_ivid = 0x333,
                             .t_ovid = 0x444,
                             .num_tag = 1,
                             .t_num_tag = 2,
                             .tunnel_type = 7,
                             .key_type = 2,
                             .parif = 0xB};

TEST(L2Context, HasItsChipsLayoutAndReadsBackByRows) {
    // The first word is the same on all chips: the last byte of mac, then ovid, then ivid, as
    // 0x06222111. The third word shows the differences. Above the 01 of mac, the older chips and
    // P4 keep only 0x89 of svif 0x789, and P4 puts parif 0xB next. The last chip keeps all of
    // svif, which gives 0x33378901, and moves parif to the last word: 0x6E7 is 7 | 2 << 4 | 0xB <<
    // 6 | 1 << 10.
    const struct {
        uint32_t chip, data_registers;
        words data, mask;
    } cases[] = {
        {zv2_chip, 0x10000E0, {0x06222111, 0x02030405, 0x8901, 0}, {~0u, ~0u, 0xFFFF, 0}},
        {p3_chip, 0x1000160, {0x06222111, 0x02030405, 0x43338901, 0xA4A5A644, 0x79A1A2A3}, words(5, ~0u)},
        {p4_chip,
         0x10001C0,
         {0x06222111, 0x02030405, 0x333B8901, 0x4A5A6444, 0x9A1A2A3A, 0x67},
         {~0u, ~0u, ~0u, ~0u, ~0u, 0x7F}},
        {p45_chip,
         0x10003A0,
         {0x06222111, 0x02030405, 0x33378901, 0x4A5A6444, 0x9A1A2A3A, 0x6E7},
         {~0u, ~0u, ~0u, ~0u, ~0u, 0x7FF}},
    };
    for (const auto& [chip, registers, data, mask] : cases) {
        EngineBench bench(chip);
        const auto count = static_cast<uint32_t>(data.size());
        EXPECT_EQ(lm_cfa_add_prof_l2_ctxt_tcam_record(bench.function, tx, filter, 1023), 0);
        EXPECT_EQ(lm_cfa_add_prof_l2_ctxt_tcam_record(bench.function, tx, filter, 1024), 1);
        // Record n has its data in row 2n and its mask in row 2n + 1, so the last record, 1023, is
        // in rows 2046 and 2047.
        EXPECT_EQ(bench.row(0x20000AC, 2046, transmit + registers, count), data) << chip;
        EXPECT_EQ(bench.row(0x20000AC, 2047, transmit + registers, count), mask) << chip;
        EXPECT_EQ(bench.row(0x20000AC, 0, transmit + registers, count), words(count));
        EXPECT_EQ(bench.row(0xB9121104, 1023, 0xB9121140, count), data); // the Tavik group's registers
        EXPECT_EQ(bench.row(0xBB121104, 1023, 0xBB121120, count), mask);
    }
}

TEST(L2Context, IsTakenAndGivenBack) {
    EngineBench bench(zv2_chip);
    uint32_t index = 7;
    const cfa_l2_filter_t by_mac{.present = cfa_l2_filter_t::has_mac};
    for (const uint32_t expected : {0u, 1u}) {
        EXPECT_EQ(lm_cfa_add_prof_l2_ctxt_tcam_record(bench.function, rx, by_mac, any_index, &index), 0);
        EXPECT_EQ(index, expected);
    }
    // These registers still hold the last row written, the mask, with its highest word first. Only
    // mac is present, so 8 + 32 + 8 = 48 bits are set.
    EXPECT_EQ(bench.at(0x10000B0, 3), (words{0xFF, 0xFFFFFFFF, 0xFF000000}));

    EXPECT_EQ(lm_cfa_del_prof_l2_ctxt_tcam_record(bench.function, rx, any_index), 1);
    EXPECT_EQ(lm_cfa_del_prof_l2_ctxt_tcam_record(bench.function, rx, 0), 0);
    // A deleted record is not all zeros: the bits where this chip has svif are left as ones.
    EXPECT_EQ(bench.row(0x10000AC, 0, 0x10000E0, 3), (words{0, 0, 0xFF00}));
    lm_cfa_add_prof_l2_ctxt_tcam_record(bench.function, rx, by_mac, any_index, &index);
    // The lowest free index is handed out first, so the deleted record's index comes back although
    // 1 is still taken.
    EXPECT_EQ(index, 0u);
}

TEST(Profiles, AFunctionsEntryGoesByTheChip) {
    const std::pair<uint8_t, uint32_t> cases[] = {
        {chip_cfg::skarrow, 0x7F}, {chip_cfg::tavik_platform, 31}, {chip_cfg::skarrow2, 0x7F}, {chip_cfg::tavik2, 15}};
    EngineBench bench(p4_chip);
    cfa_profile_key_t key;
    // The same function number leads to a different entry depending on chip_cfg_id alone;
    // driver_flag stays that of P4 throughout.
    key.values[key.function] = 0x7F;
    for (const auto& [id, entry] : cases) {
        bench.function.chip_cfg_id = id;
        uint32_t taken = 0;
        EXPECT_EQ(lm_cfa_add_prof_tcam_record(bench.function, rx, key, 0, taken), 0);
        EXPECT_EQ(taken, entry) << int{id};
    }
}

TEST(Contexts, RemapsAndTheBridge) {
    EngineBench bench(p3_chip);
    lm_device& second = *br_devices()[1]->device;
    lm_cfa_cfg_prof_ctxt_remap(second, rx, 1023, 3, look_up | 0x1FC05);
    lm_cfa_cfg_prof_ctxt_remap(second, tx, 1, look_up, 9);
    // An entry has 8 bytes, so entry 1023 is at 0x100A000 + 8 * 1023 = 0x100BFF8.
    EXPECT_EQ(bench.at(0x100BFF8, 2), (words{0x5FC05, 0x8001800}));
    EXPECT_EQ(bench.at(0x200A008, 2), (words{0x60009, 0}));

    lm_cfa_add_veb_tcam_record(second, 3, filter);
    lm_cfa_cfg_te_veb_rmp(second, 3, 5);
    EXPECT_EQ(bench.at(0x2000794, 3), (words{0xBFFF, ~0u, ~0u}));
    EXPECT_EQ(bench.row(0x2000790, 6, 0x20007A0, 4), (words{0x06222111, 0x02030405, 0xAD01, 0}));
    EXPECT_EQ(bench.row(0xB9127004, 7, 0xB9127020, 3), (words{~0u, ~0u, 0xBFFF}));
    EXPECT_EQ(bench.at(0x200E00C), 0x25u);

    lm_cfa_cfg_prof_lookup(bench.function, rx, 75, 3, 4);
    // The empty argument leaves the earlier setting in place: the low bits change from 4 to 2, and
    // the bits above them stay.
    lm_cfa_cfg_prof_lookup(bench.function, rx, 75, {}, 2);
    EXPECT_EQ(bench.at(0x1010000 + 4 * 75), 0x1C2u);

    // All five calls run while the list is built, before the first check. Each has an index just
    // past its table's end.
    for (const int status :
         {lm_cfa_cfg_prof_ctxt_remap(second, rx, 1024, 0, 0), lm_cfa_cfg_spif_ctxt(second, rx, 4, 0, 0),
          lm_cfa_add_veb_tcam_record(second, 1024, filter), lm_cfa_cfg_te_veb_rmp(second, 1024, 0),
          lm_cfa_cfg_prof_lookup(bench.function, rx, 4096, 1, 1)})
        EXPECT_EQ(status, 1);
}

TEST(Profiles, PackTheirKey) {
    cfa_profile_key_t key{0x0FFFFFFF};
    EXPECT_EQ(lm_cfa_pack_prof_tcam_key(key).data, (tcam_words{0x800180, 0x810382, 0x10000}));
    EXPECT_EQ(lm_cfa_pack_prof_tcam_key(key).mask, (tcam_words{0x07BCBFDF, 0x00F97FBF, 0x1F1FC}));
    // The presence bits stay as they were, so only the values can change the packed data.
    key.values.fill(2);
    EXPECT_EQ(lm_cfa_pack_prof_tcam_key(key).data, (tcam_words{0x02A88BC5, 0x00D1178B, 0x12008}));
}

const cfa_lookup_t l2_flow =
    key_of(exact_match, 0,
           {{svif, 7}, {l2_dst, 0x010203040506}, {l2_ivid, 0x123}, {l2_etype, 0x800}, {lcos, 5}, {lk_pri, 2}}, {5, 2});
// A bucket has 8 bytes and a row of records 16. its_seed is the seed entry that the hashes of
// l2_flow use; presetting it makes the buckets predictable.
constexpr uint32_t buckets = 0x1020000, em_rows = 0x1080000, its_seed = 0x1030000 + 8 * 0x2D;

TEST(ExactMatch, IsStoredAndHookedIntoBothHashesBuckets) {
    // The second word of the seed moves the CRC's bucket, but the lookup3 hash and its bucket stay
    // the same.
    for (const auto& [seed_last, crc_bucket] : {std::pair{0u, 0x1DEu}, {1, 0x99}}) {
        EngineBench bench(p3_chip);
        bench.put(its_seed, {0x11223344, seed_last});
        bench.put(0x1000404, {7});
        // Four 16-bit slots, all taken, by records 1 to 4. A new record enters at the last slot
        // and the others move down, so record 1 drops out and record 9 follows 4. In the empty
        // bucket of the CRC, 9 likewise lands in the last slot.
        bench.put(buckets + 8 * 0x327, {0x40024001, 0x40044003});
        EXPECT_EQ(lm_cfa_add_em_record(bench.function, rx, l2_flow, 3600, 9), 0);
        EXPECT_EQ(bench.at(em_rows + 9 * 16, 5), (words{0x10014000, 0x80A0C246, 0xE0204060, 0x838450A0, 0}));
        EXPECT_EQ(bench.at(buckets + 8 * crc_bucket, 2), (words{0, 0x40090000}));
        EXPECT_EQ(bench.at(buckets + 8 * 0x327, 2), (words{0x40034002, 0x40094004}));
        EXPECT_EQ(bench.at(0x1006000 + 4 * 0xC5), 0x1Fu);
        // The low 9 bits of this hash are 0x127, and 0x200 above them gives bucket 0x327. With
        // real_silicon, the low 11 bits, 0x527, and 0x800 above them give the 0xD27 of the next
        // test.
        EXPECT_EQ(state_of(bench.function).rx_hashes[lookup3_hash], 0xA87D27u);
    }
}

TEST(ExactMatch, KeepsNoRecordWhenBothBucketsAreFull) {
    EngineBench bench(p3_chip | chip::real_silicon);
    bench.put(its_seed, {0x11223344});
    bench.put(0x1000404, {7});
    uint32_t index = 0;
    // Here a record goes into one bucket only, and the slots fill from the lowest. Records 0 to 3
    // take the CRC's bucket and 4 to 7 the other, so the ninth finds no slot.
    for (int i = 0; i < 8; ++i) EXPECT_EQ(lm_cfa_add_em_record(bench.function, rx, l2_flow, 0, any_index, &index), 0);
    EXPECT_EQ(bench.at(buckets + 8 * 0x7DE, 2), (words{0x40014000, 0x40034002}));
    EXPECT_EQ(bench.at(buckets + 8 * 0xD27, 2), (words{0x40054004, 0x40074006}));
    EXPECT_EQ(lm_cfa_add_em_record(bench.function, rx, l2_flow, 0, any_index), 1);
    EXPECT_EQ(lm_cfa_add_em_record(bench.function, rx, key_of(exact_match, 15, {}), 0, any_index), 1);
    // A key of type 7 needs four rows, so from 16381 it would reach row 16384.
    EXPECT_EQ(lm_cfa_add_em_record(bench.function, rx, key_of(exact_match, 7, {}), 0, 16381), 1);
    EXPECT_EQ(lm_cfa_add_em_record(bench.function, rx, key_of(exact_match, 7, {}), 0, any_index, &index), 0);
    // Index 8 is free, so the refused ninth record has given its row back.
    EXPECT_EQ(index, 8u);
}

// Each case says where the engine's record has the lowest bit of a key's field: ROW is the row of 128 bits, and BIT is
// the bit in this row.
TEST(ExactMatch, KeysHaveTheirFieldsWhereTheEngineLooks) {
    const struct {
        uint8_t type;
        key_field name;
        uint16_t row, bit;
    } cases[] = {{0, parif, 0, 97},      {0, svif, 0, 89},       {0, lcos, 0, 10},      {1, l2_src, 1, 121},
                 {1, l2_ovid, 1, 109},   {1, l3_dst, 1, 49},     {3, l2_src, 0, 43},    {3, l3_src, 0, 11},
                 {4, l2_dst, 0, 43},     {4, l3_dst, 1, 107},    {4, l4_dst, 1, 67},    {7, l2_src, 1, 123},
                 {7, l3_ip6src, 2, 123}, {7, l3_ip6dst, 3, 123}, {8, tunl_flag, 0, 84}, {8, l2_dst, 0, 12},
                 {10, l2_ctxt, 0, 96},   {12, l2_ivid, 0, 31},   {20, tl2_src, 0, 19},  {20, tl3_dst, 1, 83},
                 {20, tl4_dst, 1, 43},   {21, l4_src, 1, 59},    {25, tunl_id, 0, 67},  {25, l3_ip6dst, 2, 19},
                 {25, lcos, 3, 104}};
    EngineBench bench(p4_chip);
    for (const auto& [type, name, row, bit] : cases) {
        // Besides the tested bit, only the record's top bit of the first row is set, since the
        // pointer, the index and the profile are 0. For type 7 and l3_ip6src the tested bit is 128
        // * 2 + 123 = 379, which is bit 27 of word 11.
        words expected{0, 0, 0, 0x80000000};
        expected.resize(16);
        formats::set(expected, {static_cast<uint16_t>(128 * row + bit), 1}, 1);
        // Every key goes to row 0, so the rows are cleared first; a longer key would otherwise
        // leave words behind a shorter one.
        bench.put(em_rows, words(16));
        lm_cfa_add_em_record(bench.function, rx, key_of(exact_match, type, {{name, 1}}, {0, 3}), 0, 0);
        EXPECT_EQ(bench.at(em_rows, 16), expected) << "type " << +type << " bit " << bit;
    }
}

TEST(ExactMatch, EveryKeyTypeHasItsFieldsAndItsLength) {
    const words flow{0x400, 0x80, 0x100, 0x800, 0x1000, 0x40};
    const auto flow_behind = [&flow](words head) {
        head.insert(head.end(), flow.begin(), flow.end());
        return head;
    };
    const words tunnel{0x200, 0x8000, 0x80000, 0x800000, 0x400000, 0x1000000, 0x2000000, 0x4000000, 0x40};
    // The presence bits are in the order in which the fields lie in the key. Types grouped in one
    // case have the same bits in the same order and differ only in the fields' widths: type 16 has
    // 189 bits, 17 and 18 have 80 more, and 19 has 160 more.
    const struct {
        words presence;
        std::vector<std::pair<uint8_t, uint16_t>> types_and_bits;
    } cases[] = {
        {{0x1, 0x2, 0x8, 0x20, 0x40}, {{0, 95}}},
        {{0x1, 0x2, 0x4, 0x10, 0x8, 0x20, 0x80, 0x100, 0x40}, {{1, 195}}},
        {{0x200, 0x400, 0x80, 0x100, 0x1000, 0x40}, {{2, 109}}},
        {flow_behind({0x200, 0x4}), {{3, 173}}},
        {flow_behind({0x200, 0x2}), {{4, 173}}},
        {flow_behind({0x200}), {{5, 205}}},
        {flow_behind({0x200, 0x2, 0x4}), {{6, 301}, {7, 413}}},
        {{0x200, 0x2000, 0x4000, 0x8000, 0x2, 0x8}, {{8, 109}}},
        {{0x200, 0x2000, 0x4000, 0x8000, 0x200000, 0x40}, {{9, 92}}},
        {{0x200, 0x400, 0x80, 0x800, 0x1000}, {{10, 109}}},
        {{0x200, 0x2000, 0x4000, 0x8000, 0x4, 0x8}, {{11, 109}}},
        {{0x200, 0x2, 0x8, 0x20, 0x40}, {{12, 97}}},
        {{0x200, 0x40000, 0x10000, 0x100000}, {{13, 97}}},
        {{0x200, 0x40000, 0x20000, 0x10000, 0x8000, 0x2, 0x10, 0x8, 0x40, 0x2000}, {{14, 201}}},
        {flow_behind({0x200, 0x800000, 0x400000}), {{16, 189}, {17, 269}, {18, 269}, {19, 349}}},
        {tunnel, {{20, 197}, {22, 277}, {24, 389}}},
        {flow_behind({0x200, 0x8000, 0x4}), {{21, 197}, {23, 277}, {25, 389}}},
    };
    for (const auto& [presence, types_and_bits] : cases) {
        for (const auto& [type, bits] : types_and_bits) {
            const key_layout layout = em_key_layout(type, engine_generation::p3);
            words found;
            for (const key_part& part : layout.parts) found.push_back(presence_of(part.name, exact_match));
            // In type 13 the key is 3 bits longer than the end of its last field. In the other
            // types the last field ends the key.
            const int spare = type == 13 ? 3 : 0;
            EXPECT_EQ(found, presence) << +type;
            EXPECT_EQ(layout.bits, bits) << +type;
            EXPECT_EQ(layout.parts.back().start + layout.parts.back().width + spare, bits) << +type;
        }
    }
}

TEST(ExactMatch, NumbersIpv6PrefixesAndTellsItsProfile) {
    EngineBench bench(p4_chip);
    lm_device& device = bench.function;
    // Numbers start at 0, so this takes 0 and the flow's prefix gets 1, which can be seen in the
    // key.
    lm_cfa_add_ipv6sn_record(device, tx, 1);
    const cfa_lookup_t flow = key_of(exact_match, 5, {{l3_ip6src, ipv6(0x20010DB800000002, 0)}, {lcos, 0}},
                                     {.profile_id = 0x85, .function = 3});
    const auto key = lm_cfa_build_em_key(device, tx, flow, 0);
    EXPECT_EQ(key->words.back(), 0x85000040); // the prefix's number ends at the key's bit 25
    // Building the key again finds the known prefix instead of numbering it anew. Number 1 is in
    // row 2 * 1, with its mask in the row after it.
    EXPECT_EQ(lm_cfa_build_em_key(device, tx, flow, 0)->words, key->words);
    EXPECT_EQ(bench.row(0x2000110, 2, 0x2000120, 3), (words{2, 0x20010DB8, 1}));
    EXPECT_EQ(bench.at(0x2000114, 3), (words{1, ~0u, ~0u}));
    EXPECT_EQ(bench.row(0x2016090, 6, 0x20160B0, 3), (words{0x100, 0, 0x1000C}));
    EXPECT_EQ(bench.at(0x2014018, 2), (words{0x52884000, 0x18}));

    const cfa_lookup_t wide = key_of(wildcard, 3, {}, flow.profile);
    lm_cfa_add_tcam_record(device, tx, wide, 0, true, 0);
    // Both kinds of lookup share the entry of function 3, at 0x2014000 + 8 * 3. The wildcard adds
    // its bits, 0x1853, and must keep those of the exact match. Passing false below clears one bit
    // of the second word.
    EXPECT_EQ(bench.at(0x2014018, 2), (words{0x52885853, 0x18}));
    lm_cfa_add_tcam_record(device, tx, wide, 0, false, 0);
    EXPECT_EQ(bench.at(0x201401C), 0x8u);

    for (uint64_t prefix = 2; prefix < 256; ++prefix) lm_cfa_add_ipv6sn_record(device, tx, prefix);
    // With 1 and the flow's prefix already in the table, 2 to 255 fill its 256 places, so prefix
    // 255 has number 255. Asking again returns that number, but a new prefix no longer gets a
    // place.
    EXPECT_EQ(lm_cfa_add_ipv6sn_record(device, tx, 255), 255);
    EXPECT_EQ(lm_cfa_add_ipv6sn_record(device, tx, 256), 0);
}

TEST(ExactMatch, NumbersInnerPrefixesBeforeTheTunnels) {
    EngineBench bench(p4_chip);
    lm_cfa_build_em_key(bench.function, rx,
                        key_of(exact_match, 19, {{tl3_ip6src, ipv6(0xAA, 0)}, {l3_ip6dst, ipv6(0xBB, 0)}}), 0);
    // The inner prefix gets number 0 and the tunnel's gets 1, in rows 0 and 2. The order matters
    // because the numbers become part of the key.
    EXPECT_EQ(bench.row(0x1000110, 0, 0x1000120, 3), (words{0xBB, 0, 1}));
    EXPECT_EQ(bench.row(0x1000110, 2, 0x1000120, 3), (words{0xAA, 0, 1}));
}

const cfa_lookup_t tuple = key_of(wildcard, 0,
                                  {{l2_ctxt, 0x123},
                                   {tunl_type, 4},
                                   {tunl_id, 0xABCDEF},
                                   {l3_src, 0x0A000001},
                                   {l3_dst, 0x0B000002},
                                   {l3_proto, 6},
                                   {l4_src, 0x1234},
                                   {l4_dst, 0x50},
                                   {lk_pri, 1}},
                                  {5, 2});

TEST(Wildcards, LieInSlicesWithTheProfileInTheHighest) {
    EngineBench bench(p4_chip);
    const auto row = [&bench](uint32_t number) { return bench.row(0x1016204, number, 0x1016280, 3); };
    // A slice holds 80 bits of key. Every four slices have four data rows followed by four mask
    // rows, so the two slices from index 6 have their data in rows 10 and 11 and their masks in 14
    // and 15. The key starts in the highest slice, whose 0x0500 has the profile. Bits 16 and 17 of
    // a row's last word tell the length: 0 for one slice, 2 for two and 3 for four.
    EXPECT_EQ(lm_cfa_add_tcam_record(bench.loaded().function, rx, tuple, 512, false, 6), 0);
    EXPECT_EQ(row(10), (words{0x12340050, 0x206, 0x2010B}));
    EXPECT_EQ(row(11), (words{0xEF0A0000, 0x1234ABCD, 0x20500}));
    EXPECT_EQ(row(15), (words{~0u, 0x3FFFFFFF, 0x2FF00}));
    EXPECT_EQ(bench.at(0x1016250, 3), row(15)); // an odd slice goes through the second slot
    EXPECT_EQ(bench.row(0xBA125004, 1, 0xBA1250A0 + 96, 3), row(11));
    EXPECT_EQ(bench.at(0x1008018), 0x40401u);

    uint32_t index = 0;
    lm_cfa_add_tcam_record(bench.function, rx, key_of(wildcard, 6, {{l3_dst, 0x0B000002}, {l4_src, 0x1234}}), 0, false,
                           any_index);
    lm_cfa_add_tcam_record(bench.function, rx, key_of(wildcard, 7, {{l3_ip6src, ipv6(0xFE80000000000011, 0)}}), 0,
                           false, any_index, &index);
    EXPECT_EQ(row(0), (words{0x02001234, 0x0B0000, 0x500}));
    // Type 7 takes four slices and must start at a multiple of 4. Slice 0 is taken, so 4 is next;
    // the tuple put at the given index 6 had not reserved its slices.
    EXPECT_EQ(index, 4u);
    EXPECT_EQ(row(10), (words{0, 0, 0x31100}));
    EXPECT_EQ(row(11), (words{0, 0xFE8000, 0x30500}));
    EXPECT_EQ(lm_cfa_add_tcam_record(bench.function, rx, tuple, 0, false, 1023), 1);
    EXPECT_EQ(lm_cfa_add_tcam_record(bench.function, rx, key_of(wildcard, 8, {}), 0, false, 0), 1);
}

TEST(Wildcards, EveryKeyTypeHasItsBytes) {
    // The keys from the first byte on, one string for each type. 05 is the profile. The 1234
    // before the addresses is l2_ctxt 0x123 followed by tunl_type 4, while the later 1234 is
    // l4_src. lk_pri is not part of the key.
    constexpr std::string_view keys[] = {
        "05 00 1234 abcdef 0a000001 0b000002 06 1234 0050",
        "05 1234 abcdef 01 a1a2a3a4a5a6a7a8 06 1234 0050", // the IPv6 prefix is replaced by its number
        "05 1234 abcdef 02 b1b2b3b4b5b6b7b8 06 1234 0050",
        "05 1234 0a000001 06 0050",
        "05 1234 0b000002 06 0050",
        "05 1234 0a000001 06 1234",
        "05 1234 0b000002 06 1234",
        "05 1234 20010db8000000aa a1a2a3a4a5a6a7a8 20010db8000000bb b1b2b3b4b5b6b7b8 06 1234 0050"};
    EngineBench bench(p4_chip);
    // Takes number 0, so that the two prefixes below are numbered 01 and 02.
    lm_cfa_add_ipv6sn_record(bench.function, rx, 1);
    cfa_lookup_t lookup = tuple;
    lookup.key[l3_ip6src] = ipv6(0x20010DB8000000AA, 0xA1A2A3A4A5A6A7A8);
    lookup.key[l3_ip6dst] = ipv6(0x20010DB8000000BB, 0xB1B2B3B4B5B6B7B8);

    for (; lookup.key_id < std::size(keys); ++lookup.key_id) {
        std::string wanted(keys[lookup.key_id]), found;
        std::erase(wanted, ' ');
        EXPECT_EQ(lm_cfa_add_tcam_record(bench.function, rx, lookup, 0, false, 0), 0);
        // Twenty hex digits are one slice. Slice 0 has the end of the key, so each further slice
        // is put in front of what was found.
        for (uint32_t slice = 0; slice < wanted.size() / 20; ++slice) {
            const words row = bench.row(0x1016204, slice, 0x1016280, 3);
            found.insert(0, format("%04x%08x%08x", row[2] & 0xFFFF, row[1], row[0]));
        }
        EXPECT_EQ(found, wanted);
    }
    EXPECT_EQ(bench.row(0x1000110, 4, 0x1000120, 3), (words{0xBB, 0x20010DB8, 1}));
}

TEST(Wildcards, EndWithTheirRecordWords) {
    EngineBench bench(p4_chip);
    bench.function.chip_cfg_id = 7;
    // Type 3 fits in one slice, so it can use the very last index.
    EXPECT_EQ(lm_cfa_add_tcam_record(bench.function, rx, key_of(wildcard, 3, {}), 0, false, 1023), 0);
    EXPECT_EQ(lm_cfa_add_tcam_record(bench.function, rx, key_of(wildcard, 3, {}), 0, false, 1024), 1);
}

TEST(Wildcards, OfAnOlderChip) {
    EngineBench bench(p3_chip);
    EXPECT_EQ(lm_cfa_add_tcam_record(bench.function, tx, tuple, 0, false, 2), 0);
    // This chip groups slices in pairs, two data rows and then two mask rows, so index 2 has data
    // in rows 4 and 5 and masks in 6 and 7. The profile's byte also has the function: 2 * 64 + 5 =
    // 0x85, which is also the number of the entry checked last.
    EXPECT_EQ(bench.row(0x200040C, 5, 0x2000420, 3), (words{0xEF0A0000, 0x1234ABCD, 0x18500}));
    EXPECT_EQ(bench.row(0x200040C, 7, 0x2000420, 3), (words{~0u, 0x3FFFFFFF, 0x13F00}));
    lm_cfa_add_tcam_record(bench.function, tx, key_of(wildcard, 4, {}), 0, false, 0);
    // The key has no field present, so its mask covers the profile's byte and nothing else.
    EXPECT_EQ(bench.at(0x2000410, 3), (words{0xFF00, 0, 0}));
    EXPECT_EQ(bench.at(0x2005000 + 4 * 0x85), 4u);
}

TEST(SourceProperties, HaveTheirChipsLayout) {
    const struct {
        uint32_t chip;
        cfa_lookup_t key;
        words data, mask;
    } cases[] = {
        {p45_chip,
         key_of(source_property, 0, {{svif, 0x123}, {l3_hdr_type, 4}, {lcos, 5}, {l3_src, 0x0A000001}}),
         {0x0A000001, 0, 0x15123400},
         {~0u, 0, 0x1FFFFF00}},
        {p4_chip,
         key_of(source_property, 1, {{l3_ip6src, ipv6(0x20010DB800000002, 9)}}),
         {2, 0x20010DB8, 0x1000000},
         {~0u, ~0u, 0x10000FF}},
        {p3_chip,
         key_of(source_property, 2, {{l2_src, 0x010203040506}}),
         {0x03040506, 0x102, 0x100000},
         {~0u, 0xFFFF, 0x100000}},
    };
    for (const auto& [chip, key, data, mask] : cases) {
        EngineBench bench(chip);
        const uint32_t registers = chip == p45_chip ? 0x10004E0 : 0x10004A0;
        EXPECT_EQ(lm_cfa_add_sp_tcam_record(bench.function, rx, key, 0x123, 511), 0);
        EXPECT_EQ(lm_cfa_add_sp_tcam_record(bench.function, rx, key, 0x123, 512), 1);
        EXPECT_EQ(bench.row(0x1000484, 1022, registers, 3), data);
        EXPECT_EQ(bench.row(0x1000484, 1023, registers, 3), mask);
        // The record's word is entry 511 of a table with 4 bytes per entry. The newest chip keeps
        // all of 0x123, and the others only its low byte, 0x23.
        EXPECT_EQ(bench.at(chip == p45_chip ? 0x1016FFC : 0x10077FC), chip == p45_chip ? 0x10123u : 0x10023u);
    }
}

struct Eem : testing::Test {
    EngineBench bench{p4_chip, 32 << 20}; // just enough memory for the smallest tables of one direction
    const cfa_lookup_t flow = key_of(exact_match, 12, {{l2_dst, 0x010203040506}, {lk_pri, 1}});

    // The order matters: the settings must be there before lm_alloc_resc, which must run before
    // the load, and the switches must be set before the action record is made. A failed ASSERT
    // only leaves this function, and the test itself goes on.
    void stage(engine side, std::initializer_list<act_field> switches) {
        bench.function.settings.eem[side == rx] = {true, {{{true, 0}, {false, 0}}}};
        ASSERT_EQ(lm_alloc_resc(bench.function), 0);
        cfa_act_rec_fields_t& fields = state_of(bench.loaded().function, side).fields;
        fields.enable = true;
        for (const act_field name : switches) fields.formats[fmt_full][name] = 1;
        ASSERT_EQ(lm_cfa_action_records(bench.function, side, fmt_full, 40), 0);
    }

    // Returns the content of an area of the first table. The area is found in the same way as the engine finds it.
    words area(engine side, uint32_t number, uint32_t offset, uint32_t count) {
        // The registers have the host address of table number at 8 * number. Tables 0 and 1 belong
        // to the two hashes, and table 2 has the action records.
        const auto bytes =
            bench.memory.at(bench.at((side == tx ? 0x2035000 : 0x1035000) + 8 * number) + offset, 4 * count);
        words found(count);
        for (uint32_t i = 0; i < count; ++i) found[i] = formats::get<uint32_t>(bytes, 4 * i);
        return found;
    }
    uint32_t hash(engine side, hash_kind kind) {
        return hash_of(bench.function, side, pack_em_key(flow, engine_generation::p4), kind);
    }
    // An entry has 32 bytes, and the hash modulo the 32768 entries gives its place.
    words entry(engine side, hash_kind kind) { return area(side, kind, hash(side, kind) % 32768 * 32, 8); }
};

TEST_F(Eem, TablesGetAFlowAndItsRecord) {
    // Counted before stage, which allocates the tables, so that the unload can be checked against
    // it.
    const size_t blocks = bench.memory.blocks_taken();
    stage(rx, {act_field::eem_en, act_field::ext_ar_en, act_field::ext_encap_en, act_field::aging, act_field::ttl});
    EXPECT_EQ((words{bench.at(0x10162C0), bench.at(0x1016380), bench.at(0x10163C0)}),
              (words{0xC0000000, 0x2000, 0x3000}));
    EXPECT_EQ(bench.at(p4_sram + 3584 + 40 * 16, 4), words(4));

    // Puts the flow's hash into slot 3 of the cache beforehand, so that adding the flow reports a
    // hit there.
    bench.put(0x1031000 + 16 * 3, {0, hash(rx, crc_hash) << 12});
    EXPECT_EQ(lm_cfa_add_eem_record(bench.function, rx, flow, 1), 0);
    // The seventh word is the byte offset of the action record in table 2: record 1 is at 288.
    // With this index the flow is only in the CRC's table, so the other entry stays zero.
    EXPECT_EQ(entry(rx, crc_hash), (words{0, 0, 0, 0x80000000, 0x80C10141, 0x05000040, 288, 0xD0006180}));
    EXPECT_EQ(entry(rx, lookup3_hash), words(8));
    EXPECT_EQ(area(rx, 2, 288, 6), (words{0x8001, 0, 0, 0x48780, 0x5A112233, 0x8200027D}));

    EXPECT_TRUE(bench.said("#lm_cfa_check_eem_cache, EEM Hit Cache: Index 3;"));
    EXPECT_EQ(bench.at(0x1006404), 6u);
    EXPECT_EQ(bench.at(0x1006480 + 16, 4), (words{0x28300000, 0x08101820, 0x6400A000, 0}));
    EXPECT_EQ(bench.at(0x1006420, 16), words(16, ~0u));

    // The key is too long for this table.
    EXPECT_EQ(lm_cfa_add_eem_record(bench.function, rx, key_of(exact_match, 20, {}), 0), 1);
    EXPECT_EQ(lm_cfa_add_eem_record(bench.function, tx, flow, 0), 1);
    EXPECT_GT(bench.memory.blocks_taken(), blocks);
    um_util_free_resources(bench.function);
    EXPECT_LE(bench.memory.blocks_taken(), blocks);
    EXPECT_EQ(lm_cfa_add_eem_record(bench.function, rx, flow, 0), 1);
}

TEST_F(Eem, ARecordMayHaveCountersAndHeadersInTheSram) {
    stage(rx, {act_field::eem_en, act_field::ext_ar_en});
    state_of(bench.function, rx).eem.flags |= eem_counters;
    const cfa_encap_t headers{.kind = cfa_encap_t::mac, .dst_mac = {1, 2, 3, 4, 5, 6}};
    EXPECT_EQ(lm_cfa_add_eem_record(bench.function, rx, flow, 3, &headers), 0);
    // Without ext_encap_en the record has no headers. They lie in the SRAM instead, in the 128
    // bytes for record 3, and the last two words here are for the counters.
    EXPECT_EQ(area(rx, 2, 3 * 288, 6), (words{0x60060000, 0x10C, 0, 9 << 15, 0x8000006C, 0x8000006D}));
    EXPECT_EQ(entry(rx, crc_hash)[7], 0xD000610A);
    EXPECT_EQ(bench.at(p4_sram + 18240 + 3 * 128, 2), (words{0x03040506, 0x82000102}));
}

TEST_F(Eem, ASentPacketCompletesTheRecordInTheSram) {
    stage(tx, {act_field::eem_en, act_field::ext_encap_en, act_field::hit});
    state_of(bench.function, tx).eem_filter_index = 7;
    EXPECT_EQ(lm_cfa_add_eem_record(bench.function, tx, flow, 0), 0);
    // Without ext_ar_en the entry has the SRAM record's pointer, not an offset in the host's
    // table: 768 + 40 for record 40.
    EXPECT_EQ(entry(tx, lookup3_hash)[6], 768u + 40);
    EXPECT_EQ(entry(tx, lookup3_hash)[7], 0xD0006184);

    lm_cfa_tx_encap(bench.function, {{.kind = 4, .dst_mac = {1, 2, 3, 4, 5, 6}, .tunnel_code = 5}}, true);
    EXPECT_EQ(bench.at(transmit + p4_sram + 3584 + 40 * 16, 4), (words{0, 6, 0, 0x40008B80}));
    EXPECT_EQ(area(tx, 2, 16, 2), (words{0x03040506, 0x82000102}));
    // Entry 7 of the remap table, 0x200A000 + 8 * 7, as chosen by eem_filter_index.
    EXPECT_EQ(bench.at(0x200A038, 2), (words{7, 0x8000000}));
}

TEST_F(Eem, ASentPacketCompletesTheRecordInTheHost) {
    stage(tx, {act_field::eem_en, act_field::ext_ar_en, act_field::ip_ptr});
    EXPECT_EQ(lm_cfa_add_eem_record(bench.function, tx, flow, any_index), 0);
    // With any_index the flow is put into the tables of both hashes, with equal entries.
    EXPECT_EQ(entry(tx, crc_hash), entry(tx, lookup3_hash));
    EXPECT_EQ(area(tx, 2, 0, 4), (words{0x20000000, 0x10C, 8, 0x20000}));
    lm_cfa_tx_encap(bench.function, {{.tunnel_code = 5}}, true);
    // The sent packet clears the first word and adds tunnel_code 5 << 11 = 0x2800 to the last. The
    // two words between them stay as they were.
    EXPECT_EQ(area(tx, 2, 0, 4), (words{0, 0x10C, 8, 0x22800}));
}

}
