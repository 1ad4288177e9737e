// Activates an action record: composes the record from the fields that the engineer has prepared, and writes it to the
// chip.
#include "classify/actions/actions.h"
#include "classify/actions/records.h"
#include "classify/lookups/contexts.h"

using namespace classify;
using enum act_field;

namespace {

constexpr uint32_t act_micr0 = 0x1000620, act_micr1 = 0x1000624, mirror_valid = 0x10000;
constexpr uint32_t most_members = 254;
// The first record of a multicast group has room for eight pointers, but the group's header takes the room of two.
constexpr uint32_t header_place = 6, header_places = 2;

template <class... Names> constexpr uint32_t set_of(Names... names) {
    return ((1u << static_cast<unsigned>(names)) | ... | 0u);
}

enum class mirrors : uint8_t { never, before, after_extended }; // when the mirror registers are written

// What happens when a record of this format is activated, apart from writing each field to its place.
struct format_rule {
    bool exists = false;
    uint32_t extended = 0; // fields that are written to the extended record instead, if there is one
    uint32_t ignored = 0;
    mirrors mirror_registers = mirrors::before;
    // The mirror field stays in the action record if TCP flags are given, because the extended record has no room for
    // both.
    bool flags_keep_mirror = false;
};

constexpr uint32_t pointers = set_of(encap_ptr, ip_ptr, tcp_ptr);
constexpr format_rule none, plain{true};

// clang-format off
constexpr format_rule older_rules[9] = { // by act_format
    plain, {true, 0, 0, mirrors::never}, plain, plain, plain, plain, plain, none, none,
};
constexpr format_rule p4_rules[2][9] = {
    { // receive
        /* 0 */    {true, set_of(mirror),                      0,             mirrors::before, true},
        /* 1 */    none,
        /* 2 */    {true, set_of(mirror),                      set_of(meter), mirrors::before, true},
        /* 3 */    {true, set_of(mirror, vlan),                0,             mirrors::before, true},
        /* 4 */    {true, pointers | set_of(vlan),             set_of(hit),   mirrors::after_extended},
        /* full */ plain,
        /* mg */   plain,
        /* 5 */    {true, pointers,                            set_of(hit),   mirrors::after_extended},
        /* 6 */    {true, pointers | set_of(mirror),           set_of(hit)},
    },
    { // transmit
        /* 0 */    {true, set_of(mirror),                      0,             mirrors::before, true},
        /* 1 */    {true, set_of(mirror),                      0,             mirrors::before, true},
        /* 2 */    none,
        /* 3 */    {true, set_of(mirror, vlan),                0,             mirrors::before, true},
        /* 4 */    {true, pointers | set_of(vlan),             set_of(hit),   mirrors::after_extended},
        /* full */ plain,
        /* mg */   plain,
        /* 5 */    {true, pointers | set_of(tcp_flag, ttl),    0,             mirrors::after_extended},
        /* 6 */    {true, pointers | set_of(tcp_flag, mirror), 0},
    },
};
// clang-format on

// The data that is needed to activate an action record.
struct job {
    lm_device& device;
    engine side;
    uint8_t format;
    const format_rule& rule;
    engine_state& own = state_of(device, side);
    const action_values& fields = own.fields.formats[format];
    bool p4 = is_p4(device);

    bool has_extended_record() const { return p4 && format != fmt_full && fields[xar_en]; }
    bool is_for_eem() const { return p4 && format == fmt_full && fields[eem_en]; }
    const action_layout& layout() const {
        if (is_for_eem() && fields[ext_ar_en]) return eem_action_layout(side == tx);
        return action_layout_of(region_format(format), p4, side == tx);
    }
};

action_values own_fields(const job& work) {
    uint32_t left_out = work.rule.ignored;
    if (work.has_extended_record()) {
        const bool keeps_mirror = work.rule.flags_keep_mirror && work.fields[tcp_flag];
        left_out |= work.rule.extended & ~(keeps_mirror ? set_of(mirror) : 0);
    }
    action_values values = work.fields;
    for (unsigned i = 0; i < 32; ++i) {
        if (left_out >> i & 1) values.values[i] = 0;
    }
    return values;
}

action_record record_of(const job& work) {
    const action_values& fields = work.fields;
    const bool rewrites = work.p4 && (fields[ip_ptr] || fields[tcp_ptr]);
    action_values values = own_fields(work);

    if (values[vnic] == 0) values[vnic] = default_target(work.device, work.side);
    // On the receive side, the field encap_ptr only says that the default encapsulation is wanted. The older format 1
    // is an exception: there, the field is the pointer itself.
    const bool asks_for_default = work.side == rx && work.format != fmt_1 && values[encap_ptr];
    if (rewrites || asks_for_default) values[encap_ptr] = static_cast<uint16_t>(work.own.encap_pointer);
    if (!work.p4 && work.format == fmt_4) values[ip_ptr] &= 0x1FF;

    values[nat_select] = rewrites && work.has_extended_record() == (work.side == rx);
    values[ctr_en] = fields[ctr_ptr] != 0;
    values[aging_en] = fields[aging] != 0;
    values[local_encap] = rewrites || !fields[ext_encap_en];
    return compose(work.layout(), values);
}

// Writes the registers that tell the engine where the action records for mirrored packets are: these are the one or two
// records before the record in SLOT.
void point_mirrors(const job& work, const action_slot& slot) {
    const auto point = [&](uint32_t address, uint32_t back) {
        const uint32_t record = slot.region.address((slot.index - back) % most_records);
        write(work.device, work.side, address, lm_cfa_act_rec_base(work.device, work.side, record) | mirror_valid);
    };
    const uint16_t which = work.fields[mirror];
    if (which == 1 || which == 3) point(act_micr0, which == 3 ? 2 : 1);
    if (which == 2 || which == 3) point(act_micr1, 1);
}

// Remembers the record for the code that sends packets. That code later makes the record point to a packet's outer
// headers.
void remember(const job& work, uint32_t index) {
    const action_values& fields = work.fields;
    activation& active = work.own.active;
    if (work.side == rx) {
        active.format = work.format;
        return;
    }

    const bool clears_vlan = work.format == fmt_3 || work.format == fmt_4 || work.format == fmt_full;
    if (fields[vlan] > 1 || (fields[vlan] == 0 && clears_vlan)) active.vlan_action = static_cast<uint8_t>(fields[vlan]);
    if (fields[ttl] && work.layout().has(ttl)) active.ttl = true;
    if (work.p4 && work.format == fmt_1 && !fields[xar_en]) return; // a record of one byte has no room for a pointer

    active.format = work.format;
    active.index = static_cast<uint16_t>(index);
    active.encap_idx = fields[encap_idx];
    active.sp_idx = fields[sp_idx];
    active.bd_action = fields[bd_act_en] != 0;
    active.spif = fields[spif_en] != 0;
}

void make_interface_default(const job& work) {
    if (!work.fields[spif_en]) return;

    lm_cfa_cfg_spif_ctxt(work.device, work.side, work.device.pf_num,
                         lm_cfa_act_rec_base(work.device, work.side, work.own.source_address),
                         lm_cfa_act_rec_base(work.device, work.side, work.own.action_address),
                         work.fields[bd_act_en] != 0);
}

void stage_for_eem(const job& work, uint32_t index) {
    eem_staging& staged = work.own.eem;
    staged.action = record_of(work);
    if (work.fields[ext_encap_en]) staged.flags |= eem_encap_in_host;
    if (!work.fields[ext_ar_en]) {
        staged.flags |= eem_action_in_sram;
        staged.index = index;
    } else if (work.fields[vlan] != 1) {
        work.own.active.vlan_action = static_cast<uint8_t>(work.fields[vlan]);
    }
}

int program_record(const job& work, uint32_t index) {
    const auto slot = take_action_slot(work.device, work.side, region_format(work.format), index);
    if (!slot) return 1;

    remember(work, slot->index);
    if (work.rule.mirror_registers == mirrors::before) point_mirrors(work, *slot);
    if (work.is_for_eem()) {
        stage_for_eem(work, slot->index);
        return 0;
    }

    work.own.action_address = write_action(work.device, work.side, *slot, record_of(work));
    if (work.has_extended_record()) {
        if (work.rule.mirror_registers == mirrors::after_extended) point_mirrors(work, *slot);
        lm_cfa_add_xar(work.device, work.side, work.fields);
    }
    make_interface_default(work);
    return 0;
}

// Writes a multicast group. Its members are the action record that was written last and the records after it.
int program_group(const job& work, uint32_t index) {
    const uint32_t members = work.fields[mc_cnt];
    if (members > most_members) return 1;

    std::vector<action_record> group((header_places + members + 7) / 8);
    const uint32_t first = lm_cfa_act_rec_base(work.device, work.side, work.own.action_address);
    for (uint32_t i = 0; i < members; ++i) {
        const uint32_t place = i < header_place ? i : i + header_places;
        formats::set(group[place / 8], {static_cast<uint16_t>(place % 8 * 16), 16}, first + i);
    }
    formats::set(group[0], multicast::source_knockout, work.side == rx);
    formats::set(group[0], multicast::members, members);
    formats::set(group[0], multicast::valid, 1);
    if (lm_cfa_add_multicast_record(work.device, work.side, group, index, work.own.action_address) != 0) return 1;

    activation& active = work.own.active;
    active.format = fmt_mg;
    active.index = static_cast<uint16_t>(plan_for(work.device).multicast.index_of(work.own.action_address));
    active.bd_action = work.fields[bd_act_en] != 0;
    make_interface_default(work);
    return 0;
}

}

int lm_cfa_action_records(lm_device& device, engine side, uint8_t format, uint32_t index) {
    engine_state& own = state_of(device, side);
    if (!own.fields.enable) return 1;

    own.eem = {.action = own.eem.action}; // the action stays until the next full record replaces it
    if (is_p4(device)) own.active.ttl = false;
    if (format > fmt_6) return 0;

    const job work{device, side, format, is_p4(device) ? p4_rules[side][format] : older_rules[format]};
    if (!work.rule.exists) return 0;

    const int status = format == fmt_mg ? program_group(work, index) : program_record(work, index);
    flush(device);
    return status;
}
