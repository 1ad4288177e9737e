// The registers of a SerDes core, reached over a bus that its owner provides.
#pragma once
#include <cstdint>

// Results of the driver layer and its drivers. Positive ones are the PMD's (pmd.h): callers see them as a failure.
enum : int {
    PHYHUB_E_BUS = -1,
    PHYHUB_E_IDENTIFY = -3,
    PHYHUB_E_PARAM = -4,
    PHYHUB_E_FAIL = -8,
    PHYHUB_E_TIMEOUT = -9,
    PHYHUB_E_VALUE = -11,
    PHYHUB_E_UNAVAILABLE = -12,
    PHYHUB_E_MICROCODE = -13,
};

// A register's address word: its number, one of the three devices, and perhaps one of the two marks.
constexpr uint32_t PHYHUB_REG_PCS = 0x70000000, PHYHUB_REG_MAIN0 = 0x70100000, PHYHUB_REG_PMD = 0x70010000;
constexpr uint32_t PHYHUB_REG_SKIP = 1 << 23;
constexpr uint32_t PHYHUB_REG_LANE = 1 << 27; // bits 26:24 name the lane, whatever the access's mask holds

constexpr uint32_t PHYHUB_BUS_MERGES = 1;    // the bus carries out masked writes itself
constexpr uint32_t PHYHUB_BUS_TAKES_AER = 2; // lane, PLL and device travel in the upper half of the address

struct phyhub_bus_t {
    const char* name = nullptr;
    int (*read)(void* user, uint32_t phy, uint32_t address, uint32_t& value) = nullptr;
    int (*write)(void* user, uint32_t phy, uint32_t address, uint32_t value) = nullptr; // or mask << 16 | data
    // The rest may be missing.
    int (*write_disabled)(void* user, uint32_t& disabled) = nullptr;
    int (*lock_take)(void* user) = nullptr;
    int (*lock_give)(void* user) = nullptr;
    int (*mem_read)(void* user, uint32_t index, uint32_t address, uint32_t* dwords) = nullptr;
    int (*mem_write)(void* user, uint32_t index, uint32_t address, const uint32_t* dwords) = nullptr;
    uint32_t flags = 0;
};

constexpr uint32_t PHYHUB_ACCESS_CLAUSE45 = 1;       // through the AER register, not by blocks
constexpr uint32_t PHYHUB_DEVICE_ALWAYS = 1 << 30;   // bits 4:0 of device_override replace every device
constexpr uint32_t PHYHUB_DEVICE_FOR_PCS = 1U << 31; // or device 0 alone

struct phyhub_access_t {
    void* user = nullptr; // the first argument of every callback
    const phyhub_bus_t* bus = nullptr;
    uint32_t flags = 0;
    uint32_t lane_mask = 0;
    uint32_t phy_address = 0;
    uint32_t device_override = 0;
    uint8_t pll_index = 0;
};

// A read comes from the lowest lane of the access, a write goes to all of them; an empty mask means lane 0.
// A value above 0xFFFF is mask << 16 | data. All answer 0 or the sum of the bus's results.
int phyhub_reg_read(const phyhub_access_t& access, uint32_t address, uint32_t& value);
int phyhub_reg_read8(const phyhub_access_t& access, uint32_t address, uint32_t& value); // for up to eight lanes
int phyhub_reg_write(const phyhub_access_t& access, uint32_t address, uint32_t value);
int phyhub_reg_write_lane(const phyhub_access_t& access, uint32_t lane_code, uint32_t address, uint32_t value);

// On each of the lanes 0 to 3 that the mask holds, none for an empty one. 0, or PMD_ACCESS_FAILED.
int phyhub_pmd_field_write(const phyhub_access_t& access, uint16_t reg, uint16_t mask, uint8_t shift, uint16_t value);
constexpr int PMD_ACCESS_FAILED = 25;

int phyhub_bus_read(const phyhub_access_t& access, uint32_t address, uint32_t& value);
int phyhub_bus_write(const phyhub_access_t& access, uint32_t address, uint32_t value);
int phyhub_bus_write_disabled(const phyhub_access_t& access, uint32_t& disabled);

uint8_t phyhub_lane_index(const phyhub_access_t& access); // whose variables the microcontroller shows
int phyhub_util_lane_config_get(const phyhub_access_t& access, uint32_t& first, uint32_t& count);

void phyhub_delay_us(uint32_t us);
int phyhub_speed_id_to_index(uint32_t speed_mode, uint32_t& row); // PHYHUB_E_PARAM for a mode without a row
int phyhub_osr_mode_from_pmd(uint32_t code, uint32_t& mode);      // -1 above 9
