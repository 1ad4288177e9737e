#include "port/pm_intf.h"
#include "host/host.h"
#include "port/state.h"
#include <algorithm>
#include <optional>

namespace {

using namespace port;

constexpr uint32_t request = 2, granted = 1 << 17, release = 0x200; // in pm_control
constexpr uint32_t done = 2;                                        // in pm_status
constexpr uint32_t mdio_command = 0x1001, mdio_ext_address = 0x4000000;
constexpr chip::patience block_wait = {50000, 1}, mii_wait = {10000, 1};

constexpr size_t most_dwords = 64;
constexpr pm_register memory_access = global_register(0x15); // is set to 1 while a memory is read or written

constexpr uint32_t mii_command = 0x4010220, mii_control = 0x4010228;
constexpr uint32_t mii_running = 1 << 29, mii_address = 0, mii_write = 1 << 26, mii_read = 2 << 26;
constexpr uint32_t clause22 = 7 << 12, clause45 = clause22 | 8; // for PHYs outside the chip

struct transaction {
    uint32_t command, address;
    std::span<const uint32_t> out;
    std::span<uint32_t> in;
};

lm_device& device_in(void* user) { return *static_cast<lm_device*>(user); }

bool is_stalled(lm_device& device) { return state_of(device).accesses == state::stalled; }

void time_out(lm_device& device, const char* message, host::trace_point at = trace_error) {
    chip::trace(device, at, "%s\n", message);
    if (state& own = state_of(device); own.accesses == state::in_sequence) own.accesses = state::stalled;
}

// Waits until the command block is free for the tool. If that takes too long, the request is withdrawn: otherwise the
// block would be reserved later, and nobody would release it.
bool PM_wait(lm_device& device) {
    lm_reg_wr(device, pm_control, request);
    if (chip::poll(device, pm_control, granted, granted, block_wait)) return true;

    lm_reg_wr(device, pm_control, release);
    return false;
}

bool pm_intf_complete(lm_device& device) {
    const bool finished = chip::poll(device, pm_status, done, done, block_wait);
    lm_reg_wr(device, pm_control, release);
    if (!finished) time_out(device, "Port macro transaction timed out");
    return finished;
}

// Sends a command and reads its results. The command block must be reserved for the tool.
int carry_out(lm_device& device, const transaction& step) {
    lm_reg_wr(device, pm_command, step.command);
    lm_reg_wr(device, pm_address, step.address);
    for (const uint32_t dword : step.out) lm_reg_wr(device, pm_write_data, dword);

    uint32_t read[most_dwords];
    std::generate_n(read, step.in.size(), [&] { return lm_reg_rd(device, pm_read_data); });
    if (!pm_intf_complete(device)) return -1;

    std::copy_n(read, step.in.size(), step.in.begin());
    return 0;
}

// Reserves the command block, sends a command and releases the block. Ctrl-C has no effect until the block is released,
// because the firmware needs it too.
int transact(lm_device& device, const transaction& step) {
    const host::critical_section until_released;
    if (is_stalled(device)) return -1;
    if (PM_wait(device)) return carry_out(device, step);

    time_out(device, "PM_wait failed");
    return -1;
}

int transact_quietly(lm_device& device, const transaction& step) {
    const host::critical_section until_released;
    return PM_wait(device) ? carry_out(device, step) : -1;
}

// How the SerDes registers are accessed through a port macro. A port macro of type 4 (ext_mdio) returns a register's
// value in the upper half of the response, and the other types in the lower half.
struct mdio_kind {
    uint32_t write_address, reply_shift;
};
constexpr mdio_kind plain_mdio = {0, 0}, ext_mdio = {mdio_ext_address, 16};

uint32_t mdio_target(uint32_t phy, uint32_t address) { return (phy & 31) << 19 | address; }

int mdio_read(void* device, mdio_kind kind, uint32_t phy, uint32_t address, uint32_t& value) {
    const uint32_t words[4] = {mdio_target(phy, address)};
    uint32_t reply[4];
    if (transact(device_in(device), {mdio_command, 0, words, reply}) != 0) return -1;

    value = reply[1] >> kind.reply_shift & 0xFFFF;
    return 0;
}

int mdio_write(void* device, mdio_kind kind, uint32_t phy, uint32_t address, uint32_t value) {
    if (const uint32_t mask = value >> 16) {
        uint32_t current;
        if (mdio_read(device, kind, phy, address, current) != 0) return -1;
        value = (value & mask) | (current & ~mask);
    }
    const uint32_t words[4] = {mdio_target(phy, address), value << 16, 1};
    return transact(device_in(device), {mdio_command, kind.write_address, words});
}

constexpr uint32_t memory_command(uint8_t bytes) { return uint32_t{bytes} << 8 | 1; }
constexpr size_t dwords_in(uint8_t bytes) { return (bytes + 3u) / 4; }

int transact_memory(lm_device& device, const transaction& step) {
    const host::critical_section until_access_is_off;
    const int status = pm_intf_mac_reg_write(device, memory_access, 1) == 0 ? transact(device, step) : -1;
    return pm_intf_mac_reg_write(device, memory_access, 0) != 0 ? -1 : status;
}

struct memory {
    uint32_t block;
    uint8_t entry_bytes;

    uint32_t address_word(uint32_t entry) const { return block << 26 | entry; }
};
constexpr memory memories[] = {{0, 8},  {2, 16}, {3, 12}, {4, 8},   {5, 12},  {6, 12},
                               {7, 12}, {8, 12}, {9, 12}, {10, 12}, {11, 36}, {12, 12}};

std::optional<uint16_t> pm_intf_miim_access(lm_device& device, uint32_t clause, uint32_t command) {
    if (is_stalled(device)) return {};

    lm_reg_wr(device, mii_control, clause);
    lm_reg_wr(device, mii_command, mii_running | command);
    if (chip::poll(device, mii_command, mii_running, 0, mii_wait))
        return static_cast<uint16_t>(lm_reg_rd(device, mii_command));

    time_out(device, "MII cycle timed out");
    return {};
}

// PART is the register's number for an access by clause 22, and the number of the PHY's device (MMD) for clause 45.
constexpr uint32_t mii_target(uint8_t phy, uint16_t part) { return (phy & 31u) << 21 | (part & 31u) << 16; }

std::optional<uint16_t> clause45_access(lm_device& device, uint32_t target, uint16_t reg, uint32_t command) {
    if (!pm_intf_miim_access(device, clause45, mii_address | target | reg)) return {};
    return pm_intf_miim_access(device, clause45, target | command);
}

}

sequence::sequence(lm_device& function) : device(function) { state_of(device).accesses = state::in_sequence; }
sequence::~sequence() { state_of(device).accesses = state::single; }
bool sequence::ok() const { return !is_stalled(device); }

int pm_intf_mac_reg_read(lm_device& device, pm_register reg, uint64_t& value) {
    uint32_t halves[2];
    const transaction step = {pm_register_command, reg.address(), {}, halves};
    const bool single = state_of(device).accesses == state::single;
    if ((single ? transact_quietly(device, step) : transact(device, step)) != 0) return -1;

    value = uint64_t{halves[1]} << 32 | halves[0];
    return 0;
}

int pm_intf_mac_reg_write(lm_device& device, pm_register reg, uint64_t value) {
    const uint32_t halves[] = {static_cast<uint32_t>(value), static_cast<uint32_t>(value >> 32)};
    return transact(device, {pm_register_command, reg.address(), halves});
}

int pm_intf_sbus_read(lm_device& device, uint32_t address, uint32_t* dwords, uint8_t bytes) {
    return transact_memory(device, {memory_command(bytes), address, {}, {dwords, dwords_in(bytes)}});
}

int pm_intf_sbus_write(lm_device& device, uint32_t address, const uint32_t* dwords, uint8_t bytes) {
    return transact_memory(device, {memory_command(bytes), address, {dwords, dwords_in(bytes)}});
}

int pm_intf_bus_read(void* device, uint32_t phy, uint32_t address, uint32_t& value) {
    return mdio_read(device, plain_mdio, phy, address, value);
}

int pm_intf_bus_write(void* device, uint32_t phy, uint32_t address, uint32_t value) {
    return mdio_write(device, plain_mdio, phy, address, value);
}

int pm_intf_bus_read_ext(void* device, uint32_t phy, uint32_t address, uint32_t& value) {
    return mdio_read(device, ext_mdio, phy, address, value);
}

int pm_intf_bus_write_ext(void* device, uint32_t phy, uint32_t address, uint32_t value) {
    return mdio_write(device, ext_mdio, phy, address, value);
}

int pm_intf_bus_mem_read(void* device, uint32_t index, uint32_t address, uint32_t* dwords) {
    if (index >= std::size(memories)) return -1;
    const memory& which = memories[index];
    return pm_intf_sbus_read(device_in(device), which.address_word(address), dwords, which.entry_bytes);
}

int pm_intf_bus_mem_write(void* device, uint32_t index, uint32_t address, const uint32_t* dwords) {
    if (index >= std::size(memories)) return -1;
    const memory& which = memories[index];
    return pm_intf_sbus_write(device_in(device), which.address_word(address), dwords, which.entry_bytes);
}

uint16_t pm_intf_miim_c22_read(lm_device& device, uint8_t phy, uint16_t reg) {
    return pm_intf_miim_access(device, clause22, mii_read | mii_target(phy, reg)).value_or(no_phy);
}

uint16_t pm_intf_miim_c45_read(lm_device& device, uint8_t phy, uint8_t mmd, uint16_t reg) {
    return clause45_access(device, mii_target(phy, mmd), reg, mii_read).value_or(no_phy);
}

int pm_intf_miim_c22_write(lm_device& device, uint8_t phy, uint16_t reg, uint16_t value) {
    return pm_intf_miim_access(device, clause22, mii_write | mii_target(phy, reg) | value) ? 0 : -1;
}

int pm_intf_miim_c45_write(lm_device& device, uint8_t phy, uint8_t mmd, uint16_t reg, uint16_t value) {
    return clause45_access(device, mii_target(phy, mmd), reg, mii_write | value) ? 0 : -1;
}

int pm_intf_miim_c45_write_ports(lm_device& device, uint8_t first_phy, uint8_t mmd, uint16_t reg, uint16_t value,
                                 uint8_t count) {
    for (uint8_t i = 0; i < count; ++i) {
        if (pm_intf_miim_c45_write(device, static_cast<uint8_t>(first_phy + i), mmd, reg, value) != 0) return -1;
    }
    return 0;
}
