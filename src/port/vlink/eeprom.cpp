#include "port/vlink/eeprom.h"
#include "formats/bytes.h"
#include <algorithm>

using namespace vlink;

namespace {

constexpr uint32_t ksc_control = 0x85900, ksc_target = 0x85904, ksc_data = 0x85920;
constexpr uint32_t ksc_enable = 1u << 31, ksc_send_address = 0xA0000000, ksc_receive = 0x90000000;
constexpr chip::patience ksc_patience = {1002, 10};

// Registers of the two-wire controller in a QP21 or a QP22.
constexpr reg wire_control = pma(0x8000), wire_count = pma(0x8002), wire_address = pma(0x8003);
constexpr reg wire_buffer = pma(0x8004), wire_device = pma(0x8005);
constexpr uint32_t wire_state = 0xC, wire_complete = 4;
constexpr uint32_t qp21_fetch = 0x2C0F, qp21_buffer = 0xC820, qp22_fetch = 0x8002, qp22_buffer = 0x8007;

bool fits_phy(handle on, size_t count) {
    if (count > longest_transfer) on.trace("Reading from eeprom is limited to 0xf\n");
    return count <= longest_transfer;
}

bool has_arrived(handle on) {
    const auto seen =
        on.poll(wire_control, [](uint32_t value) { return (value & wire_state) == wire_complete; }, {100, 5});
    if (!seen.arrived) on.trace("Got bad status 0x%x when reading from SFP+ EEPROM\n", seen.value & wire_state);
    return seen.arrived;
}

result collect(handle on, uint32_t buffer, std::span<uint8_t> bytes) {
    for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(on.read(pma(buffer++)));
    const auto is_idle = [](uint32_t value) { return !(value & wire_state); };
    return on.poll(wire_control, is_idle, {100, 1000}).arrived ? done : failed;
}

bool ksc_carry_out(handle on, uint32_t command, const char* what) {
    constexpr uint32_t outcome = 0x30000, completed = 0x10000;
    on.set_grc(ksc_control, command);
    if (chip::poll(on.device(), ksc_control, outcome, completed, ksc_patience)) return true;
    on.trace("%s timed out after %d try\n", what, ksc_patience.polls);
    return false;
}

void cycle_power(handle on) {
    vlink_sfp_module_power_pin_set(on, false);
    lm_phy_delay(1000);
    vlink_sfp_module_power_pin_set(on, true);
}

result transfer(handle on, uint8_t page, uint16_t address, std::span<uint8_t> bytes) {
    switch (cage_of(on.phy)) {
    case cage::loomcore: return vlink_ksc_sfp_eeprom_read(on, page, address, bytes);
    case cage::qp21: return vlink_QP21_sfp_eeprom_read(on, page, address, bytes);
    default: return vlink_QP22_sfp_eeprom_read(on, page, address, bytes);
    }
}

}

cage vlink::cage_of(const vlink_phy_t& phy) {
    switch (phy.type) {
    case EXT_PHY_TYPE_DIRECT: return cage::loomcore;
    case EXT_PHY_TYPE_CVNQP21: return cage::qp21;
    case EXT_PHY_TYPE_CVNQP22:
    case EXT_PHY_TYPE_QP22_KIN: return cage::qp22;
    default: return cage::none;
    }
}

result vlink_sfp_eeprom_read(handle on, uint8_t page, uint16_t address, std::span<uint8_t> bytes) {
    if (page != identity_page && page != diagnostics_page) {
        on.trace("invalid dev_addr 0x%x\n", page);
        return failed;
    }
    if (cage_of(on.phy) == cage::none) return no_cage;

    for (size_t at = 0; at < bytes.size(); at += longest_transfer) {
        const auto part = bytes.subspan(at, std::min(longest_transfer, bytes.size() - at));
        if (const result ended = transfer(on, page, static_cast<uint16_t>(address + at), part)) return ended;
    }
    return done;
}

result vlink_QP21_sfp_eeprom_read(handle on, uint8_t page, uint16_t address, std::span<uint8_t> bytes) {
    if (!fits_phy(on, bytes.size())) return failed;
    on.play({write(wire_count, uint32_t{page} << 8 | static_cast<uint32_t>(bytes.size())), write(wire_address, address),
             write(wire_control, qp21_fetch)});
    return has_arrived(on) ? collect(on, qp21_buffer, bytes) : failed;
}

result vlink_QP22_sfp_eeprom_read(handle on, uint8_t page, uint16_t address, std::span<uint8_t> bytes) {
    if (!fits_phy(on, bytes.size())) return failed;
    on.play({write(wire_device, uint32_t{page} << 8 | 1), touch(wire_control),
             write(wire_count, std::max(static_cast<uint32_t>(bytes.size()), 2u)), write(wire_address, address),
             write(wire_buffer, qp22_buffer), write(wire_control, qp22_fetch), wait_ms(1)});
    return has_arrived(on) ? collect(on, qp22_buffer, bytes) : timed_out;
}

result vlink_ksc_sfp_eeprom_read(handle on, uint8_t page, uint16_t address, std::span<uint8_t> bytes, last_try third) {
    if (bytes.size() > longest_transfer) {
        on.trace("Reading from eeprom is limited to 16 bytes\n");
        return failed;
    }
    const uint16_t skipped = address % 4, start = address - skipped;
    std::array<uint32_t, 4> words{};
    result ended = failed;
    for (int attempt = 1; attempt <= 3 && ended != done; ++attempt) {
        if (attempt == 3 && third == last_try::after_power_cycle) cycle_power(on);
        vlink_ksc_switch_set(on);
        ended = vlink_ksc_read(on, page, start, 0, bytes.size(), words);
    }
    if (ended != done) return ended;

    // The transfer begins at a multiple of four bytes, so the last bytes may need another transfer.
    const size_t got = std::min(bytes.size(), longest_transfer - skipped);
    std::copy_n(formats::bytes_of(words).begin() + skipped, got, bytes.begin());
    if (got == bytes.size()) return done;
    return vlink_ksc_sfp_eeprom_read(on, page, static_cast<uint16_t>(address + got), bytes.subspan(got), third);
}

void vlink_ksc_switch_set(handle on) {
    on.trace("Setting KSC switch\n");
    const uint32_t pins = on.read(shared::switch_pins), levels = on.read(shared::port_pins);
    vlink_pin_set(on, pins & 0x3F, levels >> 24 & 1);
    vlink_pin_set(on, pins >> 6 & 0x3F, levels >> 25 & 1);
}

result vlink_ksc_read(handle on, uint8_t page, uint16_t address, uint8_t local, size_t count,
                      std::array<uint32_t, 4>& words) {
    if (count > longest_transfer) {
        on.trace("invalid xfer_cnt %d. Max is 16 bytes\n", static_cast<int>(count));
        return failed;
    }
    if (local > longest_transfer) return failed;

    const uint32_t place = uint32_t{local} << 8, rest = uint32_t{longest_transfer} - local;
    vlink_grc_bits_set(on.device(), ksc_control, ksc_enable);
    on.set_grc(ksc_target, uint32_t{page} << 16 | address);
    if (!ksc_carry_out(on, ksc_send_address | place, "wr 0 byte")) return timed_out;
    if (!ksc_carry_out(on, ksc_receive | place | rest, "rd op")) return timed_out;

    for (uint32_t first = local / 4, i = first; i < words.size(); ++i) words[i - first] = on.grc(ksc_data + 4 * i);
    return done;
}

void vlink_sfp_module_power_pin_set(handle on, bool powered) {
    const uint32_t pin = on.read(shared::module_pins) >> 24;
    if (pin == 0) return;
    on.trace("Setting SFP+ module power to %d using pin cfg %d\n", powered, pin);
    vlink_pin_set(on, pin, !powered);
}
