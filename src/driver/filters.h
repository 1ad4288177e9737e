// The classification engine by hand: rules are staged one by one, and an activation programs the chip from them.
// All answer 0, or -1 after a trace.
#pragma once
#include "classify/lookups/contexts.h"
#include "classify/state.h"

namespace driver {

struct rule {
    const char *name, *text; // an address is taken from the text
    uint32_t value;
};

struct veb_filter {
    cfa_l2_filter_t match;
    uint8_t ports = 0;
};

// Where a context leads that needs no lookup: to the records written last, or without them to the VNIC or the port.
struct route {
    uint32_t source, target;
};
route default_route(lm_device& device, classify::engine side);

bool is_key_address(std::string_view name);

}

// The rules "enable" and "disable" switch the side's action records, from the next load on.
int um_set_action_record(lm_device& device, classify::engine side, classify::act_format format, uint32_t index,
                         const driver::rule& rule);
void um_clear_action_record(lm_device& device, classify::engine side, classify::act_format format);
int um_active_action_record(lm_device& device, classify::engine side, classify::act_format format, uint32_t index);

// The key waits for the side's next L2 filter, which leads to it.
int um_build_key(lm_device& device, classify::engine side, classify::lookup_kind kind, uint8_t key_id, uint32_t index,
                 const driver::rule& rule);

void um_set_profile(lm_device& device, classify::engine side, cfa_profile_t profile); // its function is a filter's

int um_set_l2ctxt_filter(lm_device& device, cfa_l2_filter_t& filter, const driver::rule& rule);
int um_active_l2ctxt_filter(lm_device& device, classify::engine side, cfa_l2_filter_t filter, uint32_t index);

// The rules "enable" and "disable" switch the bridge, from the next load on.
int um_set_veb_l2ctxt_filter(lm_device& device, driver::veb_filter& filter, const driver::rule& rule);
int um_active_veb_l2ctxt_filter(lm_device& device, const driver::veb_filter& filter, uint32_t index);

// The next load makes the tables. Without a SHAPE they are off.
int um_set_eem_filter(lm_device& device, classify::engine side, uint32_t resource,
                      std::optional<chip::eem_resource> shape);

// A NAT record, with default source and encapsulation records beside it. FAMILY: "ipv4" or "ipv6".
int um_set_cfa_eem_key(lm_device& device, classify::engine side, const char* family, const char* address, uint16_t port,
                       uint32_t index);
