// Reads the link's speed from the firmware's memory, for a port that the firmware controls.
#include "formats/firmware/anchors.h"
#include "formats/firmware/device.h"
#include "formats/firmware/header.h"
#include "formats/firmware/management.h"
#include "port/bring_up.h"

namespace {

using namespace firmware;

// Returns a 32-bit word of the firmware's memory, or 0 if it can't be read.
uint32_t read(lm_device& device, uint32_t address) {
    const uint32_t place = scratchpad_register(address), value = place != 0 ? lm_reg_rd(device, place) : 0;
    return value != UINT32_MAX ? value : 0;
}

uint32_t follow(lm_device& device, uint32_t record, uint32_t pointer) {
    return record != 0 ? read(device, record + pointer) : 0;
}

}

uint32_t port::firmware_link_speed(lm_device& device) {
    constexpr uint32_t flags = port_info["flags"].offset, speed = port_info["link_speed"].offset, is_up = 1 << 2;
    static_assert(flags == 2 && speed == 4);

    const uint32_t header = read(device, rodod_anchor);
    const uint32_t management = follow(device, header, cfw_shmem["mgmt_shmem_ptr"].offset);
    const uint32_t record = follow(device, management, mgmt_shmem["port_info"].at(device.port_num));
    const bool up = follow(device, record, 0) >> 16 & is_up;
    return up ? (follow(device, record, speed) & 0xFFFF) * 100 : 0;
}
