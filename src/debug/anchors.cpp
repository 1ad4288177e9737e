#include "debug/anchors.h"
#include "debug/memory/access.h"
#include "formats/firmware/header.h"
#include "formats/firmware/management.h"
#include "shell/print.h"

using debug::image;
using debug::view;
using firmware::cfw_shmem;
using firmware::srt_host_shmem;

namespace {

// Lists the regions of memory that an image uses, and how each region may be accessed.
using memory_map = std::vector<firmware::mem_region>;

template <class Plain> bool read_into(view from, uint32_t address, Plain* records, size_t count = 1) {
    return hwrm_dbg_read_direct(address, from, {reinterpret_cast<uint32_t*>(records), count * sizeof(Plain) / 4}) == 0;
}

uint32_t find_header(view from, uint32_t anchor, uint32_t signature) {
    const uint32_t address = cdbg_read_dword(from, anchor);
    return address != 0 && cdbg_read_dword(from, address) == signature ? address : 0;
}

// Returns nothing if there is no valid map.
std::optional<memory_map> cdbg_read_mem_map(view from, uint32_t descriptor) {
    constexpr uint16_t most_regions = 16;

    firmware::mem_info info;
    if (!read_into(from, descriptor, &info) || info.signature != info.valid) return {};

    memory_map map(std::min(info.count, most_regions));
    if (!read_into(from, info.regions, map.data(), map.size())) return {};
    return map;
}

std::optional<memory_map> map_of(view from, uint32_t header, const firmware::member& pointer) {
    const uint32_t descriptor = header ? cdbg_read_dword(from, header + pointer.offset) : 0;
    return descriptor ? cdbg_read_mem_map(from, descriptor) : std::nullopt;
}

std::optional<memory_map> cdbg_rodod_mem_map(view from) {
    return map_of(from, cdbg_rodod_shmem_addr(from), cfw_shmem["mem_info_shmem_ptr"]);
}

std::optional<memory_map> cdbg_srt_mem_map(view from) {
    return map_of(from, cdbg_srt_shmem_addr(from), srt_host_shmem["mem_info_shmem_ptr"]);
}

const firmware::mem_region* cdbg_find_mem_region(const memory_map& map, uint32_t address, uint32_t length) {
    const auto found = std::ranges::find_if(map, [&](const auto& region) { return region.holds(address, length); });
    return found == map.end() ? nullptr : &*found;
}

// Whether an SRT image runs as well as the management firmware. A flag in the header of the management firmware says
// so.
bool cdbg_srt_present(view from) {
    constexpr uint32_t flags = cfw_shmem["flags"].offset, dual_image_build = 1 << 1;

    const uint32_t header = cdbg_rodod_shmem_addr(from);
    return header && cdbg_read_dword(from, header + flags / 4 * 4) >> flags % 4 * 8 & dual_image_build;
}

// Returns the address of the management firmware's shared memory, or 0 after a message.
uint32_t management_address(view from) {
    constexpr uint32_t pointer = cfw_shmem["mgmt_shmem_ptr"].offset;

    const uint32_t header = cdbg_rodod_shmem_addr(from), address = header ? cdbg_read_dword(from, header + pointer) : 0;
    if (!address) shell::print("Failed to get mgmt shmem address\n");
    return address;
}

}

uint32_t cdbg_rodod_shmem_addr(view from) { return find_header(from, firmware::rodod_anchor, cfw_shmem.signature()); }

uint32_t cdbg_srt_shmem_addr(view from) { return find_header(from, firmware::srt_anchor, srt_host_shmem.signature()); }

std::optional<debug::region> cdbg_rodod_mem_region(uint32_t address, uint32_t length) {
    const auto map = cdbg_rodod_mem_map(debug::firmware_view());
    if (!map) return {};
    if (const auto* const found = cdbg_find_mem_region(*map, address, length)) return {{found->flags, image::crt}};
    return cdbg_srt_mem_region(address, length);
}

std::optional<debug::region> cdbg_srt_mem_region(uint32_t address, uint32_t length) {
    const view from = debug::firmware_view();
    const auto map = cdbg_srt_present(from) ? cdbg_srt_mem_map(from) : std::nullopt;
    if (!map) return {};
    if (const auto* const found = cdbg_find_mem_region(*map, address, length)) return {{found->flags, image::srt}};
    return {};
}

bool cdbg_mem_region_kind(uint32_t flags, image owner) {
    const view from = debug::firmware_view();
    const auto map = owner == image::srt ? cdbg_srt_mem_map(from) : cdbg_rodod_mem_map(from);
    return map && std::ranges::any_of(*map, [&](const auto& region) { return (region.flags & flags) == flags; });
}

debug::management_memory debug::find_management_memory() {
    const view from = firmware_view();
    const uint32_t header = cdbg_rodod_shmem_addr(from);
    management_memory found{header ? fetch(from, header + cfw_shmem["mgmt_shmem_ptr"].offset) : 0};
    if (found.address && cdbg_addr_valid(from, found.address) &&
        fetch(from, found.address) == firmware::mgmt_shmem.signature())
        found.bytes = fetch_bytes(from, found.address, firmware::mgmt_shmem.size);
    return found;
}

int cdbg_mgmtmac_shmem_addrs(std::array<uint32_t, 4>& blocks) {
    const uint32_t management = chip_is_primate_family() ? management_address(view::primate) : 0;
    if (!management) return 1;
    if (read_into(view::primate, management + firmware::mgmt_shmem["mac_data"].offset, &blocks)) return 0;

    shell::print("Failed to get mgmt mac shmem addresses\n");
    return 1;
}

int cdbg_mgmt_shmem_addr(std::array<uint32_t, 6>& thermal, uint32_t& address) {
    const view from = debug::firmware_view();
    address = 0;
    const uint32_t management = management_address(from);
    if (!management) return 1;

    const uint32_t pointer = management + firmware::mgmt_shmem["thermal"].offset;
    uint32_t block = 0;
    if (!cdbg_addr_valid(from, pointer) || !read_into(from, pointer, &block)) {
        shell::print("Failed to get thermal shmem address\n");
        return 1;
    }
    if (!cdbg_addr_valid(from, block)) return 0;
    if (!read_into(from, block, &thermal)) return 1;
    if (thermal[0] == firmware::thermal_signature) address = block;
    return 0;
}
