#include "chip/chip_id.h"
#include "formats/maker.h"
#include "shell/print.h"

using chip::stand_in;

namespace {

struct release {
    stand_in platform;
    uint32_t major, minor;
};

release release_of(const chip::register_reader& read) {
    const uint32_t id = read(GRC_EMULATION_RELEASE_ID);
    return {chip::stand_in_of(id), id >> 16 & 0xF, id & 0x3FF};
}

uint32_t compose_chip_id(const chip::register_reader& read, release made) {
    const uint32_t number = read(GRC_CHIP_NUM) & 0xFFFF, id = number << 16;
    const bool early = made.major == 4 && made.minor != 5;
    switch (made.platform) {
    case stand_in::none: {
        const uint32_t revision = read(GRC_CHIP_REV) & 0xF;
        const uint32_t metal = maker::has(number, maker::no_metal_id) ? 0 : read(GRC_CHIP_METAL) & 0xFF;
        return id | revision << 12 | metal << 4;
    }
    case stand_in::fpga: return id | (early ? 0xD000 : 0xF000);
    case stand_in::emulation: return id | (early ? 0xC000 : 0xE000);
    default: return id;
    }
}

void identify_early_platform(chip::identity& found, release made) {
    if (made.major != 4) return;

    found.flags |= chip::p4;
    if (made.minor == 4) found.flags |= chip::nimbra_rev1;
    if (made.minor == 7) found.flags |= chip::p45 | chip::skarrow_rev1;
}

void identify_platform(chip::identity& found, release made) {
    if (made.major == 5) {
        found.cfg_id = made.minor == 8 ? chip_cfg::quillet_platform : chip_cfg::tavik_platform;
        found.flags |= chip::release_5 | chip::p4;
        if (made.minor == 9) {
            found.cfg_id = chip::is_emulation(found.id) ? chip_cfg::skarrow2 : chip_cfg::skarrow2_platform;
            found.flags |= chip::skarrow2;
        }
    } else if (made.major == 4) { // release 4.5: other releases 4 are early platforms
        found.cfg_id = chip_cfg::skarrow_platform;
        found.flags |= chip::p45 | chip::p4;
    } else {
        found.cfg_id = chip_cfg::nimbra_platform;
        if (made.major == 3 && made.minor >= 5) found.flags |= chip::p35;
    }
}

bool is_of(uint32_t chip_id, maker::chip chip) {
    const maker::part* const part = maker::find_part(chip_id >> 16);
    return part && part->chip == chip;
}

void identify_chip(chip::identity& found) {
    found.flags |= chip::real_silicon;
    const maker::part* const part = maker::find_part(found.id >> 16);
    if (!part) return;

    switch (part->chip) {
    case maker::chip::nimbra_a: found.cfg_id = chip_cfg::nimbra_a; break;
    case maker::chip::nimbra_b: found.cfg_id = chip_cfg::nimbra_b; break;
    case maker::chip::skarrow:
        found.cfg_id = chip_cfg::skarrow;
        found.flags |= chip::p45 | chip::p4;
        if (chip::revision(found.id) == 1) found.flags |= chip::skarrow_rev1;
        break;
    case maker::chip::tavik:
        found.cfg_id = chip_cfg::tavik;
        found.flags |= chip::release_5 | chip::tavik | chip::p4;
        break;
    case maker::chip::quillet: found.cfg_id = chip_cfg::quillet; break;
    }
}

}

chip::identity chip::identify(const register_reader& read, identity found) {
    const release made = release_of(read);
    found.id = compose_chip_id(read, made);
    found.platform = made.platform;
    if (is_early_platform(found.id)) {
        identify_early_platform(found, made);
    } else if (!is_real(found.id)) {
        identify_platform(found, made);
    } else if (made.platform == stand_in::none) {
        identify_chip(found);
    }
    return found;
}

std::string chip::caution_about(const lm_device& device) {
    const uint32_t number = device.chip_id >> 16;
    if (!(device.driver_flag & real_silicon))
        return "Caution: this chip reports that it is emulated. If it is a real chip, it is faulty, and can pass "
               "without all tests.\n";
    if (!maker::find_part(number))
        return format("Caution: unknown chip number 0x%04x. Until src/formats/maker.h has a row for this number, the "
                      "chip is treated as a Nimbra A, and can pass without all tests.\n",
                      number);
    return "";
}

void lm_update_chip_cfg_id(lm_device& device) {
    const auto read = [&device](uint32_t address) { return lm_reg_rd(device, address); };
    const chip::identity found = chip::identify(read, {device.chip_id, device.chip_cfg_id, device.driver_flag});
    device.chip_id = found.id;
    device.chip_cfg_id = found.cfg_id;
    device.driver_flag = found.flags;

    if (device.state == drv_state::found && chip::answers(device)) say("%s", chip::caution_about(device).c_str());
    if (found.platform > stand_in::emulation)
        chip::trace(device, trace_error, "Universal emulation platform, not handled.\n");
    if (chip::is_early_platform(found.id))
        chip::trace(device, trace_error, "#lm_update_chip_cfg_id/%d: driver_flag=0x%x\n", __LINE__, found.flags);
}

bool lm_is_nimbra_a(const lm_device& device) { return is_of(device.chip_id, maker::chip::nimbra_a); }
bool lm_is_nimbra_b(const lm_device& device) { return is_of(device.chip_id, maker::chip::nimbra_b); }
bool lm_is_skarrow(const lm_device& device) { return is_of(device.chip_id, maker::chip::skarrow); }
bool lm_is_tavik(const lm_device& device) { return is_of(device.chip_id, maker::chip::tavik); }
bool lm_is_quillet(const lm_device& device) { return is_of(device.chip_id, maker::chip::quillet); }
