// Finds out which chip a PCI function belongs to, from the chip's identification registers.
#pragma once
#include "chip/lm_device.h"

inline constexpr uint32_t GRC_EMULATION_RELEASE_ID = 0x260040, GRC_COMPILE_ID = 0x260044, GRC_CHIP_NUM = 0x260048;
inline constexpr uint32_t GRC_CHIP_REV = 0x26004C, GRC_CHIP_METAL = 0x260050;

// Reads the identification registers, and sets the device's chip_id, chip_cfg_id and driver_flag.
void lm_update_chip_cfg_id(lm_device& device);

namespace chip {

// Properties of a chip, as bits of lm_device::driver_flag. p3, p4, p35 and p45 are generations of the blocks that
// receive and classify frames.
enum driver_flags : uint32_t {
    p3 = 0x2,
    // This bit is a setting, not a property of the chip. If it is set, the chip joins the received frames of a flow
    // (TPA).
    tpa_enabled = 0x4,
    p4 = 0x20,
    real_silicon = 0x40,
    p35 = 0x80,
    p45 = 0x100,
    a0 = 0x200, // the first version of the silicon
    nimbra_rev1 = 0x400,
    skarrow_rev1 = 0x800,
    release_5 = 0x1000,
    tavik = 0x2000,
    skarrow2 = 0x8000
};

// Whether the chip is a real one (none), or an FPGA or emulator that stands in for it. A chip's release id may also
// contain higher numbers, for platforms that this tool doesn't know.
enum class stand_in : uint32_t { none, fpga, emulation };
constexpr stand_in stand_in_of(uint32_t release_id) { return static_cast<stand_in>(release_id >> 28); }

// The values that identify a chip. A device stores the first three as its chip_id, chip_cfg_id and driver_flag.
struct identity {
    uint32_t id = 0;
    uint8_t cfg_id = 0;
    uint32_t flags = 0;
    stand_in platform = stand_in::none;
};

// Identifies the chip by its registers. READ must return the value of the register at ADDRESS, either through PCI or
// through the debug UART. FOUND contains what is already known about the chip. Returns FOUND, updated with what the
// registers say.
using register_reader = std::function<uint32_t(uint32_t address)>;
identity identify(const register_reader& read, identity found = {});

// Returns a caution if the tool may leave out tests of this chip, because the chip reports that it is emulated, or
// because the tool doesn't know its number. Otherwise returns an empty string.
std::string caution_about(const lm_device& device);

// Bits 12-15 of the chip id hold the revision of a real chip. They are 0xC to 0xF on an FPGA or an emulator.
constexpr uint32_t revision(uint32_t chip_id) { return chip_id >> 12 & 0xF; }
constexpr bool is_emulation(uint32_t chip_id) { return revision(chip_id) == 0xC || revision(chip_id) == 0xE; }
constexpr bool is_fpga(uint32_t chip_id) { return revision(chip_id) == 0xD || revision(chip_id) == 0xF; }
constexpr bool is_early_platform(uint32_t chip_id) { return revision(chip_id) == 0xC || revision(chip_id) == 0xD; }
constexpr bool is_real(uint32_t chip_id) { return revision(chip_id) < 0xC; }

}

bool lm_is_nimbra_a(const lm_device& device);
bool lm_is_nimbra_b(const lm_device& device);
bool lm_is_skarrow(const lm_device& device);
bool lm_is_tavik(const lm_device& device);
bool lm_is_quillet(const lm_device& device);
