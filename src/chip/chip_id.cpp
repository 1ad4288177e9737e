#include "chip/chip_id.h"
#include "formats/maker.h"

namespace {

constexpr uint32_t GRC_CHIP_NUM = 0x260048, GRC_CHIP_REV = 0x26004C, GRC_CHIP_METAL = 0x260050;

struct release {
    uint32_t platform, major, minor; // platform 0: a real chip, 1 an FPGA, 2 an emulation
};

uint32_t compose_chip_id(lm_device& device, release made) {
    constexpr uint32_t no_metal_id = 0xD730;

    const uint32_t number = lm_reg_rd(device, GRC_CHIP_NUM) & 0xFFFF, id = number << 16;
    const bool early = made.major == 4 && made.minor != 5;
    switch (made.platform) {
    case 0: {
        const uint32_t revision = lm_reg_rd(device, GRC_CHIP_REV) & 0xF;
        const uint32_t metal = number == no_metal_id ? 0 : lm_reg_rd(device, GRC_CHIP_METAL) & 0xFF;
        return id | revision << 12 | metal << 4;
    }
    case 1: return id | (early ? 0xD000 : 0xF000);
    case 2: return id | (early ? 0xC000 : 0xE000);
    default: {
        chip::trace(device, trace_error, "Universal emulation platform, not handled.\n");
        return id;
    }
    }
}

void identify_early_platform(lm_device& device, release made) {
    if (made.major == 4) {
        device.driver_flag |= chip::p4;
        if (made.minor == 4) device.driver_flag |= chip::nimbra_rev1;
        if (made.minor == 7) device.driver_flag |= chip::p45 | chip::skarrow_rev1;
    }
    chip::trace(device, trace_error, "#lm_update_chip_cfg_id/%d: driver_flag=0x%x\n", __LINE__, device.driver_flag);
}

void identify_platform(lm_device& device, release made) {
    const bool emulation = chip::is_emulation(device.chip_id);
    if (made.major == 5) {
        device.chip_cfg_id = made.minor == 9 ? (emulation ? 1 : 12) : made.minor == 8 ? 8 : 6;
        device.driver_flag |= chip::release_5 | chip::p4;
        if (made.minor == 9) device.driver_flag |= chip::skarrow2;
    } else if (made.major == 4) { // with minor 5: the others are early platforms
        device.chip_cfg_id = 4;
        device.driver_flag |= chip::p45 | chip::p4;
    } else {
        device.chip_cfg_id = 2;
        if (made.major == 3 && made.minor >= 5) device.driver_flag |= chip::p35;
    }
}

void identify_chip(lm_device& device) {
    const bool first_revision = chip::revision(device.chip_id) == 1;
    device.driver_flag |= chip::real_silicon;
    if (lm_is_nimbra_b(device)) device.chip_cfg_id = 3;
    if (lm_is_nimbra_a(device)) {
        device.chip_cfg_id = 0;
        device.driver_flag |= chip::p4;
        if (first_revision) device.driver_flag |= chip::nimbra_rev1;
    }
    if (lm_is_skarrow(device)) {
        device.chip_cfg_id = 5;
        device.driver_flag |= chip::p45 | chip::p4;
        if (first_revision) device.driver_flag |= chip::skarrow_rev1;
    }
    if (lm_is_tavik(device)) {
        device.chip_cfg_id = 7;
        device.driver_flag |= chip::release_5 | chip::tavik | chip::p4;
    }
    if (lm_is_quillet(device)) device.chip_cfg_id = 9;
}

bool is_of(const lm_device& device, maker::chip chip) {
    const maker::part* const part = maker::find_part(static_cast<uint16_t>(device.chip_id >> 16));
    return part && part->chip == chip;
}

}

void lm_update_chip_cfg_id(lm_device& device) {
    const uint32_t id = lm_reg_rd(device, GRC_EMULATION_RELEASE_ID);
    const release made = {id >> 28, id >> 16 & 0xF, id & 0x3FF};
    device.chip_id = compose_chip_id(device, made);

    switch (chip::revision(device.chip_id)) {
    case 0xC:
    case 0xD: identify_early_platform(device, made); break;
    case 0xE:
    case 0xF: identify_platform(device, made); break;
    default:
        if (made.platform == 0) identify_chip(device);
    }
}

bool lm_is_nimbra_a(const lm_device& device) { return is_of(device, maker::chip::nimbra_a); }
bool lm_is_nimbra_b(const lm_device& device) { return is_of(device, maker::chip::nimbra_b); }
bool lm_is_skarrow(const lm_device& device) { return is_of(device, maker::chip::skarrow); }
bool lm_is_tavik(const lm_device& device) { return is_of(device, maker::chip::tavik); }
bool lm_is_quillet(const lm_device& device) { return is_of(device, maker::chip::quillet); }
