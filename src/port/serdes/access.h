// Reads and writes the registers of a SerDes core, the part of the chip that sends and receives the bits on a port's
// lines. A core has several lanes. Its PCS is the digital part, which encodes the data. Its PMD is the analog part,
// with a PLL and a microcontroller. The caller provides the bus to the core as a table of callbacks.
#pragma once
#include <cstdint>

// The error codes of the SerDes driver layer. Inside a driver, an error code can also be positive: it is then a
// pmd_error (pmd.h), and callers of the layer get PHYHUB_E_FAIL instead.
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

// A register's 32-bit address is the register's number plus one of these three constants. They select the PCS, the PCS
// registers that exist once for the whole core (MAIN0), or the PMD.
constexpr uint32_t PHYHUB_REG_PCS = 0x70000000, PHYHUB_REG_MAIN0 = 0x70100000, PHYHUB_REG_PMD = 0x70010000;
// If an address has this bit, a write does nothing, and a read returns the value 0.
constexpr uint32_t PHYHUB_REG_SKIP = 1 << 23;
constexpr uint32_t PHYHUB_REG_LANE = 1 << 27; // bits 26:24 of the address select the lane, not the lane mask

constexpr uint32_t PHYHUB_BUS_MERGES = 1;    // the bus takes mask << 16 | data, and changes only the masked bits
constexpr uint32_t PHYHUB_BUS_TAKES_AER = 2; // bits 31:16 of an address select the lane, the PLL and the PCS or PMD

struct phyhub_bus_t {
    const char* name = nullptr;
    int (*read)(void* user, uint32_t phy, uint32_t address, uint32_t& value) = nullptr;
    // Writes a register. If the flag PHYHUB_BUS_MERGES is set, the upper half of VALUE can be a bit mask. Then only the
    // bits in this mask change: for example, 0x00030001 sets bit 0 and clears bit 1.
    int (*write)(void* user, uint32_t phy, uint32_t address, uint32_t value) = nullptr;
    // The callbacks that follow are optional.
    int (*write_disabled)(void* user, uint32_t& disabled) = nullptr;
    int (*lock_take)(void* user) = nullptr;
    int (*lock_give)(void* user) = nullptr;
    int (*mem_read)(void* user, uint32_t index, uint32_t address, uint32_t* dwords) = nullptr;
    int (*mem_write)(void* user, uint32_t index, uint32_t address, const uint32_t* dwords) = nullptr;
    uint32_t flags = 0;
};

constexpr uint32_t PHYHUB_ACCESS_CLAUSE45 = 1; // lanes are selected as in clause 45, not as in clause 22
// Flags of device_override. Its lowest five bits can replace the device number in an address: always, or only if that
// number is 0, which stands for the PCS.
constexpr uint32_t PHYHUB_DEVICE_ALWAYS = 1 << 30;
constexpr uint32_t PHYHUB_DEVICE_FOR_PCS = 1U << 31;

struct phyhub_access_t {
    void* user = nullptr; // the first argument of every callback
    const phyhub_bus_t* bus = nullptr;
    uint32_t flags = 0;
    uint32_t lane_mask = 0;
    uint32_t phy_address = 0;
    uint32_t device_override = 0;
    uint8_t pll_index = 0;
};

// Read and write a register. The functions return 0, or the sum of the bus's error codes. If VALUE has a bit mask in
// its upper half, a write changes only the bits in this mask. The lane mask of ACCESS selects the lanes:
// - A write changes the register on every lane in the mask.
// - A read returns the value of one lane: the lowest of the lanes 0 to 3 in the mask. If the mask has only higher
//   lanes, it is the highest one.
// - An empty mask means lane 0.
int phyhub_reg_read(const phyhub_access_t& access, uint32_t address, uint32_t& value);
// Like phyhub_reg_read, but also for cores with eight lanes: reads from the lowest lane in the access's lane mask.
int phyhub_reg_read8(const phyhub_access_t& access, uint32_t address, uint32_t& value);
int phyhub_reg_write(const phyhub_access_t& access, uint32_t address, uint32_t value);
// Writes a register on one lane (LANE_CODE 0 to 3) or on several lanes: 4 means lanes 0 and 1, 5 means lanes 2 and 3, 6
// means lanes 0 to 3.
int phyhub_reg_write_lane(const phyhub_access_t& access, uint32_t lane_code, uint32_t address, uint32_t value);

// Writes a field of a PMD register on each of the lanes 0 to 3 that the access's lane mask contains. If the mask is
// empty, nothing is written. Returns 0, or PMD_ACCESS_FAILED.
int phyhub_pmd_field_write(const phyhub_access_t& access, uint16_t reg, uint16_t mask, uint8_t shift, uint16_t value);
constexpr int PMD_ACCESS_FAILED = 25;

int phyhub_bus_read(const phyhub_access_t& access, uint32_t address, uint32_t& value);
int phyhub_bus_write(const phyhub_access_t& access, uint32_t address, uint32_t value);
int phyhub_bus_write_disabled(const phyhub_access_t& access, uint32_t& disabled);

// Returns the number of the lane whose variables belong to this access. The microcontroller in the PMD has a set of
// variables for each lane.
uint8_t phyhub_lane_index(const phyhub_access_t& access);
// Finds the first lane and the number of lanes of the port that the access's lane mask describes. If no port can have
// this mask, COUNT is the number of the core's lanes. Returns 0 or a PHYHUB_E code.
int phyhub_util_lane_config_get(const phyhub_access_t& access, uint32_t& first, uint32_t& count);

void phyhub_delay_us(uint32_t us);
// Finds the row of a speed mode in the PCS's speed tables. Returns 0, or PHYHUB_E_PARAM if the mode has no row.
int phyhub_speed_id_to_index(uint32_t speed_mode, uint32_t& row);
// Finds the oversampling mode for a code of the PMD. Returns 0, or -1 if CODE is above 9.
int phyhub_osr_mode_from_pmd(uint32_t code, uint32_t& mode);
