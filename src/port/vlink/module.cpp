#include "port/vlink/module.h"
#include "port/vlink/loomcore.h"
#include <algorithm>

using namespace vlink;

namespace {

// Addresses in the module's EEPROM, as SFF-8472 defines them.
constexpr uint16_t extended_id_at = 1, connector_at = 2, cable_at = 8, vendor_at = 20, part_at = 40, options_at = 64;
constexpr uint8_t connector_lc = 0x07, copper_pigtail = 0x21, connector_rj45 = 0x22, codes_of_10g = 0x70;

constexpr uint32_t no_verification = 0, report_only = 0x40000000, shut_down = 0x60000000;
constexpr reg edc_register = version_low; // after the version has been read, this register holds the EDC mode

uint32_t policy(handle on) { return on.read(shared::module_policy) & 0xE0000000; }

bool fetch(handle on, uint16_t address, std::span<uint8_t> bytes, const char* complaint) {
    const bool got = vlink_sfp_eeprom_read(on, identity_page, address, bytes) == done;
    if (!got) on.trace("%s", complaint);
    return got;
}

// Returns the speed that is requested for this PHY. A port can have two external PHYs, each with its own requested
// speed. If both have the same type, the speed of the first one is returned for both.
uint16_t speed_requested_of(handle on) {
    const auto& phys = on.params.phys;
    const bool is_second = std::ranges::find(phys, on.phy.type, &vlink_phy_t::type) == &phys[2];
    return on.params.req_line_speed[is_second];
}

// What the type of a module says about its EDC mode (dispersion compensation). unknown: the type isn't known. settled:
// the type decides the mode. by_options: the mode also depends on the options in the module's EEPROM.
enum class finding { unknown, settled, by_options };

finding examine_cable(handle on, edc_mode& mode) {
    constexpr uint8_t passive = 4, active = 8;
    on.phy.media_type = media_cable;
    uint8_t kind[1];
    if (!fetch(on, cable_at, kind, "Failed to read copper-cable-type from SFP+ EEPROM\n")) return finding::unknown;
    if (!(kind[0] & (active | passive))) {
        on.trace("Unknown copper-cable-type 0x%x !!!\n", kind[0]);
        return finding::unknown;
    }
    const bool is_active = kind[0] & active;
    on.trace(is_active ? "Active Copper cable detected\n" : "Passive Copper cable detected\n");
    if (is_active && cage_of(on.phy) != cage::loomcore) return finding::by_options;

    mode = is_active ? edc_active_cable : edc_passive_cable;
    return finding::settled;
}

finding examine_transceiver(handle on, uint8_t connector, uint8_t compliance) {
    if (connector != connector_lc && connector != connector_rj45) {
        on.trace("Unable to determine module type 0x%x !!!\n", connector);
        return finding::unknown;
    }
    const bool is_10g = compliance & codes_of_10g;
    on.trace(is_10g ? "10G Optic module detected\n" : "1G SFP module detected\n");
    on.phy.media_type = is_10g ? media_optical : media_1g;
    on.phy.req_line_speed = is_10g ? speed_requested_of(on) : 1000;
    return finding::by_options;
}

// Stores the PHY's media type in the shared memory, where the chip's firmware reads it.
void publish_media_type(handle on) {
    uint32_t word = on.read(shared::media_types);
    for (uint32_t i = 0; i < on.params.phys.size(); ++i) {
        if (&on.params.phys[i] == &on.phy) word = (word & ~(0xFFu << 8 * i)) | on.phy.media_type << 8 * i;
    }
    on.set_grc(on.address_of(shared::media_types), word);
}

void set_edc(handle on, edc_mode mode) {
    switch (cage_of(on.phy)) {
    case cage::loomcore: return vlink_loomcore_edc_mode_set(on, mode);
    case cage::qp21: return vlink_QP21_limiting_mode_set(on, mode);
    case cage::qp22: return vlink_QP22_edc_mode_set(on, mode);
    case cage::none: return;
    }
}

}

void vlink_sfp_power_set(handle on, bool powered) {
    on.trace("Setting SFP+ power to %x\n", powered);
    if (cage_of(on.phy) == cage::loomcore) vlink_sfp_module_power_pin_set(on, powered);
    if (cage_of(on.phy) == cage::qp22 && !on.has(drives_leds))
        on.write(qp22_pins, powered ? qp22_power_on : qp22_power_off);
}

result vlink_sfp_module_wait_ready(handle on) {
    constexpr uint32_t patience_ms = 300, pause_ms = 5;
    uint8_t byte[1];
    for (uint32_t waited = 0; waited < patience_ms; waited += pause_ms) {
        const result ended = cage_of(on.phy) == cage::loomcore
                                 ? vlink_ksc_sfp_eeprom_read(on, identity_page, extended_id_at, byte, last_try::plain)
                                 : vlink_sfp_eeprom_read(on, identity_page, extended_id_at, byte);
        if (ended == done) {
            on.trace("SFP+ module initialization took %d ms\n", waited);
            return done;
        }
        lm_phy_delay(1000 * pause_ms);
    }
    return vlink_sfp_eeprom_read(on, identity_page, extended_id_at, byte);
}

result vlink_sfp_module_type_get(handle on, edc_mode& mode) {
    mode = edc_limiting;
    on.phy.media_type = media_unknown;
    uint8_t bytes[2];
    if (!fetch(on, connector_at, bytes, "Failed to read from SFP+ module EEPROM\n")) return failed;
    const finding found =
        bytes[0] == copper_pigtail ? examine_cable(on, mode) : examine_transceiver(on, bytes[0], bytes[1]);
    if (found == finding::unknown) return failed;

    publish_media_type(on);
    if (found == finding::by_options) {
        if (!fetch(on, options_at, bytes, "Failed to read Option field from module EEPROM\n")) return failed;
        mode = bytes[0] & 1 ? edc_linear : edc_limiting;
    }
    on.trace("EDC mode is set to 0x%x\n", mode);
    return done;
}

result vlink_sfp_module_verify(handle on) {
    on.phy.flags &= static_cast<uint16_t>(~module_rejected);
    const uint32_t wanted = policy(on);
    if (wanted == no_verification) {
        on.trace("NOT enforcing module verification\n");
        return done;
    }
    if (!on.has(verifies_any) && (!on.has(verifies_single) || on.has_two_external())) {
        on.trace("FW does not support OPT MDL verification\n");
        return failed;
    }
    uint8_t name[16]; // read, but there is no list of approved modules
    for (const uint16_t address : {vendor_at, part_at}) vlink_sfp_eeprom_read(on, identity_page, address, name);
    if (wanted != report_only) on.phy.flags |= module_rejected;
    return failed;
}

result vlink_sfp_module_detect(handle on) {
    on.trace("SFP+ module plugged in/out detected on port %d\n", on.params.port);
    vlink_sfp_power_set(on, true);
    edc_mode mode;
    if (vlink_sfp_module_type_get(on, mode) != done) {
        on.trace("Failed to get valid module type\n");
        return failed;
    }
    const result verdict = vlink_sfp_module_verify(on);
    if (verdict != done) on.trace("Module verification failed!!\n");
    on.trace("Setting SFP+ module fault LED to %d\n", verdict != done);
    if (verdict != done && policy(on) == shut_down) {
        on.trace("Shutdown SFP+ module!!\n");
        vlink_sfp_power_set(on, false);
        return failed;
    }
    set_edc(on, mode);
    return verdict;
}

void vlink_QP21_limiting_mode_set(handle on, edc_mode mode) {
    static constexpr step leave_limiting[] = {write(pma(0xCA3F), 0), write(edc_register, 0x128),
                                              write(pma(0xCA23), 0x4008), write(pma(0xCA3F), 0xAAAA)};
    const uint32_t current = on.read(edc_register);
    on.trace("Current Limiting mode is 0x%x\n", current);
    if (mode == edc_limiting) return on.play({note("Setting LIMITING MODE\n"), write(edc_register, edc_limiting)});

    on.trace("Setting LRM MODE\n");
    if (current == edc_limiting) on.play(leave_limiting);
}

void vlink_QP22_edc_mode_set(handle on, edc_mode mode) {
    constexpr uint32_t takes_mode = 0x200;
    const uint32_t before = on.read(identifier);
    on.play({write(identifier, before & ~takes_mode), change(edc_register, 0xFF, mode),
             write(identifier, before | takes_mode)});
}

void vlink_loomcore_edc_mode_set(handle on, edc_mode mode) {
    constexpr reg firmware_modes = pcs(0x81F2); // 4 bits for each lane
    const uint32_t shift = 4 * vlink_lane_of_port(on);
    const uint32_t for_cable = when(mode == edc_passive_cable || mode == edc_active_cable, 2);
    on.play({change(firmware_modes, 0xFu << shift, for_cable << shift), touch(firmware_modes)});
    vlink_loomcore_lane_hold(on, true);
    vlink_loomcore_lane_hold(on, false);
}

void vlink_loomcore_tx_pin_set(handle on, bool off) {
    constexpr uint32_t to_second_lane = 3;
    on.trace("Setting LQ TX to %d\n", off);
    const uint32_t pin = on.read(shared::module_pins) & 0xFF;
    vlink_pin_set(on, pin, !off);
    if (pin != 0 && on.can(can_20g)) vlink_pin_set(on, pin + to_second_lane, !off);
}
