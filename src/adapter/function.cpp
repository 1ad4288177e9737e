#include "adapter/board.h"
#include "adapter/chip.h"
#include "adapter/config_space.h"
#include "formats/hwrm.h"
#include <cstring>

namespace adapter {

namespace {

constexpr uint8_t bus = 0x3B;
constexpr uint32_t page = 0x1000, config_in_registers = 0x400; // the first registers are the function's configuration
constexpr uint32_t takes_address = 0x400;                      // the mode in which the data is an address

class Bridge : public platform::PciFunction {
public:
    platform::Location location() const override { return {}; }
    int config_read(uint32_t offset, int width, uint32_t& value) override { return config.read(offset, width, value); }
    int config_write(uint32_t offset, int width, uint32_t value) override { return config.write(offset, width, value); }
    int bar_read(int, uint64_t, int, uint64_t&) override { return -1; }
    int bar_write(int, uint64_t, int, uint64_t) override { return -1; }

private:
    ConfigSpace config = host_bridge();
};

constexpr platform::Location location_of(uint8_t number) {
    return {0, bus, static_cast<uint8_t>(number / 8), static_cast<uint8_t>(number % 8)};
}

class Function : public platform::PciFunction {
public:
    Function(Chip& board, uint8_t place, const ConfigSpace& space) : config(space), chip(board), number(place) {}

    platform::Location location() const override { return location_of(number); }
    int config_read(uint32_t offset, int width, uint32_t& value) override;
    int config_write(uint32_t offset, int width, uint32_t value) override;
    int bar_read(int bar, uint64_t offset, int width, uint64_t& value) override;
    int bar_write(int bar, uint64_t offset, int width, uint64_t value) override;
    void raise(uint32_t vector);

    ConfigSpace config;
    const Function* parent = nullptr; // of a virtual function
    uint16_t vf_index = 0;

private:
    access next_access();
    bool reaches(int bar, uint64_t offset, int width) const;
    uint32_t read_dword(int bar, uint32_t offset);
    void write_dword(int bar, uint32_t offset, uint32_t value);
    void fetch_vpd();
    uint32_t window_address(uint32_t offset) const;
    uint32_t read_register(uint32_t address);
    void write_register(uint32_t address, uint32_t value);

    Chip& chip;
    const uint8_t number;                     // device * 8 + function; the firmware knows the function by it
    std::array<uint32_t, page / 4> control{}; // BAR 0 below its windows
    std::array<uint32_t, 48 * 4> msix{};      // for each vector an address of two words, data, and a mask
    uint32_t indirect_address = 0;
};

int Function::config_read(uint32_t offset, int width, uint32_t& value) {
    const access answer = next_access();
    if (answer == access::fails || config.read(offset, width, value) != 0) return -1;

    const uint32_t* const unmapped = chip.faults.find(fault::unmapped);
    if (answer == access::all_ones) {
        value = ~0u >> (32 - width * 8);
    } else if (offset == window_data && width == 4) {
        value = read_register(indirect_address);
    } else if (unmapped && (offset - 0x10) / 8 == *unmapped) {
        value = 0;
    }
    return 0;
}

int Function::config_write(uint32_t offset, int width, uint32_t value) {
    const access answer = next_access();
    if (answer != access::works) return answer == access::fails ? -1 : 0;

    if (offset != window_data || width != 4) {
        const int status = config.write(offset, width, value);
        if (offset / 4 == vpd_capability / 4) fetch_vpd();
        return status;
    }

    if (config.words[window_mode / 4] == takes_address) {
        indirect_address = value;
    } else {
        write_register(indirect_address, value);
    }
    return 0;
}

// The VPD is read by its address; the capability's top bit tells that the data is there.
void Function::fetch_vpd() {
    constexpr uint32_t ready = 0x80000000, revision = 4;

    uint32_t& control_word = config.words[vpd_capability / 4];
    uint32_t& data = config.words[vpd_capability / 4 + 1];
    const size_t at = revision + (control_word >> 16 & 0x7FFC);
    const nvm_dir_entry_t* const item = chip.nvram.find_item(NVM_TYPE_VPD, 0);
    data = 0;
    if (item && at + 4 <= item->data_length) std::memcpy(&data, &chip.nvram.data(*item)[at], 4);
    control_word |= ready;
}

int Function::bar_read(int bar, uint64_t offset, int width, uint64_t& value) {
    const access answer = next_access();
    if (answer == access::fails || !reaches(bar, offset, width)) return -1;

    const uint64_t mask = ~uint64_t{0} >> (64 - width * 8);
    const auto at = static_cast<uint32_t>(offset);
    if (answer == access::all_ones) {
        value = mask;
    } else if (width == 8) {
        value = read_dword(bar, at);
        value |= uint64_t{read_dword(bar, at + 4)} << 32;
    } else {
        value = read_dword(bar, at & ~3u) >> at % 4 * 8 & mask;
    }
    return 0;
}

int Function::bar_write(int bar, uint64_t offset, int width, uint64_t value) {
    const access answer = next_access();
    if (answer == access::fails || !reaches(bar, offset, width)) return -1;
    if (answer == access::all_ones) return 0;

    const auto at = static_cast<uint32_t>(offset);
    const auto low = static_cast<uint32_t>(value);
    if (width >= 4) {
        write_dword(bar, at, low);
        if (width == 8) write_dword(bar, at + 4, static_cast<uint32_t>(value >> 32));
        return 0;
    }
    const uint32_t shift = at % 4 * 8, mask = ((1u << width * 8) - 1) << shift;
    write_dword(bar, at & ~3u, (read_dword(bar, at & ~3u) & ~mask) | (low << shift & mask));
    return 0;
}

void Function::raise(uint32_t vector) {
    constexpr uint32_t enabled = 0x80000000, all_masked = 0x40000000, masked = 1;

    const uint32_t state = config.words[msix_capability / 4];
    if (next_access() != access::works || !(state & enabled) || state & all_masked) return;

    const uint32_t* const entry = &msix.at(vector * 4);
    if (entry[3] & masked) return;
    const auto target = chip.memory.at(uint64_t{entry[1]} << 32 | entry[0], 4);
    if (!target.empty()) std::memcpy(target.data(), &entry[2], 4);
}

access Function::next_access() {
    if (parent) {
        const auto& words = parent->config.words;
        const bool enabled = words[sriov_control / 4] & 1 && vf_index < words[sriov_num_vfs / 4];
        if (!enabled) return access::all_ones;
    }
    return chip.faults.none() ? access::works : chip.faults.next_access();
}

bool Function::reaches(int bar, uint64_t offset, int width) const {
    if (bar < 0 || bar > 2 || (width != 1 && width != 2 && width != 4 && width != 8)) return false;
    const uint32_t* const unmapped = chip.faults.find(fault::unmapped);
    if (unmapped && *unmapped == static_cast<uint32_t>(bar)) return false;

    const uint32_t size = parent ? vf_bar_size : bar_sizes[bar];
    return offset < size && (offset & static_cast<uint32_t>(width - 1)) == 0;
}

uint32_t Function::read_dword(int bar, uint32_t offset) {
    if (bar == 2 && offset < sizeof msix) return msix[offset / 4];
    if (bar != 0) return 0;
    if (offset < page) return control[offset / 4];
    return offset < 16 * page ? read_register(window_address(offset)) : 0;
}

void Function::write_dword(int bar, uint32_t offset, uint32_t value) {
    if (bar == 2 && offset < sizeof msix) msix[offset / 4] = value;
    if (bar != 0 || offset >= 16 * page) return;
    if (offset >= page) return write_register(window_address(offset), value);

    control[offset / 4] = value;
    if (offset == hwrm_doorbell && value == 1)
        chip.firmware.request(number, std::as_bytes(std::span(control)).subspan<hwrm_window, hwrm_window_size>());
}

// Window n shows its page at n * 4 KiB; BAR 0 has a register for each.
uint32_t Function::window_address(uint32_t offset) const {
    return control[(chip.model.window_base + offset / page * 4) / 4] / page * page + offset % page;
}

uint32_t Function::read_register(uint32_t address) {
    return address < config_in_registers ? config.words[address / 4] : chip.read_register(address);
}

void Function::write_register(uint32_t address, uint32_t value) {
    if (address < config_in_registers) {
        config.write(address & ~3u, 4, value);
    } else {
        chip.write_register(address, value);
    }
}

}

void raise_vector(platform::PciFunction& function, uint32_t vector) {
    if (auto* const ours = dynamic_cast<Function*>(&function)) ours->raise(vector);
}

void add_functions(Chip& chip, platform::Host& host) {
    const Model& model = chip.model;
    for (uint8_t number = 0; number < model.functions; ++number) {
        auto function = std::make_unique<Function>(chip, number, physical_function(model, number));
        const Function* const parent = function.get();
        host.functions.push_back(std::move(function));

        for (uint8_t vf = 0; vf < model.vfs; ++vf) {
            const auto place = static_cast<uint8_t>(first_vf(model, number) + vf);
            auto child = std::make_unique<Function>(chip, place, virtual_function(model));
            child->parent = parent;
            child->vf_index = vf;
            host.functions.push_back(std::move(child));
        }
    }
}

void add_bridge(platform::Host& host) { host.functions.push_back(std::make_unique<Bridge>()); }

}
