#include "classify/actions/transmit.h"
#include "classify/actions/actions.h"
#include "classify/lookups/contexts.h"
#include "classify/lookups/lookups.h"

using namespace classify;
using enum act_field;

namespace {

struct outer_headers {
    uint16_t pointer, tunnel_code;
    bool ttl;
};

// Sets the TTL bits that concern the outer header. A full record has four TTL bits, and these are the upper two.
void set_outer_ttl(action_record& record, const action_layout& layout) {
    const formats::field all = layout[ttl];
    formats::set(record, all.width == 4 ? formats::field{static_cast<uint16_t>(all.low + 2), 2} : all, 3);
}

// Replaces the action record by one that points to the outer headers. The fields that the engineer gave to the record
// are lost.
void rewrite_action(lm_device& device, const outer_headers& outer) {
    engine_state& own = state_of(device, tx);
    const uint8_t format = region_format(own.active.format);
    const action_layout& layout = action_layout_of(format, is_p4(device), true);
    action_values values;
    values[vnic] = default_target(device, tx);
    values[encap_ptr] = outer.pointer;
    values[decap] = outer.tunnel_code;

    action_record record = compose(layout, values);
    if (outer.ttl) set_outer_ttl(record, layout);
    lm_cfa_add_ar(device, tx, format | cfa_native_layout, record, own.active.index, own.action_address);
}

void point_older_action(lm_device& device, const outer_headers& outer) {
    const uint8_t format = state_of(device, tx).active.format;
    if (format == fmt_0 || format == fmt_2) {
        chip::trace(device, trace_error, "### lm_send_packet: CFA encap failed; don't support fomat#0 and format#2\n");
    } else if (format <= fmt_full) {
        rewrite_action(device, outer);
    }
}

void point_p4_action(lm_device& device, const outer_headers& outer) {
    engine_state& own = state_of(device, tx);
    const uint8_t format = own.active.format;
    if (format == fmt_mg) return;

    action_values& fields = own.fields.formats[format];
    if (format != fmt_full && fields[xar_en]) {
        fields[encap_ptr] = outer.pointer;
        fields[decap] = outer.tunnel_code;
        lm_cfa_add_xar(device, tx, fields);
    } else if (format >= fmt_3) {
        rewrite_action(device, outer);
    }
}

void point_eem_action_in_sram(lm_device& device, const outer_headers& outer) {
    // The flow's record is written only when the flow gets its key. Until then, action_address belongs to another
    // record, which may be shorter.
    const uint32_t last = state_of(device, tx).action_address;
    if (!plan_for(device).actions[full_format].holds(last)) return;

    const action_layout& layout = action_layout_of(full_format, true, true);
    const uint32_t address = action_sram(device) + last;
    action_record record;
    read(device, tx, address, record);
    formats::set(record, layout[encap_ptr], outer.pointer);
    formats::set(record, layout[decap], outer.tunnel_code);
    if (outer.ttl) set_outer_ttl(record, layout);
    write(device, tx, address, record);
}

void point_eem_action_in_host(const eem_staging& staged, const outer_headers& outer) {
    const action_layout& layout = eem_action_layout(true);
    const bool in_sram = !(staged.flags & eem_encap_in_host);
    auto record = formats::get<action_record>(staged.action_at);
    formats::set(record, layout[decap], outer.tunnel_code);
    formats::set(record, layout[encap_ptr], in_sram ? outer.pointer : 0);
    if (in_sram) formats::set(record, layout[local_encap], 1);
    formats::put(staged.action_at, 0, record);
}

// Makes the record of an EEM flow point to the outer headers. The record's other fields stay as they are. If the flow
// has no key yet, there is nothing in host memory to change.
void point_eem_action(lm_device& device, const cfa_encap_t& headers, const outer_headers& outer) {
    const engine_state& own = state_of(device, tx);
    if (!own.eem.encap_at.empty()) std::ranges::copy(build_encap(device, headers), own.eem.encap_at.begin());

    const uint32_t target = lookup_target(own.profile, own.eem_filter_index);
    lm_cfa_cfg_prof_ctxt_remap(device, tx, own.eem_filter_index % l2_context_entries,
                               lm_cfa_act_rec_base(device, tx, own.source_address), target);
    if (own.eem.flags & eem_action_in_sram) {
        point_eem_action_in_sram(device, outer);
    } else {
        point_eem_action_in_host(own.eem, outer);
    }
}

void point_interface(lm_device& device) {
    const engine_state& own = state_of(device, tx);
    const uint32_t action = own.active.bd_action ? 0xFFFF : lm_cfa_act_rec_base(device, tx, own.action_address);
    lm_cfa_cfg_spif_ctxt(device, tx, device.pf_num, lm_cfa_act_rec_base(device, tx, own.source_address), action,
                         own.active.bd_action);
}

// Adds the source-property key that the engineer has prepared, if there is one. This is done only now, because such a
// key leads to a source record, and there was none before.
int add_pending_source_key(lm_device& device) {
    engine_state& own = state_of(device, tx);
    staged_key& pending = own.keys[source_property];
    if (!pending.present) return 0;

    const int status = lm_cfa_add_sp_tcam_record(device, tx, staged_lookup(device, tx, source_property),
                                                 static_cast<uint16_t>(own.source_address),
                                                 state_of(device).keys[source_property].index);
    pending.present = false;
    pending.mask = 0;
    return status;
}

}

const char* classify::encapsulation_obstacle(lm_device& device, const cfa_encap_t& headers) {
    constexpr formats::field tunnel_kind{14, 3};
    constexpr uint32_t nge = 2; // the kind before this one is VXLAN
    const engine_state& own = state_of(device, tx);
    const action_values& fields = own.fields.formats[own.active.format];
    const bool has_pointer = is_p4(device) ? own.active.format >= fmt_3 || fields[xar_en] : own.active.format != fmt_2;
    if (device.hwrm.brought_up) return "Not sent: the chip can't insert a tunnel while the driver uses the firmware";
    if (formats::get(headers.kind, tunnel_kind) > nge || formats::get(headers.kind, tunnel_kind) == 0)
        return "Not sent: VXLAN and NGE are the only tunnels that the chip can insert";
    if (!own.fields.enable || !has_pointer || own.active.format == fmt_mg)
        return "Not sent: a tunnel needs a transmit action record of fmt_3 or above";
    if (!own.active.spif && own.filtered_action != own.action_address)
        return "Not sent: no packet uses the transmit action record. Set its spif_en, or add a filter and leave out "
               "sp_idx";
    return nullptr;
}

int lm_cfa_tx_encap(lm_device& device, const cfa_tunnel_t& tunnel, bool with_ttl) {
    engine_state& own = state_of(device, tx);
    // If the driver uses the firmware, the tables for the outer headers aren't set up. A failure to fill them is then
    // ignored.
    const bool by_firmware = device.hwrm.brought_up;
    const bool stored =
        lm_cfa_add_smac_ip_record(device, tx, tunnel.source, own.active.sp_idx, own.source_address) == 0 &&
        lm_cfa_add_encap_record(device, tx, tunnel.encap, own.active.encap_idx, own.encap_pointer) == 0;
    if (!stored && !by_firmware) return 1;

    const outer_headers outer{static_cast<uint16_t>(own.encap_pointer), static_cast<uint16_t>(tunnel.encap.tunnel_code),
                              with_ttl};
    const bool external = is_p4(device) && own.active.format == fmt_full && own.fields.formats[fmt_full][eem_en];
    if (!external) (is_p4(device) ? point_p4_action : point_older_action)(device, outer);
    if (own.active.spif) point_interface(device);
    const bool keyed = add_pending_source_key(device) == 0;
    if (external) point_eem_action(device, tunnel.encap, outer);
    return keyed || by_firmware ? 0 : 1;
}
