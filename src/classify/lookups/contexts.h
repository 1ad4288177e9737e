// A classification engine (see engine.h) handles a packet in three stages. The first stage finds the packet's L2
// context from its MAC address, its VLAN tags and its source. This file writes the table of these contexts. It also
// writes the tables of the transmit engine's bridge (VEB), which decides to which ports a packet is sent.
#pragma once
#include "classify/lookups/tcam.h"

struct cfa_l2_filter_t {
    // clang-format off
    enum : uint32_t {
        has_own_mask = 0x1, has_svif = 0x2, has_ivid = 0x4, has_ovid = 0x8, has_mac = 0x10, has_num_tag = 0x20,
        has_t_ivid = 0x40, has_t_ovid = 0x80, has_t_mac = 0x100, has_t_num_tag = 0x200, has_tunnel_type = 0x400,
        has_key_type = 0x800, has_parif = 0x1000,
    };
    // clang-format on

    uint32_t present = 0;
    chip::mac_address mac{}, t_mac{};
    uint16_t svif = 0, ivid = 0, ovid = 0, t_ivid = 0, t_ovid = 0;
    uint8_t num_tag = 0, t_num_tag = 0, tunnel_type = 0, key_type = 0, parif = 0;
    classify::tcam_words own_mask{};
};

namespace classify {

// The size of the context TCAM, of its remap table, and of both tables of the VEB.
inline constexpr uint32_t l2_context_entries = 1024;
// This flag can be set in the source or the target of a context. It means that the next stages of the engine look up
// the source or the target.
inline constexpr uint32_t look_up = 0x80000000;

// Returns the target for the context at INDEX, if its packets shall go on to the lookups of this profile.
inline uint32_t lookup_target(const cfa_profile_t& profile, uint32_t index) {
    return look_up | uint32_t{profile.function} << 10 | index;
}

}

// A TCAM finds the L2 context of a packet. The first function writes an entry of this TCAM, and the second one deletes
// an entry. Each returns 0, or 1 if there is no such entry or none is free. TAKEN receives the index of the entry that
// was written.
int lm_cfa_add_prof_l2_ctxt_tcam_record(lm_device& device, classify::engine side, const cfa_l2_filter_t& filter,
                                        uint32_t index, uint32_t* taken = nullptr);
int lm_cfa_del_prof_l2_ctxt_tcam_record(lm_device& device, classify::engine side, uint32_t index);

// The first function sets what the context at INDEX leads to. The second one sets what happens to a packet that matches
// no context: there, INDEX is the number of the source interface. SOURCE is the pointer to a source record. TARGET is
// the pointer to an action record, or, while action records are switched off, a VNIC or a bit map of ports.
int lm_cfa_cfg_prof_ctxt_remap(lm_device& device, classify::engine side, uint32_t index, uint32_t source,
                               uint32_t target);
int lm_cfa_cfg_spif_ctxt(lm_device& device, classify::engine side, uint32_t index, uint32_t source, uint32_t target,
                         // If BD_ACTION is true, the packet's descriptor names the action record. This is only possible
                         // in the transmit engine.
                         bool bd_action = false);

// The first function writes entry INDEX of the VEB's TCAM. The second one sets the ports to which packets that match
// this entry are sent. Each returns 0, or 1 if there is no such entry.
int lm_cfa_add_veb_tcam_record(lm_device& device, uint32_t index, const cfa_l2_filter_t& filter);
int lm_cfa_cfg_te_veb_rmp(lm_device& device, uint32_t index, uint16_t ports);
