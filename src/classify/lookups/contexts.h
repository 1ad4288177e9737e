// The first stage of an engine: a packet's L2 context, and the transmit side's bridge (VEB).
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

inline constexpr uint32_t l2_context_entries = 1024; // of the TCAM, its remap table, and the VEB's two
inline constexpr uint32_t look_up = 0x80000000;      // in a remap's source or target: a lookup is to find it

// The target of the context at INDEX, if it leads on to the lookups of this profile.
inline uint32_t lookup_target(const cfa_profile_t& profile, uint32_t index) {
    return look_up | uint32_t{profile.function} << 10 | index;
}

}

int lm_cfa_add_prof_l2_ctxt_tcam_record(lm_device& device, classify::engine side, const cfa_l2_filter_t& filter,
                                        uint32_t index, uint32_t* taken = nullptr);
int lm_cfa_del_prof_l2_ctxt_tcam_record(lm_device& device, classify::engine side, uint32_t index);

// What a context leads to, and what a source interface does when none matches. SOURCE is a source record's pointer;
// TARGET an action record's, or a VNIC or port map while action records are off.
int lm_cfa_cfg_prof_ctxt_remap(lm_device& device, classify::engine side, uint32_t index, uint32_t source,
                               uint32_t target);
int lm_cfa_cfg_spif_ctxt(lm_device& device, classify::engine side, uint32_t index, uint32_t source, uint32_t target,
                         bool bd_action = false); // transmit: the packet's descriptor names the action

int lm_cfa_add_veb_tcam_record(lm_device& device, uint32_t index, const cfa_l2_filter_t& filter);
int lm_cfa_cfg_te_veb_rmp(lm_device& device, uint32_t index, uint16_t ports);
