#include "classify/actions/actions.h"

using namespace classify;

namespace {

constexpr const char* writer_names[] = {"lm_cfa_add_ar_format0", "lm_cfa_add_ar_format1",    "lm_cfa_add_ar_format2",
                                        "lm_cfa_add_ar_format3", "lm_cfa_add_ar_format4",    "lm_cfa_add_ar_format5",
                                        "lm_cfa_add_ar_format6", "lm_cfa_add_ar_format_full"};
constexpr uint16_t ttl_and_target = 25; // the only extended kind that is written as 0 if no TTL is given

void convert_to_p4(uint8_t format, action_record& record) {
    if (format == 0) record[0] &= 0xF3FF; // p4 chips don't have the fields for VLAN and meter
    if (format == 1) record[0] &= 7;      // only the bit map of ports is left
    if (format == full_format) lm_cfa_conv_full_ar_p4(record);
}

}

uint8_t classify::region_format(uint8_t format) {
    if (format == fmt_full) return full_format;
    return format >= fmt_5 ? static_cast<uint8_t>(format - fmt_5 + 5) : format;
}

uint16_t classify::default_target(const lm_device& device, engine side) {
    if (side == rx) return device.vnic_id;
    return static_cast<uint16_t>(
        1 << (device.settings.req_medium == chip::pa_loopback ? device.num_ports : device.port_num));
}

std::optional<action_slot> classify::take_action_slot(lm_device& device, engine side, uint8_t format, uint32_t index) {
    const auto region = lm_cfa_get_ar_region(device, side, format);
    if (!region) return {};

    const char* const name = format == 1 && is_p4(device) ? "lm_cfa_add_ar_format1_p4" : writer_names[format];
    const auto taken = take_index(device, {tables_of(device, side).sram.actions[format], most_records, name}, index);
    if (!taken) return {};
    return action_slot{*region, *taken};
}

uint32_t classify::write_action(lm_device& device, engine side, const action_slot& slot, const action_record& record) {
    const uint32_t sram = action_sram(device), width = slot.region.width, address = slot.region.address(slot.index);
    state_of(device, side).action_index = static_cast<uint16_t>(slot.index);
    if (width < 8) {
        write_packed(device, side, {sram + slot.region.base, static_cast<uint8_t>(width * 8)}, slot.index, record[0]);
    } else {
        write(device, side, sram + address, std::span(record).first(width / 4));
    }
    return address;
}

int lm_cfa_add_ar(lm_device& device, engine side, uint8_t format, action_record record, uint32_t index,
                  uint32_t& address) {
    const uint8_t number = format & 7;
    const auto slot = take_action_slot(device, side, number, index);
    if (!slot) return 1;

    if (is_p4(device) && !(format & cfa_native_layout)) convert_to_p4(number, record);
    address = write_action(device, side, *slot, record);
    return 0;
}

int lm_cfa_add_ext_ar(lm_device& device, engine side, uint16_t kind, uint8_t bits, uint64_t record, uint32_t* address) {
    const auto base = extended_region_base(device, side, kind);
    if (!base) return 1;

    const uint32_t number = state_of(device, side).action_index;
    write_packed(device, side, {action_sram(device) + *base, bits}, number, record);
    if (address) *address = *base + number * bits / 8;
    return 0;
}

void lm_cfa_add_xar(lm_device& device, engine side, const action_values& fields) {
    using enum act_field;
    const action_layout& layout = extended_action_layout(fields[xar_fmt], side == tx);
    if (layout.bits == 0) return;

    engine_state& own = state_of(device, side);
    action_values values = fields;
    values[nat_select] = side == tx && fields[ip_ptr];
    values[encap_ptr] = fields[encap_idx] ? fields[encap_ptr] : 0;
    if (side == rx && fields[encap_ptr]) values[encap_ptr] |= static_cast<uint16_t>(own.encap_pointer);
    if (fields[vnic] == 0) values[vnic] = default_target(device, side);
    if (fields[xar_fmt] == ttl_and_target && !fields[ttl]) values = {};

    if (side == tx && layout.has(ttl) && fields[ttl]) own.active.ttl = true;
    if ((side == tx && layout.has(vlan) && fields[vlan] > 1) || (layout.has(encap_ptr) && fields[encap_idx]))
        own.active.vlan_action = static_cast<uint8_t>(fields[vlan]);

    // If there is no region for this kind, the extended record isn't written. This isn't an error, because the engine
    // has registers for only four kinds.
    lm_cfa_add_ext_ar(device, side, fields[xar_fmt], layout.bits, formats::get(compose(layout, values), {0, 64}));
}
