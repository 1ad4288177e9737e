// Programs the chip's classification engine with filters that the user has typed. The rules of a filter are stored one
// by one, and then a function with "active" in its name writes the filter to the chip. The functions that return int
// return 0, or -1 after a message in the trace.
#pragma once
#include "classify/lookups/contexts.h"
#include "classify/state.h"

namespace driver {

// One rule of a command: the name of a field, and its value as a text and as a number.
struct rule {
    const char *name, *text; // an address is read from the text
    uint32_t value;
};

struct veb_filter {
    cfa_l2_filter_t match;
    uint8_t ports = 0;
};

// The fields of an L2 context that say where the chip sends the context's frames. default_route returns them for frames
// that need no lookup. If action records are used, these fields lead to the records that were written last. Otherwise a
// received frame goes to the PCI function's VNIC, and a sent one to its port.
struct route {
    uint32_t source, target;
};
route default_route(lm_device& device, classify::engine side);

bool is_key_address(std::string_view name);

}

// Sets a field of an action record, which says what happens to a frame. The rules "enable" and "disable" say whether
// action records are used at all. Set these two rules before the driver is loaded. Unloading the driver resets them.
int um_set_action_record(lm_device& device, classify::engine side, classify::act_format format, uint32_t index,
                         const driver::rule& rule);
void um_clear_action_record(lm_device& device, classify::engine side, classify::act_format format);
int um_active_action_record(lm_device& device, classify::engine side, classify::act_format format, uint32_t index);

// Sets a field of a lookup key. SIDE says whether the key is for sent or for received frames. The key isn't written to
// the chip immediately, but together with the next L2 filter for the same side, because this filter leads to the key.
int um_build_key(lm_device& device, classify::engine side, classify::lookup_kind kind, uint8_t key_id, uint32_t index,
                 const driver::rule& rule);

// Sets the profile for sent or for received frames. The member `function` of PROFILE is ignored, because each L2 filter
// sets it.
void um_set_profile(lm_device& device, classify::engine side, cfa_profile_t profile);

int um_set_l2ctxt_filter(lm_device& device, cfa_l2_filter_t& filter, const driver::rule& rule);
int um_active_l2ctxt_filter(lm_device& device, classify::engine side, cfa_l2_filter_t filter, uint32_t index);

// Sets a field of a filter of the VEB, the bridge inside the chip. The rules "enable" and "disable" switch the bridge
// on and off. Set these two rules before the driver is loaded. Unloading the driver resets them.
int um_set_veb_l2ctxt_filter(lm_device& device, driver::veb_filter& filter, const driver::rule& rule);
int um_active_veb_l2ctxt_filter(lm_device& device, const driver::veb_filter& filter, uint32_t index);

// Sets the size of an external exact-match table (EEM). The table is created when the driver is loaded. Unloading the
// driver resets the size. Without SHAPE, no table is created.
int um_set_eem_filter(lm_device& device, classify::engine side, uint32_t resource,
                      std::optional<chip::eem_resource> shape);

// Writes a record for address translation (NAT), and the default source and encapsulation records that it needs. FAMILY
// is "ipv4" or "ipv6".
int um_set_cfa_eem_key(lm_device& device, classify::engine side, const char* family, const char* address, uint16_t port,
                       uint32_t index);
