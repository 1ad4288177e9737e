// Writes action records into the chip's memory. An action record says what happens to a packet that a lookup has
// matched.
#pragma once
#include "classify/state.h"

// This bit in lm_cfa_add_ar's FORMAT says that the record already has the layout of p4 chips. Without this bit, the
// record has the layout of older chips, and lm_cfa_add_ar converts it if the chip is a p4 (see chip/chip_id.h).
inline constexpr uint8_t cfa_native_layout = 0x80;
// Writes an action record at INDEX, or in a free place if INDEX is any_index. FORMAT is 0 to 7, where 7 stands for the
// full format. ADDRESS receives the record's address in the action SRAM. Returns 0, or 1 if the record can't be placed.
int lm_cfa_add_ar(lm_device& device, classify::engine side, uint8_t format, classify::action_record record,
                  uint32_t index, uint32_t& address);

// Writes the extended record of the action record that was written last. An extended record holds the fields for which
// the action record has no room. lm_cfa_add_ext_ar takes the finished bits, lm_cfa_add_xar composes them from the
// fields.
int lm_cfa_add_ext_ar(lm_device& device, classify::engine side, uint16_t kind, uint8_t bits, uint64_t record,
                      uint32_t* address = nullptr);
void lm_cfa_add_xar(lm_device& device, classify::engine side, const classify::action_values& fields);

// Writes the action record that the engineer has prepared with the action commands. FORMAT is a value of act_format. If
// this engine has no such format, the function writes nothing and returns 0.
int lm_cfa_action_records(lm_device& device, classify::engine side, uint8_t format, uint32_t index);

namespace classify {

// The highest number of records of one format, even if its region is larger.
inline constexpr uint32_t most_records = 256;

struct action_slot {
    cfa_sram_region region;
    uint32_t index;
};
// Returns a place for an action record at INDEX, or a free place if INDEX is any_index. Returns nothing if there is
// none.
std::optional<action_slot> take_action_slot(lm_device& device, engine side, uint8_t format, uint32_t index);
// Writes the record to this place of the action SRAM, and returns its address.
uint32_t write_action(lm_device& device, engine side, const action_slot& slot, const action_record& record);

// Converts a value of act_format into the FORMAT that lm_cfa_add_ar expects.
uint8_t region_format(uint8_t format);
// Returns where packets go by default: to the VNIC of the PCI function (receive), or to its port, as a bit (transmit).
// With the loopback PA_LB, the bit for sent packets is that of the loop inside the chip.
uint16_t default_target(const lm_device& device, engine side);

}
