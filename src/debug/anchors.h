// Where the firmware's structures are. Each call looks again, so a reset of the firmware shows at once.
#pragma once
#include "debug/memory/views.h"
#include "formats/firmware/anchors.h"
#include <array>
#include <vector>

// Addresses of the headers of the two images; 0: none is there, or it can't be read.
uint32_t cdbg_rodod_shmem_addr(debug::view from);
uint32_t cdbg_srt_shmem_addr(debug::view from);
bool cdbg_srt_present(debug::view from);

namespace debug {

enum class image { crt, srt }; // the management firmware, and the one that runs beside it on some chips

using memory_map = std::vector<firmware::mem_region>;

struct region {
    uint32_t flags;
    image owner;
};

}

std::optional<debug::memory_map> cdbg_read_mem_map(debug::view from, uint32_t descriptor);
std::optional<debug::memory_map> cdbg_rodod_mem_map(debug::view from);
std::optional<debug::memory_map> cdbg_srt_mem_map(debug::view from);
const firmware::mem_region* cdbg_find_mem_region(const debug::memory_map& map, uint32_t address, uint32_t length);

// The first region that holds the whole range: of either image, or of the SRT.
std::optional<debug::region> cdbg_rodod_mem_region(uint32_t address, uint32_t length);
std::optional<debug::region> cdbg_srt_mem_region(uint32_t address, uint32_t length);
bool cdbg_mem_region_kind(uint32_t flags, debug::image owner); // whether it has a region with all these flags

// 0, or 1 after a message. The management MACs exist in the Dazorez family only: elsewhere 1 without a message.
int cdbg_mgmtmac_shmem_addrs(std::array<uint32_t, 4>& blocks);
int cdbg_mgmt_shmem_addr(std::array<uint32_t, 6>& thermal, uint32_t& address); // ADDRESS 0: there is no thermal block
