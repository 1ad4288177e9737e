// Registers and memories of the classification engines that several files use. A register that only one file uses is
// defined in that file. The addresses are those of the receive engine. In the transmit engine, the register or memory
// of the same name is 0x1000000 higher.
#pragma once
#include <cstdint>

// clang-format off
inline constexpr uint32_t
    prof_cfg0                   = 0x100008C,
    prof_spif_ctxt_mem          = 0x1000280,
    prof_tcam_key_cfg_mem_a0    = 0x1005000,
    prof_em_key_cfg_mem_a0      = 0x1006000,
    prof_ctxt_remap_mem         = 0x100A000,
    prof_lookup_mem_a0          = 0x1010000,
    prof_profile_tcam_remap_mem = 0x1014000,
    prof_pf_def_arp_mem         = 0x1016000;
inline constexpr uint32_t
    lkup_lkup3_init_cfg         = 0x1000404,
    lkup_pf_dflt_arp_mem        = 0x1000500,
    lkup_sp_tcam_record_mem     = 0x1007000,
    lkup_tcam_record_mem        = 0x1008000,
    lkupp4p5_sp_tcam_record_mem = 0x1016800,
    lkup_em_rec_pointer_mem     = 0x1020000,
    lkup_em_seed_mem            = 0x1030000,
    lkup_em_record_mem          = 0x1080000;
inline constexpr uint32_t
    act_abcr                    = 0x1000604,
    act_ecr0_cfg0               = 0x100068C,
    act_veb_rmp                 = 0x100E000,
    actp4_mgcr                  = 0x1016514,
    actp4_ecr0_cfg0             = 0x101654C,
    action_sram_a0              = 0x1040000,
    actp4_action_sram0          = 0x10C0000;
// clang-format on
