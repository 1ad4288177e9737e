#include "adapter/parts/tcams.h"
#include "adapter/chip.h"

namespace adapter {

namespace {

// On the Tavik and the Quillet, the same TCAMs also have registers at these addresses. Those of the transmit engine
// appear at two addresses.
constexpr uint32_t tavik_receive = 0xBA120000, tavik_transmit[] = {0xB9120000, 0xBB120000};
constexpr uint32_t tavik_slice_bytes = 32; // the distance between the registers of two slices of the lookup TCAM

using enum Table::Kind;
using Windows = std::span<const Table::Layout>;

// Each generation of chips has its own registers for the same TCAMs. The addresses here count from the engine's first
// register.
// clang-format off
constexpr Table::Layout l2_context_windows[] = {
//   select   data     words entries kind     mask     mask words, reversed, group
    {0xAC,    0x1C0,   6, 1024, tcam_by_rows, 0x180},
    {0xAC,    0x3A0,   6, 1024, tcam_by_rows, 0x180},
    {0xAC,    0x160,   5, 1024, tcam_by_rows, 0x130},
    {0xAC,    0xE0,    4, 1024, tcam_by_rows, 0xB0,    3, true}};
constexpr Table::Layout ipv6_prefix_windows[] = {
    {0x110,   0x120,   3, 256,  tcam_by_rows, 0x114,   3, true}};
constexpr Table::Layout profile_windows[] = {
    {0x16090, 0x160B0, 4, 1024, tcam_by_rows, 0x160A0, 3}};
constexpr Table::Layout lookup_windows[] = {
    {0x16204, 0x16280, 3, 8192, tcam_by_rows, 0x16240, 3, false, 4},
    {0x16204, 0x16290, 3, 8192, tcam_by_rows, 0x16250, 3, false, 4},
    {0x16204, 0x162A0, 3, 8192, tcam_by_rows, 0x16260, 3, false, 4},
    {0x16204, 0x162B0, 3, 8192, tcam_by_rows, 0x16270, 3, false, 4},
    {0x40C,   0x420,   3, 8192, tcam_by_rows, 0x410,   3, true,  2}};
constexpr Table::Layout source_property_windows[] = {
    {0x484,   0x4A0,   3, 512,  tcam_by_rows, 0x488,   3, true},
    {0x484,   0x4E0,   3, 512,  tcam_by_rows, 0x4C4,   3, true}};
constexpr Table::Layout eem_low_window  {0x6404, 0x6460, 8, 256,  tcam,         0x6420};
constexpr Table::Layout eem_high_window {0x6404, 0x6480, 8, 256,  tcam,         0x6440};
constexpr Table::Layout veb_window      {0x790,  0x7A0,  4, 1024, tcam_by_rows, 0x794, 3, true};

constexpr Table::Layout tavik_l2_context  {0x1104, 0x1140, 8, 1024, tcam_with_mask, 0x1120};
constexpr Table::Layout tavik_ipv6_prefix {0x1220, 0x1230, 4, 256,  tcam_by_rows,   0x1224, 3};
constexpr Table::Layout tavik_profile     {0x1304, 0x1320, 4, 1024, tcam_with_mask, 0x1310};
constexpr Table::Layout tavik_veb         {0x7004, 0x7020, 4, 1024, tcam_by_rows,   0x7010, 3};
constexpr Table::Layout tavik_lookup      {0x5004, 0x50A0, 6, 8192, tcam_with_mask, 0x5020, 5, false, 4}; // the first slice
// clang-format on

Table::Layout at(uint32_t base, Table::Layout window) {
    window.select += base;
    window.data += base;
    window.mask += base;
    return window;
}

std::array<Table, 2> in_both_engines(Chip& chip, const Table::Layout& window) {
    return {Table(chip.registers, at(receive_engine, window)), Table(chip.registers, at(transmit_engine, window))};
}

void add_windows(std::array<Table, 2>& tables, Windows more) {
    for (const Table::Layout& window : more) {
        tables[0].also_through(at(receive_engine, window));
        tables[1].also_through(at(transmit_engine, window));
    }
}

void add_tavik_window(std::array<Table, 2>& tables, const Table::Layout& window) {
    tables[0].also_through(at(tavik_receive, window));
    for (const uint32_t base : tavik_transmit) tables[1].also_through(at(base, window));
}

void add_tavik_windows(Tcams& tcams) {
    add_tavik_window(tcams.l2_context, tavik_l2_context);
    add_tavik_window(tcams.ipv6_prefix, tavik_ipv6_prefix);
    add_tavik_window(tcams.profile, tavik_profile);
    for (const uint32_t base : tavik_transmit) tcams.veb.also_through(at(base, tavik_veb));
    for (Table::Layout slice = tavik_lookup; slice.place < slice.group; ++slice.place) {
        add_tavik_window(tcams.lookup, slice);
        slice.data += tavik_slice_bytes;
        slice.mask += tavik_slice_bytes;
    }
}

}

Tcams::Tcams(Chip& chip)
    : l2_context(in_both_engines(chip, l2_context_windows[0])),
      ipv6_prefix(in_both_engines(chip, ipv6_prefix_windows[0])), profile(in_both_engines(chip, profile_windows[0])),
      lookup(in_both_engines(chip, lookup_windows[0])),
      source_property(in_both_engines(chip, source_property_windows[0])),
      eem_low(in_both_engines(chip, eem_low_window)), eem_high(in_both_engines(chip, eem_high_window)),
      veb(chip.registers, at(transmit_engine, veb_window)) {
    add_windows(l2_context, Windows(l2_context_windows).subspan(1));
    add_windows(lookup, Windows(lookup_windows).subspan(1));
    add_windows(source_property, Windows(source_property_windows).subspan(1));
    add_tavik_windows(*this);
}

}
