#include "chip/chip_id.h"
#include "chip/lm_device.h"
#include "host/time.h"

namespace {

constexpr uint32_t nobody_there = 0xFFFFFFFF;

// The chip's registers are seen through windows of 4 KiB. Window 1 is at 0x1000 in BAR 0. The registers that move the
// windows begin at 0x400 in BAR 0, or on some chips at 0x3FC.
constexpr uint32_t window_base = 0x400, low_window_base = 0x3FC, window_view = 0x1000, page = 0xFFF;

// Finds the registers that move the windows. Returns their offset in BAR 0, or 0 if the adapter doesn't respond. To
// find out which of the two offsets is right, this function writes to 0x400 and 0x404, and then reads through window 1:
// - If the registers begin at 0x3FC, the write to 0x400 moves window 1 to the identification registers, so the value
//   that is read isn't 0.
// - If they begin at 0x400, the write to 0x404 moves window 1 to page 0, where the value is 0.
uint32_t find_grc_offset(platform::PciFunction& io) {
    constexpr uint32_t probe = GRC_EMULATION_RELEASE_ID;
    uint64_t seen = 0;
    if (io.bar_write(0, window_base, 4, probe & ~page) != 0 || io.bar_write(0, window_base + 4, 4, 0) != 0 ||
        io.bar_read(0, window_view | (probe & page), 4, seen) != 0 || static_cast<uint32_t>(seen) == nobody_there)
        return 0;
    return seen != 0 ? low_window_base : window_base;
}

// Moves window 1 to the page of ADDRESS. This is done for every access, because a reset of the chip, a restored BAR or
// a script may have moved the window since the last one.
int lm_set_grc_window(lm_device& device, uint32_t address) {
    if (device.grc_base == 0) device.grc_base = find_grc_offset(device.pci_io);
    if (device.grc_base == 0) return -1;
    return device.pci_io.bar_write(0, device.grc_base + 4, 4, address & ~page);
}

int reg_read(lm_device& device, uint32_t address, uint32_t* value) {
    uint64_t data = 0;
    if (lm_set_grc_window(device, address) != 0 ||
        device.pci_io.bar_read(0, window_view | (address & page), 4, data) != 0)
        return -1;

    *value = static_cast<uint32_t>(data);
    return 0;
}

int reg_write(lm_device& device, uint32_t address, uint32_t value) {
    if (lm_set_grc_window(device, address) != 0) return -1;
    return device.pci_io.bar_write(0, window_view | (address & page), 4, value);
}

bool is_set_up(const lm_device& device) {
    if (device.state >= drv_state::setup) return true;

    chip::trace(device, trace_error, "Wrong driver state: must be at least SETUP.\n");
    return false;
}

bool usable_config(const lm_device& device, uint32_t offset, const char* caller) {
    if (!is_set_up(device)) return false;
    if (offset % 4 == 0 && offset < 0x100) return true;

    chip::trace(device, trace_error, "invalid parameters to %s\n", caller);
    return false;
}

bool usable_bar(const lm_device& device, uint8_t bar) {
    if (!is_set_up(device)) return false;
    if (bar < device.bar_size.size() && device.bar_size[bar] != 0) return true;

    chip::trace(device, trace_error, "invalid bar (%u)\n", bar);
    return false;
}

bool usable_access(const lm_device& device, uint8_t bar, uint32_t offset, uint32_t nbytes) {
    if (!usable_bar(device, bar)) return false;
    if (uint64_t{offset} + nbytes > device.bar_size[bar]) {
        chip::warn(device, "invalid addr+nbytes (%u+%u)\n", offset, nbytes);
        return false;
    }
    if (nbytes == 1 || nbytes == 2 || nbytes == 4 || nbytes == 8) return true;

    chip::warn(device, "invalid nbytes (%u)\n", nbytes);
    return false;
}

}

int um_grc_read(lm_device& device, uint32_t address, uint32_t* value) {
    return is_set_up(device) ? reg_read(device, address, value) : -1;
}

int um_grc_write(lm_device& device, uint32_t address, uint32_t value) {
    return is_set_up(device) ? reg_write(device, address, value) : -1;
}

uint32_t lm_reg_rd(lm_device& device, uint32_t address) {
    uint32_t value = 0;
    return reg_read(device, address, &value) == 0 ? value : nobody_there;
}

void lm_reg_wr(lm_device& device, uint32_t address, uint32_t value) { reg_write(device, address, value); }

// The register with the chip's release never reads as all ones if the chip responds.
bool chip::answers(lm_device& device) { return lm_reg_rd(device, GRC_EMULATION_RELEASE_ID) != nobody_there; }

void chip::modify(lm_device& device, uint32_t address, uint32_t mask, uint32_t value) {
    uint32_t before = 0;
    if (reg_read(device, address, &before) == 0) reg_write(device, address, (before & ~mask) | (value & mask));
}

bool chip::poll(lm_device& device, uint32_t address, uint32_t mask, uint32_t wanted, patience wait) {
    for (uint32_t waits = 0;; ++waits) {
        uint32_t value = 0;
        if (reg_read(device, address, &value) != 0) return false;
        if (value == nobody_there && !answers(device)) return false;
        if ((value & mask) == wanted) return true;
        if (waits == wait.polls) return false;
        os_if_udelay(wait.us);
    }
}

int um_pcicfg_read(lm_device& device, uint32_t offset, uint32_t* value) {
    return usable_config(device, offset, __func__) ? device.pci_io.config_read(offset, 4, *value) : -1;
}

int um_pcicfg_write(lm_device& device, uint32_t offset, uint32_t value) {
    return usable_config(device, offset, __func__) ? device.pci_io.config_write(offset, 4, value) : -1;
}

int um_bar_read(lm_device& device, uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t* value) {
    if (!usable_access(device, bar, offset, nbytes)) return -1;
    return device.pci_io.bar_read(bar, offset, static_cast<int>(nbytes), *value);
}

int um_bar_write(lm_device& device, uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t value) {
    if (!usable_access(device, bar, offset, nbytes)) return -1;
    return device.pci_io.bar_write(bar, offset, static_cast<int>(nbytes), value);
}

int um_bar_write_buffer(lm_device& device, uint8_t bar, uint32_t offset, std::span<const uint32_t> dwords) {
    if (!usable_bar(device, bar)) return -1;
    if (offset + dwords.size_bytes() > device.bar_size[bar]) {
        chip::warn(device, "invalid addr+size (%u+%zu)\n", offset, dwords.size());
        return -1;
    }

    for (const uint32_t dword : dwords) {
        if (device.pci_io.bar_write(bar, offset, 4, dword) != 0) return -1;
        offset += 4;
    }
    return 0;
}
