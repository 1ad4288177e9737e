#include "device/vpd.h"
#include "device/access.h"
#include "formats/nvram/vpd.h"
#include "host/time.h"

namespace {

constexpr uint8_t vpd_capability = 3;
// The flag `ready` is the bit above the address.
constexpr uint32_t address_register = 2, data_register = 4, ready = 0x8000;

bool read_dword(uint32_t capability, uint32_t address, uint32_t& value) {
    constexpr int polls = 100;
    if (pcicfg_dut_write(capability + address_register, 2, address) != 0) return false;

    for (int poll = 0; poll < polls; ++poll, os_if_mdelay(1)) {
        uint32_t state = 0;
        if (pcicfg_dut_read(capability + address_register, 2, &state) != 0) return false;
        if (state & ready) return pcicfg_dut_read(capability + data_register, 4, &value) == 0;
    }
    return false;
}

bool read_whole(std::vector<uint8_t>& data, size_t size) {
    data.resize(size);
    return dg_read_vpd_pcicfg(data) == std::ssize(data);
}

}

int dg_read_vpd_pcicfg(std::span<uint8_t> data) {
    const uint8_t capability = pcicfg_dut_find_cap(vpd_capability);
    if (capability == 0) return -1;

    uint32_t done = 0, value;
    while (done < data.size() && done < ready && read_dword(capability, done, value)) {
        for (const uint8_t byte : formats::bytes_of(value)) {
            if (done < data.size()) data[done++] = byte;
        }
    }
    return static_cast<int>(done);
}

std::string dg_read_vpd_family_version() {
    constexpr size_t first_look = 128;
    std::vector<uint8_t> resources;
    if (!read_whole(resources, first_look)) return {};

    const size_t end = formats::vpd_read_only_end(resources);
    return end <= first_look || read_whole(resources, end) ? formats::vpd_family_version(resources) : "";
}
