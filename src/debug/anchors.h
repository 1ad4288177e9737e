// Finds the firmware's structures in the chip's memory. Every call searches again, so the result is right even after a
// reset of the firmware.
#pragma once
#include "debug/memory/views.h"
#include "formats/firmware/anchors.h"
#include <array>
#include <vector>

// Return the address of the header at which the firmware's shared data begins. The first function finds the header of
// the management firmware, the second one that of the SRT, a second firmware image on some chips. They return 0 if
// there is no header, or if it can't be read.
uint32_t cdbg_rodod_shmem_addr(debug::view from);
uint32_t cdbg_srt_shmem_addr(debug::view from);

namespace debug {

// The images of the firmware. CRT is the management firmware. SRT is a second image, which also runs on some chips.
enum class image { crt, srt };

struct region {
    uint32_t flags;
    image owner;
};

// The management firmware's shared memory, which leads to its data on ports, functions and temperatures.
struct management_memory {
    uint32_t address = 0;       // 0 if the firmware's header doesn't contain the address
    std::vector<uint8_t> bytes; // a copy of the structure mgmt_shmem; empty if there is none
};
management_memory find_management_memory();

}

// Return the first region of the firmware's memory map that contains the whole range of LENGTH bytes. The first
// function searches the regions of both images, the second one only those of the SRT.
std::optional<debug::region> cdbg_rodod_mem_region(uint32_t address, uint32_t length);
std::optional<debug::region> cdbg_srt_mem_region(uint32_t address, uint32_t length);
// Whether the image OWNER has a memory region that has all of FLAGS.
bool cdbg_mem_region_kind(uint32_t flags, debug::image owner);

// Reads where the firmware keeps its data on each management MAC. Returns 0, or 1 after a message. Only the chips with
// Dazorez processors have management MACs: on all others, this function returns 1 without a message.
int cdbg_mgmtmac_shmem_addrs(std::array<uint32_t, 4>& blocks);
// Finds the firmware's block of thermal data, and reads the first six dwords of it into THERMAL. ADDRESS is set to the
// block's address, or to 0 if there is no such block. Returns 0, or 1 if the firmware's memory can't be read.
int cdbg_mgmt_shmem_addr(std::array<uint32_t, 6>& thermal, uint32_t& address);
