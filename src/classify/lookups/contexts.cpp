/*
 * Converts filters into ternary keys for two TCAMs, and packs the two-word contexts that tell
 * where a packet goes. For an L2 context, an entry is taken from the bitmap, its key is built in
 * the chip's layout, and the valid bit is added before the entry is stored. The TCAM entry and its
 * remap entry are written by separate calls, which must use the same index. The VEB has a similar
 * pair of tables, but its callers choose the indexes themselves.
 */
#include "classify/lookups/contexts.h"
#include "classify/state.h"

using namespace classify;

namespace {

constexpr uint32_t spif_entries = 4, veb_remap_valid = 0x20;
constexpr uint8_t no_interface = 0xFF;

// clang-format off
constexpr tcam_registers l2_context_tcams[] = { // a row for each generation of chips
//   select, mask, data, mask_words, data_words, mask_layout, mask_writes
    {0x10000AC, 0x10000B0, 0x10000E0, 3, 4,  downwards, downwards},
    {0x10000AC, 0x1000130, 0x1000160, 5, 5,  upwards,   downwards},
    {0x10000AC, 0x1000180, 0x10001C0, 6, 6,  upwards,   downwards},
    {0x10000AC, 0x1000180, 0x10003A0, 6, 6,  upwards,   downwards},
};
// The table is indexed by the chip's generation, so a new generation needs its own row here.
static_assert(std::size(l2_context_tcams) == generations);
constexpr tcam_registers veb_tcam =
    {0x1000790, 0x1000794, 0x10007A0, 3, 4, downwards, upwards};
// clang-format on

// The fields of a context, which has two 32-bit words.
constexpr formats::field context_target{0, 17}, bypass_lookup{17, 1}, context_function{18, 3}, descriptor_action{42, 1},
    context_source{43, 16}, bypass_source_lookup{59, 1};

ternary key_of(const cfa_l2_filter_t& filter, const l2_layout& layout) {
    using is = cfa_l2_filter_t;
    ternary key;
    // The presence bit decides whether a field is compared, not its value. A VLAN tag of 0 whose
    // bit is set must match, while a field without its bit accepts any value.
    const auto match = [&](uint32_t presence, formats::field where, uint64_t value) {
        if (filter.present & presence) key.match(where, value);
    };
    match(is::has_svif, layout.svif, filter.svif);
    match(is::has_ivid, layout.ivid, filter.ivid);
    match(is::has_ovid, layout.ovid, filter.ovid);
    match(is::has_mac, layout.mac, formats::big_endian(filter.mac));
    match(is::has_num_tag, layout.num_tag, filter.num_tag);
    match(is::has_t_ivid, layout.t_ivid, filter.t_ivid);
    match(is::has_t_ovid, layout.t_ovid, filter.t_ovid);
    match(is::has_t_mac, layout.t_mac, formats::big_endian(filter.t_mac));
    match(is::has_t_num_tag, layout.t_num_tag, filter.t_num_tag);
    match(is::has_tunnel_type, layout.tunnel_type, filter.tunnel_type);
    match(is::has_key_type, layout.key_type, filter.key_type);
    match(is::has_parif, layout.parif, filter.parif);
    return key;
}

void store(lm_device& device, engine side, const tcam_registers& tcam, uint32_t index, const cfa_l2_filter_t& filter,
           ternary key) {
    // The filter's own mask replaces the computed one completely, including the valid bit that the
    // caller added. It must therefore name every bit that shall be compared.
    if (filter.present & cfa_l2_filter_t::has_own_mask) key.mask = filter.own_mask;
    write_entry(device, side, tcam, index, key);
    flush(device);
}

// The flag look_up doesn't fit into the fields, so it is stored inverted as a bypass bit. For
// example, target 0x80000405 gives a first word of 0x405, but target 5 gives 0x20005, because bit
// 17 is set. Source 3 without the flag gives a second word of 0x08001800.
std::array<uint32_t, 2> context_of(uint32_t source, uint32_t target) {
    std::array<uint32_t, 2> words{};
    formats::set(words, context_target, target);
    formats::set(words, bypass_lookup, !(target & look_up));
    formats::set(words, context_source, source);
    formats::set(words, bypass_source_lookup, !(source & look_up));
    return words;
}

}

int lm_cfa_add_prof_l2_ctxt_tcam_record(lm_device& device, engine side, const cfa_l2_filter_t& filter, uint32_t index,
                                        uint32_t* taken) {
    const auto entry = take_index(device, {tables_of(device, side).l2_contexts, l2_context_entries}, index);
    if (!entry) return 1;

    // Chips without the p3 flag use the row of zv2. The same number selects the key's layout and
    // the registers, which have to fit together.
    const auto chip =
        static_cast<size_t>(device.driver_flag & chip::p3 ? generation_of(device) : engine_generation::zv2);
    ternary key = key_of(filter, l2_context_layouts[chip]);
    key.match(l2_context_layouts[chip].valid, 1);
    store(device, side, l2_context_tcams[chip], *entry, filter, key);
    if (taken) *taken = *entry;
    return 0;
}

// The entry isn't cleared. Instead, it gets the number of a source interface that doesn't exist, so no packet matches
// it.
int lm_cfa_del_prof_l2_ctxt_tcam_record(lm_device& device, engine side, uint32_t index) {
    if (index >= l2_context_entries) return 1;

    lm_cfa_free_idx(tables_of(device, side).l2_contexts, index);
    return lm_cfa_add_prof_l2_ctxt_tcam_record(device, side,
                                               {.present = cfa_l2_filter_t::has_svif, .svif = no_interface}, index);
}

int lm_cfa_cfg_prof_ctxt_remap(lm_device& device, engine side, uint32_t index, uint32_t source, uint32_t target) {
    if (index >= l2_context_entries) return 1;

    auto words = context_of(source, target);
    // Only contexts found by the TCAM carry the number of the PCI function. lm_cfa_cfg_spif_ctxt
    // leaves this field 0.
    formats::set(words, context_function, pci_function(device));
    write(device, side, prof_ctxt_remap_mem + 8 * index, words);
    return 0;
}

int lm_cfa_cfg_spif_ctxt(lm_device& device, engine side, uint32_t index, uint32_t source, uint32_t target,
                         bool bd_action) {
    if (index >= spif_entries) return 1;

    // Cutting both values to 16 bits removes the flag look_up, so both bypass bits are set. A
    // packet without a context thus goes straight to the target.
    auto words = context_of(source & 0xFFFF, target & 0xFFFF);
    formats::set(words, descriptor_action, side == tx && bd_action);
    write(device, side, prof_spif_ctxt_mem + 8 * index, words);
    return 0;
}

int lm_cfa_add_veb_tcam_record(lm_device& device, uint32_t index, const cfa_l2_filter_t& filter) {
    if (index >= l2_context_entries) return 1;

    ternary key = key_of(filter, veb_layout);
    // A filter without fields gives a key of zeros, and the valid bit stays 0 too. In the L2
    // context TCAM, the valid bit is set even for such a filter.
    if (key.mask != tcam_words{}) key.match(veb_layout.valid, 1);
    store(device, tx, veb_tcam, index, filter, key);
    return 0;
}

int lm_cfa_cfg_te_veb_rmp(lm_device& device, uint32_t index, uint16_t ports) {
    if (index >= l2_context_entries) return 1;

    // For example, ports 0 and 1 are the bit map 3, which is written as 0x23.
    write(device, tx, act_veb_rmp + 4 * index, ports | veb_remap_valid);
    return 0;
}
