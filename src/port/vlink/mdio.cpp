// The MDIO controller of an EMAC, a port's Ethernet MAC. It reads and writes the registers of PHYs.
#include "port/vlink/handle.h"

using namespace vlink;

namespace {

constexpr uint32_t command_register = 0xAC, status_register = 0xB0, mode_register = 0xB4;
constexpr uint32_t busy = 1 << 29, clause45 = 1u << 31, access_mark = 2;

enum operation : uint32_t { send_address, send_data, read_22, read_45 };

// Carries out one transfer on the MDIO bus. PART is the number of a device (clause 45) or of a register (clause 22).
// DATA is the value to send, and receives the value that the PHY has returned. Returns false if the transfer doesn't
// end in time.
bool cycle(handle on, operation what, uint32_t part, uint16_t& data) {
    const uint32_t command = on.phy.mdio_base + command_register;
    on.set_grc(command, busy | what << 26 | (on.phy.address & 31u) << 21 | (part & 31) << 16 | data);
    for (int polls = 0; polls < 50; ++polls) {
        lm_phy_delay(10);
        const uint32_t state = on.grc(command);
        if (state & busy) continue;

        lm_phy_delay(5);
        data = static_cast<uint16_t>(state);
        return true;
    }
    return false;
}

result outcome(handle on, operation what, bool completed) {
    if (completed) return done;
    on.trace(what == send_data ? "write phy register failed\n" : "read phy register failed\n");
    return timed_out;
}

void read_once_more(handle on, uint8_t device) {
    on.phy.flags ^= in_extra_read;
    if (on.has(in_extra_read)) on.read(in_device(device, 0xF)); // the end of this read clears the flag
}

result access_45(handle on, operation what, uint8_t device, uint16_t number, uint16_t& data) {
    const uint32_t status = on.phy.mdio_base + status_register;
    if (on.has(forces_clause45)) vlink_emac_mdio_mode_set(on);
    if (on.has(marks_access)) vlink_grc_bits_set(on.device(), status, access_mark);
    const result ended = outcome(on, what, cycle(on, send_address, device, number) && cycle(on, what, device, data));
    if (on.has(extra_read)) read_once_more(on, device);
    if (on.has(marks_access)) vlink_grc_bits_clear(on.device(), status, access_mark);
    return ended;
}

result access_22(handle on, operation what, uint16_t number, uint16_t& data) {
    const uint32_t mode = on.phy.mdio_base + mode_register, before = on.grc(mode);
    on.set_grc(mode, before & ~clause45);
    const result ended = outcome(on, what, cycle(on, what, number, data));
    on.set_grc(mode, before);
    return ended;
}

}

result vlink_mdio45_read(handle on, uint8_t device, uint16_t number, uint16_t& value) {
    value = 0;
    return access_45(on, read_45, device, number, value);
}

result vlink_mdio45_write(handle on, uint8_t device, uint16_t number, uint16_t value) {
    return access_45(on, send_data, device, number, value);
}

result vlink_mdio22_read(handle on, uint16_t number, uint16_t& value) {
    value = 0;
    return access_22(on, read_22, number, value);
}

result vlink_mdio22_write(handle on, uint16_t number, uint16_t value) {
    return access_22(on, send_data, number, value);
}

void vlink_emac_mdio_mode_set(handle on) {
    constexpr uint32_t clock_field = 0x3FF << 16, auto_poll = 0x10, wanted = clause45 | 0x4A << 16;
    const uint32_t mode = on.phy.mdio_base + mode_register, before = on.grc(mode);
    if ((before & (clause45 | clock_field)) == wanted) return;

    const uint32_t after = (before & ~(clock_field | auto_poll)) | wanted;
    on.trace("Changing emac_mode from 0x%x to 0x%x\n", before, after);
    on.set_grc(mode, after);
    lm_phy_delay(40);
}
