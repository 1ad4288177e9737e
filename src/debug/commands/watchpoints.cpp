#include "debug/commands/watchpoints.h"
#include "debug/memory/access.h"
#include "debug/text.h"
#include "device/device.h"
#include "host/console.h"
#include "shell/print.h"
#include "shell/util.h"
#include <bit>

namespace {

using debug::give_up;
using debug::view;

// The addresses of the debug registers of each core.
constexpr uint32_t debug_blocks[] = {0x50110000, 0x50112000, 0x50190000, 0x50192000};
constexpr uint32_t DBGDSCR = 0x088, DBGWVR = 0x180, DBGWCR = 0x1C0, DBGLAR = 0xFB0;
constexpr uint32_t monitor_debugging = 1 << 15, access_key = 0xC5ACCE55, slots = 4;

// Fields of a DBGWCR, the control register of one watchpoint.
constexpr uint32_t enabled = 1, any_privilege = 3 << 1;
constexpr formats::field load_store = {3, 2}, byte_select = {5, 4}, address_mask = {24, 5};

constexpr uint32_t grc_protection = 0x261600, grc_open = 1 << 4;
constexpr uint32_t sotp_control = 0xC0083000, sotp_debug = 1 << 23;

constexpr const char* access_names[] = {"--", "rd", "wr", "rw"};

struct watchpoint {
    uint32_t slot = 0, control = 0, value = 0;

    uint32_t mask() const { return formats::get(control, address_mask); }
    uint32_t bytes() const { return formats::get(control, byte_select); }
    bool is_range() const { return mask() >= 3; } // otherwise the watchpoint covers bytes within one 32-bit word

    uint32_t length() const { return is_range() ? 1u << mask() : static_cast<uint32_t>(std::popcount(bytes())); }
    uint32_t address() const {
        return is_range() || !bytes() ? value : value + static_cast<uint32_t>(std::countr_zero(bytes()));
    }
};

void wp_print_entry(const watchpoint& entry, const char* label) {
    shell::print(format("%s[%u] %s 0x%x %u\n", label, entry.slot, access_names[formats::get(entry.control, load_store)],
                        entry.address(), entry.length()));
}

uint32_t register_of(uint32_t core, uint32_t offset) { return debug_blocks[core] + offset; }

int wp_debug_reg_write(uint32_t core, uint32_t offset, uint32_t value) {
    return hwrm_dbg_write_direct(register_of(core, offset), view::primate, {&value, 1});
}

std::string name_of(uint32_t offset) {
    if (offset == DBGDSCR) return "DBGDSCR";
    return format("%s%u", offset < DBGWCR ? "DBGWVR" : "DBGWCR", offset / 4 % slots);
}

uint32_t wp_debug_reg_read(uint32_t core, uint32_t offset) {
    uint32_t value = 0;
    if (hwrm_dbg_read_direct(register_of(core, offset), view::primate, {&value, 1}) != 0)
        give_up(format("Failed to read cpu%u %s\n", core, name_of(offset).c_str()));
    return value;
}

// While an object of this class exists, a core's debug registers can be written.
class unlocked {
public:
    explicit unlocked(uint32_t number) : core(number) {
        if (wp_debug_reg_write(core, DBGLAR, access_key) == 0) return;

        wp_debug_reg_write(core, DBGLAR, 0);
        give_up(format("Failed to enable write access to cpu%u debug register\n", core));
    }
    ~unlocked() { wp_debug_reg_write(core, DBGLAR, 0); }
    unlocked(const unlocked&) = delete;

    void write(uint32_t offset, uint32_t value) const {
        if (wp_debug_reg_write(core, offset, value) != 0)
            give_up(format("Failed to write cpu%u %s\n", core, name_of(offset).c_str()));
    }

private:
    uint32_t core;
};

// Sets or clears a bit of a register, and writes the register only if this changes it. Returns whether the bit was set
// before, or nothing if the register can't be read or written.
std::optional<bool> change_bit(view from, uint32_t address, uint32_t bit, bool set) {
    uint32_t before = 0;
    if (hwrm_dbg_read_direct(address, from, {&before, 1}) != 0) return {};

    const uint32_t after = set ? before | bit : before & ~bit;
    if (after != before && hwrm_dbg_write_direct(address, from, {&after, 1}) != 0) return {};
    return (before & bit) != 0;
}

bool has_bit(uint32_t address, uint32_t bit) {
    uint32_t value = 0;
    return hwrm_dbg_read_direct(address, view::host, {&value, 1}) == 0 && value & bit;
}

bool wp_grc_unlocked() { return has_bit(grc_protection, grc_open); }

bool wp_sotp_debug_enabled() { return has_bit(sotp_control, sotp_debug); }

std::optional<bool> wp_sotp_debug_set(bool on) { return change_bit(view::host, sotp_control, sotp_debug, on); }

void require_open_chip(const char* action) {
    if (!wp_grc_unlocked()) give_up(format("Cannot %s watchpoint, GRC is locked\n", action));
}

std::vector<watchpoint> enabled_watchpoints(uint32_t core) {
    std::vector<watchpoint> found;
    for (uint32_t slot = 0; slot < slots; ++slot) {
        const uint32_t control = wp_debug_reg_read(core, DBGWCR + slot * 4);
        if (control & enabled) found.push_back({slot, control, wp_debug_reg_read(core, DBGWVR + slot * 4)});
    }
    return found;
}

const watchpoint* wp_find(const std::vector<watchpoint>& entries, uint32_t address, uint32_t length) {
    const auto found = std::ranges::find_if(entries, [&](const watchpoint& entry) {
        return ranges_overlap(entry.address(), entry.length(), address, length);
    });
    return found == entries.end() ? nullptr : &*found;
}

// Returns the register values for a new watchpoint. The hardware can watch bytes within one 32-bit word, or an aligned
// range whose length is a power of two. Any other range throws.
watchpoint encode(uint32_t address, uint32_t length, uint32_t access) {
    if (length < 4 && address % 4 + length > 4)
        give_up(format("Error: watchdpoint addr(0x%x) + len(%u) cross word boundary\n", address, length));
    if (length >= 4 && !std::has_single_bit(length))
        give_up(format("Error: watchpoint len %u greater than 4 but not power of 2\n", length));
    if (length >= 4 && address % length != 0)
        give_up(format("Error: watchpoint addr 0x%x not aligned to len %u\n", address, length));

    const uint32_t bytes = length < 4 ? ((1u << length) - 1) << address % 4 : 0xF;
    const uint32_t mask = length > 4 ? static_cast<uint32_t>(std::countr_zero(length)) : 0;
    const uint32_t control = mask << address_mask.low | bytes << byte_select.low | access << load_store.low;
    return {0, control | any_privilege | enabled, address & ~3u};
}

void wp_add(uint32_t core, uint32_t address, uint32_t length, uint32_t access) {
    watchpoint added = encode(address, length, access);
    require_open_chip("add");

    const auto entries = enabled_watchpoints(core);
    if (const watchpoint* const other = wp_find(entries, address, length)) {
        wp_print_entry(*other, "Watchpoint overlaps with existing one: ");
        throw debug::failure{};
    }
    while (added.slot < entries.size() && entries[added.slot].slot == added.slot) ++added.slot;
    if (added.slot == slots) give_up(format("No free watchpoint available on cpu%u\n", core));

    const unlocked registers(core);
    registers.write(DBGWVR + added.slot * 4, added.value);
    registers.write(DBGWCR + added.slot * 4, added.control);
    // A core ignores the writes if the chip doesn't allow debugging.
    if (wp_debug_reg_read(core, DBGWCR + added.slot * 4) != added.control)
        give_up(dg_get_no_pci_mode() ? "Debug is disabled, and can only be enabled over PCI\n"
                                     : "Debug is disabled: run \"mem watch enable\" first\n");
    wp_print_entry(added, "Added watchpoint ");
}

void wp_remove(uint32_t core, uint32_t address) {
    require_open_chip("delete");
    const auto entries = enabled_watchpoints(core);
    const watchpoint* const found = wp_find(entries, address, 1);
    if (!found) give_up(format("No watchpoint for 0x%x on cpu%u\n", address, core));

    unlocked(core).write(DBGWCR + found->slot * 4, found->control & ~enabled);
    wp_print_entry(*found, "Deleted watchpoint ");
}

void wp_show(uint32_t core) {
    const auto state = [](bool on) { return on ? "Enabled" : "Disabled"; };

    require_open_chip("show");
    const bool watching = wp_debug_reg_read(core, DBGDSCR) & monitor_debugging;
    shell::print(format("Debug: %s\nWatchpoint (cpu%u): %s\n", state(wp_sotp_debug_enabled()), core, state(watching)));
    for (const watchpoint& entry : enabled_watchpoints(core)) wp_print_entry(entry, "  ");
    shell::print("\n");
}

// Switches a core's watchpoints on or off. The core's debug registers respond only while the block SOTP, the chip's
// secure one-time programmable memory, allows debugging. So this function makes SOTP allow it. If the watchpoints are
// switched on, this stays so. If they are switched off, or if the function fails, SOTP gets back the setting that it
// had before the call.
void wp_set_debug_enable(uint32_t core, bool on) {
    require_open_chip(on ? "enable" : "disable");
    const std::optional<bool> allowed_before = wp_sotp_debug_set(true);
    if (!allowed_before.has_value()) give_up("Failed to enable debug in SOTP\n");

    try {
        const unlocked registers(core);
        if (!change_bit(view::primate, register_of(core, DBGDSCR), monitor_debugging, on))
            give_up(format("Failed to modify cpu%u DBGDSCR\n", core));
    } catch (const debug::failure&) {
        wp_sotp_debug_set(*allowed_before);
        throw;
    }
    if (!on) wp_sotp_debug_set(*allowed_before);
}

void change_watchpoint(shell::args words, uint32_t core) {
    constexpr std::string_view types[] = {"del", "rd", "wr", "rw"}; // the last three in the order of DBGWCR's values

    const int access = find_str_in_table(types, shell::view(words[0]));
    if (access < 0) give_up("Unknown access type\n");

    uint32_t address = 0, length = 4;
    if (words.size() < 2) give_up("Missing address argument\n");
    if (!shell::number(nullptr, words[1], address)) give_up("Invalid address\n");
    if (types[access] == "del") return wp_remove(core, address);

    if (words.size() > 2 && !shell::number(nullptr, words[2], length, 1, INT32_MAX)) give_up("Invalid len\n");
    wp_add(core, address, length, static_cast<uint32_t>(access));
}

}

bool fw_watchpoint_supported() { return chip_is_primate_family() && wp_grc_unlocked(); }

int tcl_al_mem_watch(shell::args words, uint32_t core) {
    if (!chip_is_primate_family()) return shell::refuse("watchpoint not supported\n");
    if (words.empty()) return shell::refuse("Missing argument\n");

    const std::string_view word = shell::view(words[0]);
    if (word == "show") {
        wp_show(core);
    } else if (word == "enable" || word == "disable") {
        const host::hold_ctrl_c until_undo_is_stored;
        wp_set_debug_enable(core, word == "enable");
        const char* const undo = core == debug::srt_core ? "mem -srt watch disable" : "mem watch disable";
        if (word == "enable") shell::run(shell::interpreter(), {"ts_at_end", undo});
    } else {
        change_watchpoint(words, core);
    }
    return TCL_OK;
}
