/*
 * Checks the action records that the classification engines store in the chip's memory, and the
 * extended, multicast, encapsulation, source and NAT records that go with them. Tests describe a
 * record as pairs of field and value; activate() hands them to the code under test, and the
 * expected words are then read back from the simulated memory. The place of a record follows from
 * the start of its region, its number and its size. The sending tests build on an active record,
 * so they call activate() before lm_cfa_tx_encap() where the record matters.
 */
#include "classify/actions/actions.h"
#include "classify/actions/transmit.h"
#include "classify/engine_bench.h"

namespace {

using namespace classify;
using enum act_field;
using rules = std::vector<std::pair<act_field, uint16_t>>;

action_values values_of(const rules& given) {
    action_values values;
    // If a name occurs twice, its last value wins, so rules appended by with() override earlier
    // ones.
    for (const auto& [name, value] : given) values[name] = value;
    return values;
}

// Sets the fields for one format, then lets the code under test build and store the record. The
// engine side stays enabled afterwards, so a later call on the same bench needs no other setup.
int activate(EngineBench& bench, engine side, uint8_t format, uint32_t index, const rules& given) {
    cfa_act_rec_fields_t& fields = state_of(bench.function, side).fields;
    fields.enable = true;
    fields.formats[format] = values_of(given);
    return lm_cfa_action_records(bench.function, side, format, index);
}

rules with(rules first, const rules& more) {
    first.insert(first.end(), more.begin(), more.end());
    return first;
}

const rules flags{{vlan, 7}, {meter, 1},    {mirror, 2}, {drop, 1},         {hit, 1},
                  {ttl, 1},  {vnic, 0x155}, {decap, 5},  {meter_ptr, 0x2A3}};
const rules pointers{{encap_ptr, 0x123}, {ip_ptr, 0x301}, {tcp_ptr, 0x801}};
const rules counters{{ctr_ptr, 0x100},  {flow_st_ptr, 3},  {agg_ctr_ptr, 1},
                     {rate_ctr_ptr, 1}, {tcp_flag, 0x201}, {aging, 0x10}};

// In these cases, the PCI function has the VNIC 9 and the port 2, and its default encapsulation is 0x61.
TEST(Activation, PutsEachFieldWhereItsFormatHasIt) {
    const rules pointing = with(flags, pointers), counting = with(flags, counters), all = with(pointing, counters);
    // clang-format off
    const struct {
        uint32_t chip;
        engine side;
        uint8_t format, region;
        rules given;
        // In the first case, the low ten bits of 0xED55 are the VNIC 0x155; the second case cuts
        // 0xFFFF to these ten bits, 0x3FF. On p4, a receive record without a VNIC gets 9, and a
        // transmit record gets the bit of port 2, 1 << 2 = 4. In fmt_3 this lies at bit 16, which
        // gives 0x40000.
        words record;
    } cases[] = {
        {p3_chip, rx, fmt_0,    0, flags,                                     {0xED55}},
        {p3_chip, rx, fmt_0,    0, {{vnic, 0xFFFF}},                          {0x3FF}},
        {p3_chip, rx, fmt_1,    1, pointing,                                  {0xC91D}},
        {p3_chip, tx, fmt_2,    2, flags,                                     {0xE5555EA3}},
        {p3_chip, rx, fmt_3,    3, pointing,                                  {0xED555861}},
        {p3_chip, tx, fmt_4,    4, pointing,                                  {0x00280923, 0xED555D47}},
        {p3_chip, tx, fmt_full, 7, all,                                       {0x02008000, 0x82000018, 0x801C0491, 0x76AAAEA3}},
        {p4_chip, rx, fmt_0,    0, {},                                        {9}},
        {p4_chip, rx, fmt_0,    0, with(flags, {{xar_en, 1}}),                {0xC155}},
        {p4_chip, tx, fmt_0,    0, with(flags, {{xar_en, 1}, {tcp_flag, 1}}), {0xE155}},
        {p4_chip, tx, fmt_1,    1, flags,                                     {0x55}},
        {p4_chip, rx, fmt_2,    2, flags,                                     {0xE1555AA3}},
        {p4_chip, tx, fmt_3,    3, {{encap_ptr, 0x123}},                      {0x00040123}},
        {p4_chip, tx, fmt_3,    3, pointing,                                  {0xE1555861}},
        {p4_chip, rx, fmt_4,    4, pointing,                                  {0x00701061, 0x71555A8E}},
        {p4_chip, rx, fmt_4,    4, with(pointing, {{xar_en, 1}}),             {0x861, 0x61555A8C}},
        {p4_chip, tx, fmt_4,    4, pointing,                                  {0x00701861, 0x71555A8E}},
        {p4_chip, tx, fmt_4,    4, {{encap_ptr, 0x123}, {xar_en, 1}},         {0, 0x40000}},
        {p4_chip, rx, fmt_5,    5, all,                                       {0x00701061, 0x71555806}},
        {p4_chip, tx, fmt_5,    5, with(counting, {{xar_en, 1}}),             {0, 0xC1555000}},
        {p4_chip, tx, fmt_6,    6, counting,                                  {0, 0xE1555804}},
        {p4_chip, rx, fmt_full, 7, all,                                       {0x18060103, 0x10038086, 0x18000000, 0x762AABF5}},
        {p4_chip, tx, fmt_full, 7, all,                                       {0x18064113, 0x00000006, 0x18400E02, 0x762AABF5}},
    };
    // clang-format on
    for (const auto& [chip, side, format, region, given, record] : cases) {
        EngineBench bench(chip);
        const uint32_t engine = side == tx ? transmit : 0, base = 0x20000 >> (chip == p3_chip ? 1 : 0);
        // The register counts the base in units of 2 bytes on p3 and 8 bytes on p4, with the
        // region's number from bit 19. Region 7 on p4 gives 0x4000 | 0x10000 | 0x380000 =
        // 0x394000.
        bench.loaded().put(engine + 0x1000608,
                           {(chip == p3_chip ? base / 2 : base / 8) | 0x10000 | uint32_t{region} << 19});
        EXPECT_EQ(activate(bench, side, format, 0, given), 0);
        EXPECT_EQ(
            bench.at(engine + (chip == p3_chip ? older_sram : p4_sram) + base, static_cast<uint32_t>(record.size())),
            record)
            << "chip " << chip << " side " << +side << " format " << +format;
    }
}

TEST(Activation, LeavesTheNeighboursAndTheNextRegionAlone) {
    EngineBench bench(p4_chip);
    // Records of fmt_0 take two bytes, so number 5 lies at byte 10, the upper half of the first
    // word. The lower half and the second word must keep their values.
    bench.loaded().put(p4_sram + 8, {0x11112222, 0x33334444});
    EXPECT_EQ(activate(bench, rx, fmt_0, 5, {}), 0);
    EXPECT_EQ(bench.at(p4_sram + 8, 2), (words{0x00092222, 0x33334444}));

    // 256 records of two bytes fill 512 bytes, so number 256 would already lie in the next region.
    EXPECT_EQ(activate(bench, rx, fmt_0, 256, {{mirror, 1}}), 1);
    EXPECT_EQ(activate(bench, rx, fmt_2, 0, {{mirror, 1}}), 1); // the format has no region
    EXPECT_EQ(activate(bench, rx, fmt_1, 0, {{mirror, 1}}), 0); // there is no such format
    // None of these calls has written a record or a mirror pointer, and the last address is still
    // the 10 of record 5.
    EXPECT_EQ((words{bench.at(p4_sram + 512), bench.at(0x1000620), state_of(bench.function, rx).action_address}),
              (words{0, 0, 10}));
    EXPECT_EQ(lm_cfa_action_records(bench.function, tx, fmt_0, 0), 1); // action records aren't enabled
}

TEST(Activation, PointsMirrorsAndInterfaceAtTheRightRecords) {
    EngineBench bench(p4_chip);
    EXPECT_EQ(activate(bench.loaded(), tx, fmt_3, any_index, {{mirror, 3}, {spif_en, 1}, {bd_act_en, 1}}), 0);
    // These pointers count records across the regions: 256 of fmt_0, then those of fmt_3.
    // any_index has chosen record 0, as the 0x100 below shows. The mirrors use the two records
    // before it, which wraps around to 254 and 255.
    EXPECT_EQ(bench.at(0x2000620, 2), (words{0x10000 + 256 + 254, 0x10000 + 256 + 255}));
    EXPECT_EQ(bench.at(0x2000280, 2), (words{0x20100, 0x8000400}));

    EXPECT_EQ(activate(bench, rx, fmt_4, 3, {{mirror, 2}}), 0);
    // Without vlan and xar_en, this mirror on the receive side gets no pointer.
    EXPECT_EQ(bench.at(0x1000624), 0u);
    EXPECT_EQ(activate(bench, rx, fmt_4, 3, {{mirror, 2}, {vlan, 1}, {xar_en, 1}}), 0);
    // Records of fmt_4 count from 512. The second mirror uses the one just before record 3, so it
    // points at 512 + 2.
    EXPECT_EQ(bench.at(0x1000620, 2), (words{0, 0x10000 + 512 + 2}));
    EXPECT_EQ(bench.at(p4_sram + 7680), 0x6000u); // the extended record: the fourth of four bits each
}

TEST(ExtendedRecords, HaveTheirKindsLayout) {
    const rules all = with(with(flags, pointers), {{tcp_flag, 0x201}, {encap_idx, 1}});
    // clang-format off
    const uint64_t transmit_records[] = {
        /*  0 */ 0x6, 0x7, 0xF, 0x9F, 0xF, 0x7,
        /*  6 */ 0x5923, 0x5123, 0x601, 0xE01, 0xBE01, 0x9E01, 0x9C00, 0x9C00, 0x7C00, 0x3923, 0x7923,
        /* 17 */ 0x3EB00923, 0x3EA00123, 0x07C00E03, 0x80600701, 0x200701, 0x87E00701,
        /* 23 */ 0xE010801C04000000, 0xC000801C04000000, 0xF155};
    // clang-format on
    EngineBench bench(p4_chip);
    // Places the region of the given kind at the start of the memory and returns the 64 bits
    // stored there. They are cleared first, because a short record would leave bits of a longer
    // one before it.
    const auto written = [&bench](engine side, uint16_t kind, const rules& given) {
        const uint32_t engine = side == tx ? transmit : 0;
        bench.put(engine + 0x1016504, {0x40000 | uint32_t{kind} << 19});
        bench.put(engine + p4_sram, {0, 0});
        lm_cfa_add_xar(bench.function, side, values_of(with(given, {{xar_fmt, kind}})));
        return formats::get(bench.at(engine + p4_sram, 2), {0, 64});
    };
    for (uint16_t kind = 0; kind < std::size(transmit_records); ++kind)
        EXPECT_EQ(written(tx, kind, all), transmit_records[kind]) << kind;
    // The kinds run from 0 to 25, so nothing is written for 26.
    EXPECT_EQ(written(tx, 26, all), 0u);
    EXPECT_EQ(written(tx, 25, {{vnic, 1}}), 0u);
    EXPECT_EQ(written(tx, 19, {{tcp_ptr, 1}}), 0x800u);
    EXPECT_EQ(written(rx, 19, all), 0x07C00E02u);
    EXPECT_EQ(written(rx, 23, all), 0xE010000000200701u);
    // The last two transmit calls gave no vlan, so this 7 comes from an earlier call and has
    // outlasted them.
    EXPECT_EQ(state_of(bench.function, tx).active.vlan_action, 7);
}

TEST(ExtendedRecords, LieAtTheNumberOfTheirActionRecord) {
    EngineBench bench(p4_chip);
    uint32_t address = 0;
    activate(bench.loaded(), rx, fmt_0, 11, {});
    // The record's number isn't passed but taken from the active action record, 11. At eight bits
    // each, it is byte 11 of the region, the top byte of the word at 8.
    EXPECT_EQ(lm_cfa_add_ext_ar(bench.function, rx, 3, 8, 0x5A, &address), 0);
    EXPECT_EQ((words{address, bench.at(p4_sram + 13824 + 8)}), (words{13824 + 11, 0x5A000000}));
    EXPECT_EQ(lm_cfa_add_ext_ar(bench.function, rx, 4, 8, 0x5A), 1); // this kind has no region
}

TEST(Conversion, MovesAFullRecordToTheP4Layout) {
    EngineBench bench(p4_chip);
    uint32_t address = 0;
    // The input is the full p3 record that the first test expects.
    EXPECT_EQ(
        lm_cfa_add_ar(bench.loaded().function, rx, 7, {0x02008000, 0x82000018, 0x801C0491, 0x76AAAEA3}, 2, address), 0);
    EXPECT_EQ(bench.at(p4_sram + address, 4), (words{0x30020003, 0x12, 0x18400E02, 0x762AAA95}));
    lm_cfa_add_ar(bench.function, rx, 0, {0xFFFF}, 0, address);
    lm_cfa_add_ar(bench.function, rx, cfa_native_layout, {0xFFFF}, 1, address);
    // Record 0 was converted and lost bits 10 and 11, so 0xFFFF became 0xF3FF. Record 1 came in
    // the native layout and keeps its 0xFFFF in the upper half.
    EXPECT_EQ(bench.at(p4_sram), 0xFFFFF3FF);
}

TEST(Multicast, ChainsItsMembersOrIsRefusedWhole) {
    EngineBench bench(p4_chip);
    constexpr uint32_t last = p4_sram + 33600 + 127 * 16;
    activate(bench.loaded(), rx, fmt_3, 0, {});
    // Seven members need two records, and no record follows 127.
    EXPECT_EQ(activate(bench, rx, fmt_mg, 127, {{mc_cnt, 7}}), 1);
    EXPECT_EQ(activate(bench, rx, fmt_mg, 0, {{mc_cnt, 255}}), 1);
    // The parentheses make eight words of zero; braces would make one word with the value 8.
    EXPECT_EQ(bench.at(last, 8), words(8));

    EXPECT_EQ(activate(bench, rx, fmt_mg, 126, {{mc_cnt, 7}, {spif_en, 1}}), 0);
    // A record has room for six members of 16 bits, next to its last word. They start at 256, the
    // number of the active fmt_3 record, so 0x100 to 0x105 fill the first record and 0x106 goes
    // into the second.
    EXPECT_EQ(bench.at(last - 16, 8), (words{0x01010100, 0x01030102, 0x01050104, 0x83C00000, 0x106, 0, 0, 0}));
    // The region starts at 33600 / 16 = 2100, so record 126 has the number 2226, which is 0x8B2.
    // The bits 0x20000 and 0x8000 are added to it.
    EXPECT_EQ(bench.at(0x1000280), 0x288B2u);
    EXPECT_EQ(activate(bench, tx, fmt_mg, 127, {}), 0);
    EXPECT_EQ(bench.at(transmit + last, 4), (words{0, 0, 0, 0x80000000}));
}

// The first two network words and the tunnel words hold bytes in the order they are sent, the
// first one lowest: 0x00000045 begins with 0x45. The address 0x0A000001 is an ordinary number.
const cfa_tunnel_t tunnel{{.kind = 0x513C,
                           .dst_mac = {1, 2, 3, 4, 5, 6},
                           .network_header = {0x00000045, 0x11400000, 0x0A000001},
                           .src_port = 0x1234,
                           .dst_port = 0x12B5,
                           .tunnel_header = {8, 0x00070000},
                           .tunnel_code = 5},
                          {cfa_source_t::ipv4, {7, 8, 9, 10, 11, 12}, {0x0A000002}}};

TEST(Sending, PointsTheActiveRecordAtThePacketsHeaders) {
    const struct {
        uint32_t chip;
        uint8_t format;
        uint32_t address;
        words record;
    } cases[] = {
        {p3_chip, fmt_3, older_sram + 512 + 8, {0x45863}},
        {p3_chip, fmt_4, older_sram + 1536 + 16, {0x63, 0x45800}},
        {p3_chip, fmt_full, older_sram + 3584 + 32, {0, 0x80000000, 0x31, 0x22C00}},
        {p4_chip, fmt_3, p4_sram + 512 + 8, {0x45063}},
        {p4_chip, fmt_4, p4_sram + 1536 + 16, {0x63, 0x45000}},
        {p4_chip, fmt_full, p4_sram + 3584 + 32, {0x30000000, 6, 0, 0x8B80}},
    };
    for (const auto& [chip, format, address, record] : cases) {
        EngineBench bench(chip);
        // Record 2 lies two record sizes into its region, at 8, 16 or 32 bytes. encap_idx 3 yields
        // the pointer 0x60 + 3 = 0x63. Full records split it over two words: 0x31 << 1 | 1 on p3
        // and 6 << 4 | 3 on p4.
        activate(bench.loaded(), tx, format, 2, {{encap_idx, 3}, {sp_idx, 1}, {drop, 1}});
        lm_cfa_tx_encap(bench.function, tunnel, true);
        EXPECT_EQ(bench.at(transmit + address, static_cast<uint32_t>(record.size())), record) << chip << " " << +format;
    }
}

TEST(Sending, StoresHeadersAndAPendingSourceKeyOnce) {
    EngineBench bench(p4_chip);
    activate(bench.loaded(), tx, fmt_0, 0, {{encap_idx, 3}, {sp_idx, 2}, {spif_en, 1}, {bd_act_en, 1}});
    state_of(bench.function).keys[source_property].index = 4;
    state_of(bench.function, tx).keys[source_property].present = true;
    lm_cfa_tx_encap(bench.function, tunnel, false);

    // Two words form a 64-bit part whose upper half comes second: 0x0102 followed by 0x03040506 is
    // the destination MAC address.
    EXPECT_EQ(
        bench.at(transmit + p4_sram + 18240 + 3 * 128, 9),
        (words{0x03040506, 0x832A0102, 0x00004011, 0x45000000, 0x123412B5, 0x0A000001, 0x00000700, 0x08000000, 0}));
    EXPECT_EQ(bench.at(transmit + p4_sram + 26432 + 32, 4), (words{0x0B0C0A00, 0x0708090A, 0, 0x00020000}));
    EXPECT_EQ(bench.at(0x2000280, 2), (words{0x2FFFF, 0x8001400}));
    // At four bytes each, offset 0x10 is key 4, and it refers to source record 2. Clearing the
    // present flag keeps the key from being written again.
    EXPECT_EQ(bench.at(0x2007010), 0x10002u);
    EXPECT_FALSE(state_of(bench.function, tx).keys[source_property].present);
}

TEST(Sending, LeavesShortRecordsAloneWhileAnExternalFlowLacksItsKey) {
    EngineBench bench(p4_chip);
    activate(bench.loaded(), tx, fmt_0, 0, {});
    activate(bench, tx, fmt_full, 40, {{eem_en, 1}});
    lm_cfa_tx_encap(bench.function, tunnel, true);
    // The 4 is record 0 as it was activated, the bit of port 2. No pointer has been added to it.
    EXPECT_EQ(bench.at(transmit + p4_sram, 4), (words{4, 0, 0, 0}));
}

TEST(Sending, SaysWhichOlderFormatsHaveNoPointer) {
    EngineBench bench(p3_chip);
    lm_cfa_tx_encap(bench.loaded().function, {{.kind = 0xC12C}}, false);
    EXPECT_TRUE(bench.said("CFA encap failed; don't support fomat#0 and format#2\n"));
    EXPECT_EQ(bench.at(0x20006A8), 0x100u); // this kind of tunnel has a key
}

TEST(Records, OfTagsAndLabelsAndShortOnesAndNat) {
    EngineBench bench(p4_chip);
    lm_device& device = bench.loaded().function;
    // Each group of eight bytes is stored back to front. Read from its last byte, the record is
    // 91C0, 88A8 0001, 8100 0002, 00000140 and 00000341, then zeros.
    EXPECT_EQ(
        build_encap(device, {.kind = 0x40B, .tags = {{{0x88A8, 1}, {0x8100, 2}}}, .network_header = {0x140, 0x341}}),
        (std::vector<uint8_t>{0, 0x81, 1, 0, 0xA8, 0x88, 0xC0, 0x91, 0, 0, 0x40, 1,
                              0, 0,    2, 0, 0,    0,    0,    0,    0, 0, 0x41, 3}));

    uint32_t pointer = 0;
    EXPECT_EQ(store_encap(device, rx, 0, std::array<uint8_t, 2>{0x34, 0x12}, 6, pointer), 0);
    // These records take two bytes, so number 6 lies at byte 12, in the second word.
    EXPECT_EQ(bench.at(p4_sram + 15872 + 8, 2), (words{0, 0x1234}));
    EXPECT_EQ(lm_cfa_add_encap_record(device, rx, {}, 32, pointer), 1);
    EXPECT_EQ(lm_cfa_add_smac_ip_record(device, rx, {cfa_source_t::ipv6}, 128, pointer), 1);

    // The port, the IPv4 address and the IPv6 address go to separate regions with records of 2, 4
    // and 16 bytes. Number 9 therefore lies at 18, 36 and 144; byte 18 is the upper half of the
    // word at 16.
    EXPECT_EQ(lm_cfa_add_nat_dst_record(device, rx, 9, {80, 0x0A000001, key_value{0x1111222233334444} << 64 | 5}), 0);
    EXPECT_EQ(bench.at(p4_sram + 44512 + 16), 80u << 16);
    EXPECT_EQ(bench.at(p4_sram + 43904 + 36), 0x0A000001u);
    EXPECT_EQ(bench.at(p4_sram + 44224 + 144, 4), (words{0x33334444, 0x11112222, 5, 0}));
    EXPECT_EQ(lm_cfa_add_nat_src_record(device, tx, 16, {80}), 1);
}

}
