#include "driver/filters.h"
#include "classify/actions/actions.h"
#include "classify/lookups/lookups.h"
#include "classify/lookups/profiles.h"
#include "formats/text.h"
#include <algorithm>

namespace {

using namespace classify;
using driver::rule;
using filter = cfa_l2_filter_t;

struct notation {
    char separator;
    uint8_t base, groups, group_bits;
};
constexpr notation mac_notation{':', 16, 6, 8}, ipv4_notation{'.', 10, 4, 8}, ipv6_notation{':', 16, 8, 16};

// Reads an address, such as a MAC address, that is written in the notation FORM. If TEXT isn't such an address, this
// function returns nothing and writes a message to the trace. READER and KIND are parts of this message.
std::optional<key_value> scan(const lm_device& device, const char* text, notation form, const char* reader,
                              const char* kind) {
    const std::vector<std::string_view> groups = formats::split(text, form.separator);
    key_value address = 0;
    uint32_t good = 0;
    for (const std::string_view group : groups) {
        uint32_t value = 0;
        if (!formats::number_in_base(group, form.base, value) || value >> form.group_bits != 0) break;
        address = address << form.group_bits | value;
        ++good;
    }
    if (good == form.groups && good == groups.size()) return address;

    chip::trace(device, trace_error, "%s: Unknown %s address (%s),result %d\n", reader, kind, text, good);
    return {};
}

int unknown(const lm_device& device, const char* reader, const rule& given) {
    chip::trace(device, trace_error, "%s: Unknown mode (%s)\n", reader, given.name);
    return -1;
}

int checked(const lm_device& device, int status, const char* step) {
    if (status != 0) chip::trace(device, trace_error, "%s failed.\n", step);
    return status == 0 ? 0 : -1;
}

bool is_named(const rule& given, std::string_view name) { return formats::same_letters(given.name, name); }

bool fits_format(const lm_device& device, engine side, act_format format, uint32_t index) {
    constexpr const char* names[] = {"0", "1", "2", "3", "4", "FULL", "MG", "5", "6"};
    const uint32_t last = format == fmt_mg ? 128 : 256;
    if (index <= last) return true;

    const char* const word = side == tx && (format == fmt_full || format == fmt_5) ? "FORMAT" : "FMT";
    chip::trace(device, trace_warning, "um_set_action_record: %s_%s entry (%d) is over max %d\n", word, names[format],
                index, last);
    return false;
}

const key_field_row* find_key_field(std::string_view name) {
    const key_field_row* const row = std::ranges::find(key_fields, name, &key_field_row::name);
    return name.empty() || row == std::end(key_fields) ? nullptr : row;
}

std::optional<key_value> value_of(const lm_device& device, key_form form, const rule& given) {
    constexpr char reader[] = "um_build_key";
    switch (form) {
    case key_form::u8: return given.value & 0xFF;
    case key_form::u16: return given.value & 0xFFFF;
    case key_form::mac: return scan(device, given.text, mac_notation, reader, "MAC");
    case key_form::ipv4: return scan(device, given.text, ipv4_notation, reader, "L3");
    case key_form::ipv6: return scan(device, given.text, ipv6_notation, reader, given.name);
    default: return given.value;
    }
}

// A rule for a filter, which sets one field of the filter. The field has 16 or 8 bits, or it is an address.
struct filter_rule {
    std::string_view name;
    uint32_t presence = 0;
    uint16_t mask = 0;
    uint16_t filter::*word = nullptr;
    uint8_t filter::*byte = nullptr;
    chip::mac_address filter::*address = nullptr;
};

// clang-format off
constexpr filter_rule l2_rules[] = {
    {.name = "mac",       .presence = filter::has_mac,                       .address = &filter::mac},
    {.name = "svif",      .presence = filter::has_svif | filter::has_parif,  .mask = 0xFFFF, .word = &filter::svif},
    {.name = "ovid",      .presence = filter::has_ovid,      .mask = 0xFFF,  .word = &filter::ovid},
    {.name = "ivid",      .presence = filter::has_ivid,      .mask = 0xFFF,  .word = &filter::ivid},
    {.name = "t_mac",     .presence = filter::has_t_mac,                     .address = &filter::t_mac},
    {.name = "t_ovid",    .presence = filter::has_t_ovid,    .mask = 0xFFF,  .word = &filter::t_ovid},
    {.name = "t_ivid",    .presence = filter::has_t_ivid,    .mask = 0xFFF,  .word = &filter::t_ivid},
    {.name = "num_tag",   .presence = filter::has_num_tag,   .mask = 0xFF,   .byte = &filter::num_tag},
    {.name = "t_num_tag", .presence = filter::has_t_num_tag, .mask = 0xFF,   .byte = &filter::t_num_tag},
    {.name = "key_type",  .presence = filter::has_key_type,  .mask = 3,      .byte = &filter::key_type},
    {.name = "null"},
};
constexpr filter_rule veb_rules[] = {
    {.name = "mac",       .presence = filter::has_mac,                       .address = &filter::mac},
    {.name = "ovid",      .presence = filter::has_ovid,      .mask = 0xFFF,  .word = &filter::ovid},
    {.name = "ivid",      .presence = filter::has_ivid,      .mask = 0xFFF,  .word = &filter::ivid},
    {.name = "num_tag",   .presence = filter::has_num_tag,   .mask = 3,      .byte = &filter::num_tag},
    {.name = "parif",     .presence = filter::has_parif,     .mask = 0xF,    .byte = &filter::parif},
};
// clang-format on

int stage(const lm_device& device, std::span<const filter_rule> rules, filter& staged, const rule& given) {
    constexpr char reader[] = "um_set_l2ctxt_filter";
    const auto row = std::ranges::find(rules, given.name, &filter_rule::name);
    if (row == rules.end()) return unknown(device, reader, given);

    staged.present |= row->presence;
    if (row->word) staged.*row->word = static_cast<uint16_t>(given.value & row->mask);
    if (row->byte) staged.*row->byte = static_cast<uint8_t>(given.value & row->mask);
    if (!row->address) return 0;

    const auto address = scan(device, given.text, mac_notation, reader, row->name == "mac" ? "MAC" : "tunnel MAC");
    if (!address) return -1;
    for (size_t i = 0; i < 6; ++i) (staged.*row->address)[i] = static_cast<uint8_t>(*address >> 8 * (5 - i));
    return 0;
}

bool is_context(const lm_device& device, uint32_t index) {
    if (index >= l2_context_entries)
        chip::trace(device, trace_error, "Refused: the entry must be from 0 to %u, not %u\n", l2_context_entries - 1,
                    index);
    return index < l2_context_entries;
}

// Splits the number of a rule "svif". Its lower bits are the svif, the number of the source that a frame comes from.
// The bits above it name the partition.
void split_interface(const lm_device& device, filter& staged) {
    const int bits = device.driver_flag & chip::p45 ? 12 : 8;
    staged.parif = staged.svif >> bits & 0xF;
    staged.svif &= static_cast<uint16_t>((1 << bits) - 1);
}

int add_exact_key(lm_device& device, engine side, uint32_t filter_index) {
    engine_state& own = state_of(device, side);
    const cfa_lookup_t lookup = staged_lookup(device, side, exact_match);
    const action_values& full = own.fields.formats[fmt_full];
    if (own.active.format != fmt_full || full[act_field::eem_en] == 0)
        return lm_cfa_add_em_record(device, side, lookup, own.keys[exact_match].action, 0);

    own.eem_idx = static_cast<uint8_t>(full[act_field::eem_idx]);
    own.eem_filter_index = filter_index;
    return lm_cfa_add_eem_record(device, side, lookup, 0);
}

int add_wildcard_key(lm_device& device, engine side) {
    const auto& keys = state_of(device, side).keys;
    return lm_cfa_add_tcam_record(device, side, staged_lookup(device, side, wildcard), keys[wildcard].action,
                                  keys[exact_match].present, state_of(device).keys[wildcard].index);
}

int add_source_key(lm_device& device) {
    const cfa_lookup_t lookup = staged_lookup(device, rx, source_property);
    return lm_cfa_add_sp_tcam_record(device, rx, lookup, static_cast<uint16_t>(lookup.key[key_field::svif]),
                                     state_of(device).keys[source_property].index);
}

int um_add_lookup_keys(lm_device& device, engine side, uint32_t filter_index) {
    const engine_state& own = state_of(device, side);
    const bool exact = own.keys[exact_match].present, wild = own.keys[wildcard].present;
    const bool source = side == rx && own.keys[source_property].present;
    if (!exact && !wild && !source) return 0;

    if (exact && checked(device, add_exact_key(device, side, filter_index), "The EM key") != 0) return -1;
    if (wild && checked(device, add_wildcard_key(device, side), "The TCAM key") != 0) return -1;
    if (source && checked(device, add_source_key(device), "The SP key") != 0) return -1;

    const cfa_profile_t& profile = own.profile;
    const auto id_if = [&](bool used) { return used ? std::optional(profile.profile_id) : std::nullopt; };
    const uint32_t index = (profile.tunl_hdr_info | uint32_t{profile.function} << 2) << 3 | profile.l3l4_hdr_info;
    lm_cfa_cfg_prof_lookup(device, side, index, id_if(exact), id_if(wild)); // does nothing on p4 chips
    return 0;
}

// Writes the lookup keys that the user has built to the chip. Returns the values for an L2 context with which the chip
// looks up the context's frames by these keys, or nothing if a key can't be written. The stored keys are deleted even
// if only some of them were written.
std::optional<driver::route> route_through_keys(lm_device& device, engine side, uint32_t index) {
    engine_state& own = state_of(device, side);
    driver::route way = driver::default_route(device, side);
    if (!own.fields.enable) return way;

    if (own.keys[source_property].present) way.source = look_up;
    if (own.keys[exact_match].present || own.keys[wildcard].present) way.target = lookup_target(own.profile, index);

    const int status = um_add_lookup_keys(device, side, index);
    own.keys[exact_match] = own.keys[wildcard] = {};
    if (side == rx) own.keys[source_property] = {};
    return status == 0 ? std::optional(way) : std::nullopt;
}

// Returns why action records can't be written, or null if they can.
const char* record_obstacle(lm_device& device, engine side) {
    if (chip::sizes_of(device.chip_cfg_id).ports == 0) return "the filters of this chip can't be programmed";
    const bool is_loaded = device.state > drv_state::setup && !device.hwrm.brought_up;
    if (is_loaded && tables_of(device, side).plan) return nullptr;
    return "load the driver without the firmware first (\"lmdev hwrm off; load_drv\")";
}

// Returns why the tables of address translation can't be written, or null if they can.
const char* nat_obstacle(lm_device& device, engine side, uint32_t index) {
    if (const char* const obstacle = record_obstacle(device, side)) return obstacle;
    if (!is_p4(device)) return "this chip has no address translation";
    return index >= nat_entries ? "the entry must be from 0 to 15" : nullptr;
}

std::optional<cfa_nat_t> nat_record(const lm_device& device, const char* family, const char* text, uint16_t port) {
    const std::string_view name = family;
    if (name != "ipv4" && name != "ipv6") {
        chip::trace(device, trace_error, "um_set_cfa_eem_key: Unknown mode (%s)\n", family);
        return {};
    }
    const auto address = scan(device, text, name == "ipv4" ? ipv4_notation : ipv6_notation, "um_build_key", family);
    if (!address) return {};
    if (name == "ipv6") return cfa_nat_t{.port = port, .ipv6 = address};
    return cfa_nat_t{.port = port, .ipv4 = static_cast<uint32_t>(*address)};
}

}

driver::route driver::default_route(lm_device& device, engine side) {
    const engine_state& own = state_of(device, side);
    if (own.fields.enable) {
        return {lm_cfa_act_rec_base(device, side, own.source_address),
                lm_cfa_act_rec_base(device, side, own.action_address)};
    }
    return {0, default_target(device, side)};
}

bool driver::is_key_address(std::string_view name) {
    const key_field_row* const row = find_key_field(name);
    return row && row->form >= key_form::mac;
}

int um_set_action_record(lm_device& device, engine side, act_format format, uint32_t index, const rule& given) {
    cfa_act_rec_fields_t& fields = state_of(device, side).fields;
    if (is_named(given, "enable") || is_named(given, "disable")) {
        device.settings.stat_ejection = fields.enable = is_named(given, "enable");
        return 0;
    }

    const auto name = std::ranges::find_if(act_field_names, [&](auto known) { return is_named(given, known); });
    if (name == std::end(act_field_names)) return unknown(device, __func__, given);
    if (!fits_format(device, side, format, index)) return -1;

    fields.formats[format][static_cast<act_field>(name - act_field_names)] = static_cast<uint16_t>(given.value);
    if (device.state > drv_state::setup) fields.enable = true; // before a load, only `enable` does that
    return 0;
}

void um_clear_action_record(lm_device& device, engine side, act_format format) {
    state_of(device, side).fields.formats[format] = {};
}

int um_active_action_record(lm_device& device, engine side, act_format format, uint32_t index) {
    const char* const obstacle = record_obstacle(device, side);
    if (obstacle) chip::trace(device, trace_error, "Not written: %s\n", obstacle);
    return checked(device, obstacle ? -1 : lm_cfa_action_records(device, side, format, index), __func__);
}

int um_build_key(lm_device& device, engine side, lookup_kind kind, uint8_t key_id, uint32_t index, const rule& given) {
    engine_state& own = state_of(device, side);
    flow_key& key = state_of(device).keys[kind];
    own.keys[kind].present = true;
    own.keys[kind].action = own.action_address;
    key.key_id = key_id;
    key.index = index;

    const key_field_row* const row = find_key_field(given.name);
    if (!row) return unknown(device, __func__, given);
    const std::optional<key_value> value = value_of(device, row->form, given);
    if (!value) return -1;

    key.fields[static_cast<key_field>(row - key_fields)] = *value;
    own.keys[kind].mask |= row->presence[kind];
    return 0;
}

void um_set_profile(lm_device& device, engine side, cfa_profile_t profile) {
    cfa_profile_t& staged = state_of(device, side).profile;
    profile.function = staged.function;
    staged = profile;
}

int um_set_l2ctxt_filter(lm_device& device, filter& staged, const rule& given) {
    return stage(device, l2_rules, staged, given);
}

int um_active_l2ctxt_filter(lm_device& device, engine side, filter staged, uint32_t index) {
    if (!is_context(device, index)) return -1;

    state_of(device, side).profile.function = is_p4(device) ? index & 0x3F : 0;
    const auto way = route_through_keys(device, side, index);
    if (!way) return -1;

    split_interface(device, staged);
    if (checked(device, lm_cfa_add_prof_l2_ctxt_tcam_record(device, side, staged, index), __func__) != 0) return -1;
    state_of(device, side).filtered_action = state_of(device, side).action_address;
    return checked(device, lm_cfa_cfg_prof_ctxt_remap(device, side, index, way->source, way->target), __func__);
}

int um_set_veb_l2ctxt_filter(lm_device& device, driver::veb_filter& staged, const rule& given) {
    const std::string_view name = given.name;
    if (name == "enable" || name == "disable") {
        state_of(device).veb_enable = name == "enable";
    } else if (name == "dst_bmp") {
        staged.ports = static_cast<uint8_t>(given.value);
    } else {
        return stage(device, veb_rules, staged.match, given);
    }
    return 0;
}

int um_active_veb_l2ctxt_filter(lm_device& device, const driver::veb_filter& staged, uint32_t index) {
    if (!is_context(device, index)) return -1;
    if (checked(device, lm_cfa_add_veb_tcam_record(device, index, staged.match), __func__) != 0) return -1;
    return checked(device, lm_cfa_cfg_te_veb_rmp(device, index, staged.ports), __func__);
}

int um_set_eem_filter(lm_device& device, engine side, uint32_t resource, std::optional<chip::eem_resource> shape) {
    auto& tables = device.settings.eem[side == tx ? 0 : 1];
    if (shape && resource >= tables.resources.size()) {
        chip::trace(device, trace_error, "um_set_eem_filter: Unknown resc number %d\n", resource);
        return -1;
    }

    tables.on = shape.has_value();
    if (shape) {
        tables.resources[resource] = *shape;
    } else {
        for (chip::eem_resource& each : tables.resources) each.flow_counts = 0;
    }
    return 0;
}

int um_set_cfa_eem_key(lm_device& device, engine side, const char* family, const char* address, uint16_t port,
                       uint32_t index) {
    const std::optional<cfa_nat_t> record = nat_record(device, family, address, port);
    if (!record) return -1;
    if (const char* const obstacle = nat_obstacle(device, side, index)) {
        chip::trace(device, trace_error, "Not written: %s\n", obstacle);
        return -1;
    }

    engine_state& own = state_of(device, side);
    const auto add_nat = side == tx ? lm_cfa_add_nat_src_record : lm_cfa_add_nat_dst_record;
    const uint32_t source_index = side == tx ? own.active.sp_idx : 1,
                   encap_index = side == tx ? own.active.encap_idx : 1;
    int status = add_nat(device, side, index, *record);
    if (status == 0) status = lm_cfa_add_smac_ip_record(device, side, default_source, source_index, own.source_address);
    if (status == 0) status = lm_cfa_add_encap_record(device, side, default_encap, encap_index, own.encap_pointer);
    return checked(device, status, __func__);
}
