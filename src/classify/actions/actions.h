// Writing action records: as they are given, or from the fields that the engineer has staged.
#pragma once
#include "classify/state.h"

// FORMAT is 0 to 7. On p4 chips the record is converted from the older layout, unless the format has this bit.
inline constexpr uint8_t cfa_native_layout = 0x80;
int lm_cfa_add_ar(lm_device& device, classify::engine side, uint8_t format, classify::action_record record,
                  uint32_t index, uint32_t& address);

// The extended record that belongs to the action record written last.
int lm_cfa_add_ext_ar(lm_device& device, classify::engine side, uint16_t kind, uint8_t bits, uint64_t record,
                      uint32_t* address = nullptr);
void lm_cfa_add_xar(lm_device& device, classify::engine side, const classify::action_values& fields);

// Activates the staged fields of an act_format, on any chip. One that chip or side lacks does nothing, and succeeds.
int lm_cfa_action_records(lm_device& device, classify::engine side, uint8_t format, uint32_t index);

namespace classify {

inline constexpr uint32_t most_records = 256; // of a format, however large its region

struct action_slot {
    cfa_sram_region region;
    uint32_t index;
};
std::optional<action_slot> take_action_slot(lm_device& device, engine side, uint8_t format, uint32_t index);
uint32_t write_action(lm_device& device, engine side, const action_slot& slot, const action_record& record); // address

uint8_t region_format(uint8_t format);                         // of an act_format
uint16_t default_target(const lm_device& device, engine side); // the function's VNIC, or the bit of its port

}
