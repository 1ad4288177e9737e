#include "port/serdes/access.h"
#include "host/time.h"
#include <algorithm>
#include <bit>
#include <iterator>

namespace {

constexpr uint32_t aer_register = 0xFFDE, clause45_mark = 0x20;
constexpr uint32_t block_select = 31, aer_block = 0xFFD0, aer_in_block = 30;
constexpr uint32_t pmd_identity = 0x1D100, eight_lane_model = 38;

uint32_t lowest_lane(uint32_t mask) { return mask ? static_cast<uint32_t>(std::countr_zero(mask)) : 0; }

uint32_t lane_named_in(uint32_t address) { return address >> 24 & 7; }

uint32_t lane_to_read(uint32_t mask) {
    if (mask & 0xF || (mask & 0xFFFF) == 0) return lowest_lane(mask & 0xF);
    return static_cast<uint32_t>(std::bit_width(mask & 0xFFFF)) - 1;
}

uint32_t device_of(const phyhub_access_t& access, uint32_t address) {
    const uint32_t named = address >> 16 & 0xF, other = access.device_override;
    return other & PHYHUB_DEVICE_ALWAYS || (other & PHYHUB_DEVICE_FOR_PCS && named == 0) ? other & 0x1F : named;
}

uint32_t aer_word(const phyhub_access_t& access, uint32_t address, uint32_t lane_code) {
    return device_of(access, address) << 11 | (access.pll_index & 3U) << 8 | lane_code;
}

// Selects the lane, and the PCS or the PMD, in the way that the bus supports. Returns the address by which the bus
// knows the register. If the bus reports errors, their codes are added to RESULT.
uint32_t select(const phyhub_access_t& access, uint32_t address, uint32_t aer, int& result) {
    const uint32_t reg = address & 0xFFFF;
    if (access.bus->flags & PHYHUB_BUS_TAKES_AER) return aer << 16 | reg;

    if (access.flags & PHYHUB_ACCESS_CLAUSE45) {
        const uint32_t device = (device_of(access, address) | clause45_mark) << 16;
        result += phyhub_bus_write(access, device | aer_register, aer);
        return device | reg;
    }
    result += phyhub_bus_write(access, block_select, aer_block);
    result += phyhub_bus_write(access, aer_in_block, aer);
    result += phyhub_bus_write(access, block_select, reg & 0xFFF0);
    return (reg & 0xF) | (reg & 0x8000 ? 16 : 0);
}

int read_with(const phyhub_access_t& access, uint32_t address, uint32_t aer, uint32_t& value) {
    if (address & PHYHUB_REG_SKIP) {
        value = 0;
        return 0;
    }
    int result = 0;
    const uint32_t on_bus = select(access, address, aer, result);
    return result + phyhub_bus_read(access, on_bus, value);
}

// A core can write a register on several lanes in one access, but only on lanes 0 and 1, on lanes 2 and 3, or on all
// four. Returns the code of such a group if MASK has exactly its lanes, and otherwise 0.
uint32_t broadcast_code(uint32_t mask) { return mask == 0x3 ? 4 : mask == 0xC ? 5 : mask == 0xF ? 6 : 0; }

}

int phyhub_reg_read(const phyhub_access_t& access, uint32_t address, uint32_t& value) {
    const uint32_t lane = address & PHYHUB_REG_LANE ? lane_named_in(address) : lane_to_read(access.lane_mask);
    return read_with(access, address, aer_word(access, address, lane), value);
}

int phyhub_reg_read8(const phyhub_access_t& access, uint32_t address, uint32_t& value) {
    const uint32_t lane = address & PHYHUB_REG_LANE ? lane_named_in(address) : lowest_lane(access.lane_mask & 0xFF);
    const uint32_t pcs_half = (lane < 4 ? 0x100 : 0x200) | (lane & 3);
    return read_with(access, address, device_of(access, address) ? aer_word(access, address, lane) : pcs_half, value);
}

int phyhub_reg_write(const phyhub_access_t& access, uint32_t address, uint32_t value) {
    if (address & PHYHUB_REG_LANE) return phyhub_reg_write_lane(access, lane_named_in(address), address, value);

    // If the upper half of VALUE is a bit mask, the register's other bits must keep their values. These can differ from
    // lane to lane, so each lane is then written separately.
    const uint32_t mask = access.lane_mask & 0xFFFF, code = value <= 0xFFFF ? broadcast_code(mask) : 0;
    if (code != 0 || mask == 0) return phyhub_reg_write_lane(access, code, address, value);

    phyhub_access_t one = access;
    for (uint32_t rest = mask; rest != 0; rest &= rest - 1) {
        one.lane_mask = 1U << lowest_lane(rest);
        if (const int result = phyhub_reg_write_lane(one, lowest_lane(rest), address, value)) return result;
    }
    return 0;
}

int phyhub_reg_write_lane(const phyhub_access_t& access, uint32_t lane_code, uint32_t address, uint32_t value) {
    uint32_t disabled = 0;
    if (address & PHYHUB_REG_SKIP || (phyhub_bus_write_disabled(access, disabled) == 0 && disabled)) return 0;

    if (value > 0xFFFF && !(access.bus->flags & PHYHUB_BUS_MERGES)) {
        uint32_t current = 0;
        if (const int result = phyhub_reg_read(access, address, current)) return result;
        const uint32_t mask = value >> 16;
        value = ((current & ~mask) | (value & mask)) & 0xFFFF;
    }
    int result = 0;
    const uint32_t on_bus = select(access, address, aer_word(access, address, lane_code), result);
    return result + phyhub_bus_write(access, on_bus, value);
}

int phyhub_pmd_field_write(const phyhub_access_t& access, uint16_t reg, uint16_t mask, uint8_t shift, uint16_t value) {
    const uint32_t word = uint32_t{mask} << 16 | (uint32_t{value} << shift & mask);
    phyhub_access_t one = access;
    int status = 0;
    for (one.lane_mask = 1; one.lane_mask <= 8; one.lane_mask <<= 1) {
        if (access.lane_mask & one.lane_mask && phyhub_reg_write(one, PHYHUB_REG_PMD | reg, word) != 0)
            status = PMD_ACCESS_FAILED;
    }
    return status;
}

int phyhub_bus_read(const phyhub_access_t& access, uint32_t address, uint32_t& value) {
    return access.bus->read(access.user, access.phy_address, address, value);
}

int phyhub_bus_write(const phyhub_access_t& access, uint32_t address, uint32_t value) {
    return access.bus->write(access.user, access.phy_address, address, value);
}

int phyhub_bus_write_disabled(const phyhub_access_t& access, uint32_t& disabled) {
    disabled = 0;
    return access.bus->write_disabled ? access.bus->write_disabled(access.user, disabled) : 0;
}

uint8_t phyhub_lane_index(const phyhub_access_t& access) {
    switch (access.lane_mask) {
    case 0x2: return 1;
    case 0x4:
    case 0xC: return 2;
    case 0x8: return 3;
    default: return 0;
    }
}

int phyhub_util_lane_config_get(const phyhub_access_t& access, uint32_t& first, uint32_t& count) {
    constexpr uint32_t ports[] = {0x3, 0x7, 0xC, 0xF, 0x30, 0xC0, 0xF0, 0xFF};

    uint32_t identity = 0;
    if (const int result = phyhub_reg_read8(access, pmd_identity, identity)) return result > 0 ? PHYHUB_E_FAIL : result;

    const uint32_t mask = access.lane_mask;
    first = lowest_lane(mask & 0xFFFF);
    if ((std::has_single_bit(mask) && mask <= 0xFFFF) || std::ranges::count(ports, mask) != 0) {
        count = static_cast<uint32_t>(std::popcount(mask));
    } else {
        count = (identity & 0x3F) == eight_lane_model ? 8 : 4;
    }
    return 0;
}

void phyhub_delay_us(uint32_t us) { os_if_udelay(us); }

int phyhub_speed_id_to_index(uint32_t speed_mode, uint32_t& row) {
    constexpr uint8_t from_5[] = {2, 6, 10, 14, 18, 22, 26, 30, 34, 38, 42, 46, 50, 54, 66, 70};
    constexpr uint8_t from_52[] = {58, 62, 0, 4, 72, 80, 88, 96, 98};

    if (speed_mode - 5 < std::size(from_5)) {
        row = from_5[speed_mode - 5];
    } else if (speed_mode - 52 < std::size(from_52)) {
        row = from_52[speed_mode - 52];
    } else {
        return PHYHUB_E_PARAM;
    }
    return 0;
}

int phyhub_osr_mode_from_pmd(uint32_t code, uint32_t& mode) {
    if (code > 9) return -1;
    mode = code;
    return 0;
}
