/*
 * Sets up the receive and transmit engines in a fixed order: bookkeeping in the driver, modes and
 * registers, hash seeds, default records, EEM, and then the enable bits. The helpers share two
 * kinds of state: tables_of holds the bitmaps of taken table entries, and state_of holds the
 * addresses of the records in use. A helper that takes any free entry also registers its release
 * for the unload. Records are added only after the SRAM is divided into regions, because the plan
 * decides where a record lies.
 */
#include "classify/init.h"
#include "classify/actions/actions.h"
#include "classify/actions/records.h"
#include "classify/lookups/eem.h"
#include "host/random.h"

using namespace classify;

namespace {

constexpr uint32_t base_cfg = 0x1000000, mem_init_done = 0x1000088, prof_cfg1 = 0x1000090, prof_pemr = 0x1000094,
                   prof_semr = 0x1000098, lkup_cfg = 0x1000400, lkup_pf_dflt_sprp_mem = 0x1000580, act_dcr = 0x1000680,
                   act_el4cr = 0x10006AC, act_dcft = 0x1000700, act_heim = 0x1001000,
                   prof_ipv6sn_tcam_remap = 0x1004000;

constexpr uint32_t cfa_enable = 2, transmits = 1;                                     // base_cfg
constexpr uint32_t older_memories = 0x07FFE79F, p4_memories = 0x37FFE61D;             // mem_init_done
constexpr uint32_t older_mac_selection = 0xD << 10, p4_mac_selection = 0x19 << 4;     // prof_cfg0, prof_cfg1
constexpr uint32_t descriptor_meta_ports = 0xF;                                       // prof_cfg1
constexpr uint32_t all_errors = 0xFFFFFFFF, all_secondary_errors = 0xF;               // prof_pemr, prof_semr
constexpr uint32_t exact_wins_ties = 1, em_buckets = 2 << 1, whole_svif = 0xFFFF0000; // lkup_cfg
constexpr uint32_t decapsulate = 0x10;                                                // act_dcr

// act_abcr
constexpr uint32_t bypass_actions = 1, multicast_on = 1 << 3, edit_tags = 1 << 4, delete_tags = 1 << 5,
                   hardware_header = 1 << 8, veb_on = 1 << 9, flow_ids = 1 << 11, own_tpid = 0x8888u << 16;
// The bits for bypassing actions and for the VEB are left out here, because they depend on
// settings. choose_action_modes adds them.
constexpr uint32_t tx_modes = own_tpid | multicast_on | hardware_header;
constexpr uint32_t rx_modes = own_tpid | multicast_on | edit_tags | delete_tags | flow_ids;

constexpr uint32_t partitions = 16, seed_words = 2 * 256, ipv6_numbers = 256, unset = 0xFFFFFFFF;
constexpr uint32_t partition_ipv4 = 0xC0C0C0C0; // 192.192.192.192

// Only eight functions are listed, so the other eight are 0. All 16 are written, which also
// overwrites what the upper registers held.
constexpr std::array<uint32_t, 16> decap_functions{0, 0x40, 0x20, 0x10, 8, 4, 2, 1};

// Pairs of numbers: an instruction for editing headers, and the class of this instruction. The tool doesn't know the
// other instructions of the chip's microcode, and writes 0 in their place.
constexpr std::array<uint32_t, 512> header_edits{0x4000, 5, 0x800080, 1, 0x800001, 1, 0x3840080, 4, 0x320483, 5};

void write_both(lm_device& device, uint32_t address, uint32_t value) {
    write(device, rx, address, value);
    write(device, tx, address, value);
}

// Turns the record's address into a pointer for this engine, and stores it in 16 consecutive
// words, from TABLE to TABLE + 60.
void set_for_all_partitions(lm_device& device, engine side, uint32_t table, uint32_t record) {
    const uint32_t pointer = lm_cfa_act_rec_base(device, side, record);
    for (uint32_t i = 0; i < partitions; ++i) write(device, side, table + 4 * i, pointer);
}

// Divides the action SRAM into regions. This is done once for each adapter, not for each PCI function.
void lay_out_sram(lm_device& device, engine side) {
    cfa_dev_state_t& tables = tables_of(device, side);
    // The plan's address doubles as the mark that this engine's tables are laid out. A later call
    // with the same plan must not go on, because clearing the bitmaps would release entries that
    // other PCI functions still use.
    if (tables.plan == &plan_for(device)) return;

    tables.plan = &plan_for(device);
    tables.sram = {};
    tables.l2_contexts = tables.profiles = {};
    // A pointer of 0 means "none". So the first encapsulation record of each size and the first counter are marked as
    // taken.
    for (auto& size_class : tables.sram.encaps) size_class[0] = 1;
    tables.sram.counters[0] = 1;
    // These records are reserved for the default records of the PCI functions, in the order of their VNICs.
    if (side == tx) tables.sram.actions[full_format][0] = ~0u;
}

bool memories_get_ready(lm_device& device) {
    const uint32_t all = is_p4(device) ? p4_memories : older_memories;
    if (chip::poll(device, mem_init_done, all, all, {2000, 100})) return true;

    chip::trace(device, trace_error, "Condition failed: if(idx >= 2000)\n");
    return false;
}

void choose_action_modes(lm_device& device) {
    // While action records are switched off for an engine, it has to bypass them. The target of a
    // context is then a VNIC or a bit map of ports.
    const auto bypass = [&device](engine side) { return state_of(device, side).fields.enable ? 0 : bypass_actions; };
    const uint32_t veb = state_of(device).veb_enable ? veb_on : 0;
    // The mask also names the bits that may have to be cleared. For example, with action records
    // on and the VEB off, the mask is 0x88880309 and the value 0x88880108, so bits 0 and 9 become
    // 0.
    change(device, tx, act_abcr, tx_modes | bypass_actions | veb_on, tx_modes | bypass(tx) | veb);
    change(device, rx, act_abcr, rx_modes | bypass_actions, rx_modes | bypass(rx));
}

void configure(lm_device& device) {
    const uint32_t port = 1u << device.port_num;
    write(device, rx, prof_pemr, all_errors);
    write(device, rx, prof_semr, all_secondary_errors);
    write(device, tx, prof_pemr, all_errors);
    write_both(device, prof_cfg0, older_mac_selection);
    // The bits of ports that are already set are kept, and the rest of the register is replaced.
    // For example, port 1 turns an old value of 1 into 3, and into 0x193 on a P4 chip.
    const uint32_t ports = (read(device, tx, prof_cfg1) & descriptor_meta_ports) | port;
    write(device, tx, prof_cfg1, ports | (is_p4(device) ? p4_mac_selection : 0));
    if (is_p4(device)) write(device, rx, prof_cfg1, ports | p4_mac_selection);

    for (uint32_t i = 0; i < decap_functions.size(); ++i) write_both(device, act_dcft + 4 * i, decap_functions[i]);
    for (const engine side : {rx, tx}) change(device, side, act_dcr, decapsulate, decapsulate);
    write(device, tx, act_el4cr, 100);
    // On older chips, this is the only write to the receive engine's prof_cfg1, and it sets just
    // the bit of this port. On P4 chips, the bit is already set.
    change(device, rx, prof_cfg1, port, port);
}

// Writes random seeds for the hashes. If there are seeds already, they are kept, because the records of other PCI
// functions are found by them.
void seed_hashes(lm_device& device) {
    if (read(device, rx, lkup_lkup3_init_cfg) != 0 || read(device, tx, lkup_lkup3_init_cfg) != 0) return;

    // Each engine gets its own random numbers, so a hash computed for one engine can't be used for
    // the other.
    for (const engine side : {rx, tx}) write(device, side, lkup_lkup3_init_cfg, host::chance.next());
    for (uint32_t word = 0; word < seed_words; ++word) {
        for (const engine side : {rx, tx}) write(device, side, lkup_em_seed_mem + 4 * word, host::chance.next());
    }
}

// The index is captured by value, so the caller's variable may change afterwards. The span only
// refers to the bitmap, which must therefore still exist at unload.
void free_at_unload(lm_device& device, std::span<uint32_t> bitmap, uint32_t index) {
    chip::on_release(device, [bitmap, index] { lm_cfa_free_idx(bitmap, index); });
}

// Writes a full action record, and returns its address. VALUES are composed in the layout of older chips, because
// lm_cfa_add_ar converts the record.
uint32_t add_action(lm_device& device, engine side, const action_values& values, uint32_t index) {
    uint32_t address = unset;
    const action_record record = compose(action_layout_of(full_format, false, side == tx), values);
    // The index of the new record is read from the engine's state right after the call, before
    // another record replaces it. A record at a fixed index isn't registered for release.
    if (lm_cfa_add_ar(device, side, full_format, record, index, address) == 0 && index == any_index)
        free_at_unload(device, tables_of(device, side).sram.actions[full_format], state_of(device, side).action_index);
    return address;
}

void add_default_actions(lm_device& device) {
    using enum act_field;
    action_values sending, receiving, dropping;
    uint32_t counter = 0;
    // A function with a VNIC uses the counter and the transmit record of the same number: VNIC 5
    // gets record 5, from those that lay_out_sram reserves. Without a VNIC, it takes any free
    // ones.
    const uint32_t own = device.vnic_id == chip::no_vnic ? any_index : device.vnic_id;
    if (lm_cfa_alloc_ctr_idx(device, tx, own, counter) == 0 && own == any_index)
        free_at_unload(device, tables_of(device, tx).sram.counters, counter);
    sending[ctr_ptr] = static_cast<uint16_t>(counter);
    sending[vnic] = default_target(device, tx);
    state_of(device, tx).action_address = add_action(device, tx, sending, own);

    // These fields come from the configured action. The VNIC isn't among them, because the default
    // target is used instead.
    for (const act_field name : {vlan, meter, mirror, drop, hit})
        receiving[name] = state_of(device, rx).fields.formats[fmt_full][name];
    receiving[vnic] = default_target(device, rx);
    state_of(device, rx).action_address = add_action(device, rx, receiving, any_index);

    dropping[drop] = 1; // for packets that no lookup or no profile matches
    for (const engine side : {rx, tx}) {
        // An engine that bypasses action records needs no record for dropping packets.
        if (!state_of(device, side).fields.enable) continue;

        const uint32_t record = add_action(device, side, dropping, any_index);
        set_for_all_partitions(device, side, lkup_pf_dflt_arp_mem, record);
        if (is_p4(device)) set_for_all_partitions(device, side, prof_pf_def_arp_mem, record);
    }
}

void add_partition_source(lm_device& device) {
    // This is a reference into the engine's state. The state holds this address only until
    // add_default_headers stores another one, but by then the partitions' table has its pointers.
    uint32_t& address = state_of(device, tx).source_address;
    const cfa_source_t source{cfa_source_t::ipv4, default_source.mac, {partition_ipv4}};
    if (lm_cfa_add_smac_ip_record(device, tx, source, 1, address) == 0)
        set_for_all_partitions(device, tx, lkup_pf_dflt_sprp_mem, address);
}

void load_header_edits(lm_device& device) {
    // Chips with neither flag get only the first 448 words, which are 224 pairs. The loop sets
    // their last 64 words to 0.
    const uint32_t words = device.driver_flag & (chip::p45 | chip::nimbra_rev1) ? 512 : 448;
    for (uint32_t i = 0; i < header_edits.size(); ++i)
        write_both(device, act_heim + 4 * i, i < words ? header_edits[i] : 0);
}

void add_default_headers(lm_device& device, engine side) {
    engine_state& own = state_of(device, side);
    cfa_dev_state_t& tables = tables_of(device, side);
    // The bitmap counts records, so the address is converted to an index before the release is
    // registered.
    if (lm_cfa_add_smac_ip_record(device, side, default_source, any_index, own.source_address) == 0)
        free_at_unload(device, tables.sram.sources[0], tables.plan->sources[0].index_of(own.source_address));

    // Without a region for this size of header, no record is added, and the pointer stays unset.
    const auto region = lm_cfa_get_encap_region(device, side, encap_class);
    if (region && lm_cfa_add_encap_record(device, side, default_encap, any_index, own.encap_pointer) == 0)
        free_at_unload(device, tables.sram.encaps[encap_class], own.encap_pointer - region->first_pointer);
}

}

int lm_cfa_init(lm_device& device) {
    for (const engine side : {rx, tx}) {
        lay_out_sram(device, side);
        engine_state& own = state_of(device, side);
        // This comes before the first step that can fail, so no address from an earlier run
        // remains after an error.
        own.action_address = own.source_address = own.encap_pointer = unset;
    }
    if (!memories_get_ready(device)) return 1;

    choose_action_modes(device);
    configure(device);
    (is_p4(device) ? lm_cfa_init_sram_regions_p4 : write_region_registers)(device, plan_for(device));
    seed_hashes(device);
    add_default_actions(device);
    // Each number is mapped to itself.
    for (uint32_t i = 0; i < ipv6_numbers; ++i) write_both(device, prof_ipv6sn_tcam_remap + 4 * i, i);
    if (state_of(device, tx).fields.enable) add_partition_source(device);
    write(device, rx, lkup_cfg, exact_wins_ties | em_buckets | whole_svif);
    write(device, tx, lkup_cfg, exact_wins_ties | em_buckets);
    // set_up_eem returns 0 at once if EEM isn't wanted or the chip isn't a P4. If it fails, the
    // enable bits below aren't written.
    if (set_up_eem(device, rx) != 0 || set_up_eem(device, tx) != 0) return 1;

    load_header_edits(device);
    // The engines are enabled only after their default records and lookup tables are written.
    write(device, rx, base_cfg, cfa_enable);
    write(device, tx, base_cfg, cfa_enable | transmits);
    for (const engine side : {rx, tx}) add_default_headers(device, side);
    return 0;
}
