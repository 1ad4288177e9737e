#include "adapter/chip.h"
#include "formats/requests/debug_requests.h"
#include <algorithm>

namespace adapter {

namespace {

constexpr uint32_t page = 0x1000, windows_end = 16 * page;    // the windows in BAR 0
constexpr uint32_t firmware_status = 0x520, healthy = 0x8000; // a register in BAR 0
constexpr uint32_t link_speed = 0xF0000, retrain = 0x20;      // bits of link_state
constexpr uint32_t vfs_on = 1;                                // a bit of sriov_control

const Fault fixed_link{"pcie=GENERATION", "the PCIe link always runs at this generation"};
const Fault dead_port{"port=N", "function N (from 0) is found on the bus, but its registers read as all ones"};

class Bridge : public platform::PciFunction {
public:
    Bridge(platform::Location place, const ConfigSpace& contents) : where(place), config(contents) {}

    platform::Location location() const override { return where; }
    int config_read(uint32_t offset, int width, uint32_t& value) override { return config.read(offset, width, value); }
    int config_write(uint32_t offset, int width, uint32_t value) override { return config.write(offset, width, value); }
    int bar_read(int, uint64_t, int, uint64_t&) override { return -1; }
    int bar_write(int, uint64_t, int, uint64_t) override { return -1; }

protected:
    const platform::Location where;
    ConfigSpace config;
};

uint32_t with_speed(uint32_t state, uint32_t generation) { return (state & ~link_speed) | generation << 16; }

// The root port: the PCI bridge of the host to which the adapter is connected. It can train the PCIe link again. The
// link then runs at the speed that the root port asks for, or at the adapter's highest speed if that is lower.
class RootPort : public Bridge {
public:
    RootPort(Chip& board, platform::Location place, uint8_t bus, uint32_t start)
        : Bridge(place, root_port(board.model, bus, start)), chip(board) {}

    int config_write(uint32_t offset, int width, uint32_t value) override {
        const int status = config.write(offset, width, value);
        uint32_t& state = config.at(port_link_state);
        if (!(state & retrain)) return status;

        const uint32_t speed = std::clamp<uint32_t>(config.at(port_link_target) & 0xF, 1, chip.model.link_speed);
        state = with_speed(state & ~retrain, speed);
        for (auto& [number, function] : chip.functions) {
            if (!function.parent) function.config.at(link_state) = with_speed(function.config.at(link_state), speed);
        }
        return status;
    }

private:
    Chip& chip;
};

// Whether the fault named `unmapped` applies to this PCI function. The fault applies to all functions, unless the fault
// named `port` selects one of them.
bool lacks_address(const Chip& chip, const Function& function) {
    const uint32_t* const port = chip.faults.find(dead_port);
    const auto only = port ? chip.functions.find(*port) : chip.functions.end();
    return only == chip.functions.end() || &only->second == &function;
}

bool is_unmapped(const Chip& chip, const Function& function, uint32_t bar) {
    const uint32_t* const unmapped = chip.faults.find(fault::unmapped);
    return unmapped && *unmapped == bar && lacks_address(chip, function);
}

// Returns the PCI address of a BAR, or 0 if the BAR has no address. The BARs of all virtual functions follow
// each other, and the physical function knows the address of the first one.
uint64_t address_of(const Function& function, int bar) {
    const uint32_t offset = static_cast<uint32_t>(bar) * pci_cfg::bar_stride;
    const ConfigSpace& config = function.parent ? function.parent->config : function.config;
    const uint32_t place = offset + (function.parent ? sriov_first_bar : pci_cfg::bars);
    const uint64_t address = pci_cfg::bar_address(config.at(place), config.at(place + 4));
    return address ? address + function.vf_index * vf_bar_size : 0;
}

uint32_t size_of(const Function& function, int bar) { return function.parent ? vf_bar_size : bar_sizes[bar]; }

Access next_access(Chip& chip, const Function& function) {
    if (function.parent) {
        const ConfigSpace& config = function.parent->config;
        const bool enabled = config.at(sriov_control) & vfs_on && function.vf_index < config.at(sriov_num_vfs);
        if (!enabled) return Access::all_ones;
    }
    if (!chip.on_bus) return Access::all_ones;
    return chip.faults.none() ? Access::works : chip.faults.next_access();
}

// A PCI function of the adapter, as the host reaches it.
class Endpoint : public platform::PciFunction {
public:
    Endpoint(Chip& board, platform::Location slot, uint8_t place)
        : chip(board), where{slot.segment, slot.bus, static_cast<uint8_t>(place / 8), static_cast<uint8_t>(place % 8)},
          number(place),
          self(board.functions.at(place)), given{address_of(self, register_bar), address_of(self, doorbell_bar),
                                                 address_of(self, msix_bar)} {}

    platform::Location location() const override { return where; }
    int config_read(uint32_t offset, int width, uint32_t& value) override;
    int config_write(uint32_t offset, int width, uint32_t value) override;
    int bar_read(int bar, uint64_t offset, int width, uint64_t& value) override;
    int bar_write(int bar, uint64_t offset, int width, uint64_t value) override;

private:
    bool has_address(int bar) const;
    bool reaches(int bar, uint64_t offset, int width) const;
    uint32_t read_dword(int bar, uint32_t offset);
    void write_dword(int bar, uint32_t offset, uint32_t value);
    void write_register(uint32_t address, uint32_t value);
    void fetch_vpd();
    void remove_vfs();
    uint32_t window_address(uint32_t offset) const;

    Chip& chip;
    const platform::Location where;
    const uint8_t number;
    Function& self;
    const uint64_t given[pci_cfg::bar_count]; // the host uses the BARs at these addresses
};

int Endpoint::config_read(uint32_t offset, int width, uint32_t& value) {
    const Access answer = next_access(chip, self);
    if (answer == Access::fails || self.config.read(offset, width, value) != 0) return -1;

    if (answer == Access::all_ones) {
        value = part_of(~0u, offset, width);
    } else if (offset == window_data && width == 4) {
        value = read_dword(register_bar, self.config.at(window_offset));
    } else {
        value = part_of(chip.config_word(self, offset), offset, width);
    }
    return 0;
}

int Endpoint::config_write(uint32_t offset, int width, uint32_t value) {
    const Access answer = next_access(chip, self);
    if (answer != Access::works) return answer == Access::fails ? -1 : 0;

    if (offset == window_data && width == 4) {
        write_dword(register_bar, self.config.at(window_offset), value);
        return 0;
    }
    const uint32_t vfs_before = self.config.at(sriov_control) & vfs_on;
    if (vfs_before && offset / 4 == sriov_num_vfs / 4) return 0; // the number of VFs can't change while they are on
    const int status = self.config.write(offset, width, value);
    if (offset / 4 == vpd_capability / 4) fetch_vpd();
    if (vfs_before && !(self.config.at(sriov_control) & vfs_on)) remove_vfs();
    return status;
}

// Removes the virtual functions. The configuration space still shows them as enabled for up to 0.9 s.
void Endpoint::remove_vfs() {
    constexpr uint64_t longest_ns = 900'000'000;
    uint32_t& control = self.config.at(sriov_control);
    control |= vfs_on;
    chip.later(chip.duration(0, longest_ns), [&control] { control &= ~vfs_on; });
}

// Reads four bytes of the VPD for the host, which has written their address into the VPD capability. The capability's
// top bit then tells the host that the data is ready.
void Endpoint::fetch_vpd() {
    constexpr uint32_t vpd_data = vpd_capability + 4, ready = 0x80000000;
    constexpr uint32_t revision = 4; // the NVRAM's VPD item begins with four bytes that aren't part of the VPD

    uint32_t& control_word = self.config.at(vpd_capability);
    const size_t at = revision + (control_word >> 16 & 0x7FFC);
    const nvm_dir_entry_t* const item = chip.nvram.find_item(NVM_TYPE_VPD, 0);
    self.config.at(vpd_data) = item ? formats::get<uint32_t>(chip.nvram.data(*item), at) : 0;
    control_word |= ready;
}

int Endpoint::bar_read(int bar, uint64_t offset, int width, uint64_t& value) {
    const Access answer = next_access(chip, self);
    if (answer == Access::fails || !reaches(bar, offset, width)) return -1;

    const auto at = static_cast<uint32_t>(offset);
    if (answer == Access::all_ones || !has_address(bar)) {
        value = ~uint64_t{0} >> (64 - width * 8);
    } else if (width == 8) {
        value = read_dword(bar, at);
        value |= uint64_t{read_dword(bar, at + 4)} << 32;
    } else {
        value = part_of(read_dword(bar, at & ~3u), at, width);
    }
    return 0;
}

int Endpoint::bar_write(int bar, uint64_t offset, int width, uint64_t value) {
    const Access answer = next_access(chip, self);
    if (answer == Access::fails || !reaches(bar, offset, width)) return -1;
    if (answer == Access::all_ones || !has_address(bar)) return 0;

    const auto at = static_cast<uint32_t>(offset);
    const auto low = static_cast<uint32_t>(value);
    if (width >= 4) {
        write_dword(bar, at, low);
        if (width == 8) write_dword(bar, at + 4, static_cast<uint32_t>(value >> 32));
        return 0;
    }
    const uint32_t mask = mask_at(at, width);
    write_dword(bar, at & ~3u, (read_dword(bar, at & ~3u) & ~mask) | (low << at % 4 * 8 & mask));
    return 0;
}

bool Endpoint::has_address(int bar) const {
    if (self.parent) return true;
    if (const uint32_t* const dead = chip.faults.find(dead_port); dead && *dead == number) return false;
    return self.config.at(pci_cfg::command) & pci_cfg::memory_space && address_of(self, bar) == given[bar];
}

bool Endpoint::reaches(int bar, uint64_t offset, int width) const {
    if (bar < register_bar || bar > msix_bar || is_unmapped(chip, self, static_cast<uint32_t>(bar))) return false;
    if (width != 1 && width != 2 && width != 4 && width != 8) return false;

    return offset < size_of(self, bar) && (offset & static_cast<uint32_t>(width - 1)) == 0;
}

uint32_t Endpoint::read_dword(int bar, uint32_t offset) {
    if (bar == msix_bar) return formats::get<uint32_t>(formats::bytes_of(self.msix), offset);
    if (bar != register_bar) return 0;
    if (offset == firmware_status) return chip.firmware.runs() ? healthy : 0;
    if (offset < page) return self.control[offset / 4];
    return offset < windows_end ? chip.registers.read(window_address(offset)) : 0;
}

void Endpoint::write_dword(int bar, uint32_t offset, uint32_t value) {
    if (bar == msix_bar) formats::put(formats::bytes_of(self.msix), offset, value);
    if (bar == doorbell_bar) chip.doorbell(number, offset, value);
    if (bar != register_bar || offset >= windows_end) return;
    if (offset >= page) return write_register(window_address(offset), value);

    self.control[offset / 4] = value;
    if (value != 1) return;

    const auto window = [this](uint32_t start) { return formats::get<Window>(formats::bytes_of(self.control), start); };
    if (offset == hwrm_doorbell) chip.firmware.request(number, window(hwrm_window));
    if (offset == hwrm_dbg_doorbell) chip.firmware.request(number, window(hwrm_dbg_window), true);
    if (offset == hwrm_kong_doorbell && !chip.model.has_dazorez()) chip.kong.request(number, window(hwrm_kong_window));
}

void Endpoint::write_register(uint32_t address, uint32_t value) {
    constexpr uint32_t protection = 0x261600, open_to_host = 0x10;
    const bool guarded =
        std::ranges::any_of(chip.guarded, [&](const auto& range) { return address - range.start < range.size; });
    if (!guarded || chip.registers.read(protection) & open_to_host) chip.registers.write(address, value);
}

// Returns the address of the register that the host reaches at an offset in BAR 0. After its first 4 KiB, BAR 0 has 15
// windows of 4 KiB. Each of them shows one page of the chip's registers, and a register for each window chooses that
// page.
uint32_t Endpoint::window_address(uint32_t offset) const {
    return self.control[(chip.model.window_base + offset / page * 4) / 4] / page * page + offset % page;
}

}

uint32_t Chip::config_word(const Function& function, uint32_t offset) const {
    const uint32_t* const generation = faults.find(fixed_link);
    if (is_unmapped(*this, function, (offset - pci_cfg::bars) / pci_cfg::bar_stride)) return 0;

    const uint32_t word = function.config.at(offset);
    return generation && offset / 4 == link_state / 4 ? with_speed(word, *generation) : word;
}

std::span<uint8_t> Chip::host_memory(uint64_t address, uint64_t size) const {
    const bool is_master = std::ranges::any_of(functions, [](const auto& numbered) {
        return numbered.second.config.at(pci_cfg::command) & pci_cfg::bus_master;
    });
    return is_master ? memory.at(address, size) : std::span<uint8_t>();
}

void Chip::raise(uint8_t number, uint32_t vector) {
    constexpr uint32_t enabled = 0x80000000, all_masked = 0x40000000, masked = 1;

    const Function& function = functions.at(number);
    const uint32_t state = function.config.at(msix_capability);
    if (next_access(*this, function) != Access::works || !(state & enabled) || state & all_masked) return;
    if (vector >= function.msix.size()) return;

    const MsixVector& entry = function.msix[vector];
    if (entry.control & masked) return;
    formats::put(host_memory(uint64_t{entry.address_high} << 32 | entry.address_low, 4), 0, entry.data);
}

bool access_memory(Chip& chip, uint64_t address, int width, uint64_t& value, bool writes) {
    for (const auto& [number, function] : chip.functions) {
        for (int bar = register_bar; bar <= msix_bar; ++bar) {
            const uint64_t start = address_of(function, bar);
            if (start == 0 || address - start >= size_of(function, bar)) continue;

            Endpoint found(chip, {}, static_cast<uint8_t>(number));
            return (writes ? found.bar_write(bar, address - start, width, value)
                           : found.bar_read(bar, address - start, width, value)) == 0;
        }
    }
    return false;
}

void add_functions(Chip& chip, Functions& host, platform::Location slot, uint32_t start) {
    const Model& model = chip.model;
    for (uint8_t number = 0; number < model.functions; ++number) {
        const Function& parent = chip.functions[number] = {physical_function(model, number, start)};
        host.push_back(std::make_unique<Endpoint>(chip, slot, number));

        for (uint8_t vf = 0; vf < model.vfs; ++vf) {
            const auto place = static_cast<uint8_t>(model.first_vf(number) + vf);
            chip.functions[place] = {virtual_function(model), &parent, vf};
            host.push_back(std::make_unique<Endpoint>(chip, slot, place));
        }
    }
}

void add_root_port(Chip& chip, Functions& host, platform::Location port, uint8_t bus, uint32_t start) {
    host.push_back(std::make_unique<RootPort>(chip, port, bus, start));
}

void add_bridge(Functions& host) { host.push_back(std::make_unique<Bridge>(platform::Location{}, host_bridge())); }

}
