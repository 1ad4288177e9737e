// Prints the tables of the profiler, the stage that decides what is looked up for a packet. They are in the order in
// which the engine uses them.
#include "debug/sections/classification/block.h"

namespace {

using namespace debug;

constexpr uint32_t prof_pf_err_arp_mem = 0x1000200;
constexpr uint32_t wide_input_table = 0x140000;

// The first revision of the first group's chips has these plain memories in place of the profile TCAM.
// clang-format off
constexpr table profile_lookup = {
    "\n[CFA Profile Lookup SRAM]*%d @%08x\n",
    "              l3|  EM  |       |TCAM  |       |\n"
    "    prof tnl  l4|Search|  EM   |Search|TCAM   |\n"
    " id func hdr hdr|Enable|Profile|Enable|Profile|\n"
    "=== ============|======|=======|======|=======|\n",
    {"%3x  %2x   %x   %x    %x       %x      %x       %x\n",
     {number, number_bits(5, 11), number_bits(3, 4), number_bits(0, 2), 13, {7, 12}, 6, {0, 5}}},
    "profile lkup", &memory::each,
};
constexpr table em_key_config = {
    "\n[CFA Profile EM Key Config]*%d @%08x\n",
    "     ip      |  EM  |  EM    |\n id addr prof|Key ID|Key Mask|\n=== =========|======|========|\n",
    {"%3x   %x    %x    %x       %x\n", {number, number_bits(6, 7), number_bits(0, 5), {10, 14}, {0, 9}}},
    "profile em key", &memory::each,
};
constexpr table tcam_key_config = {
    "\n[CFA Profile TCAM Key Config]*%d @%08x\n",
    "      TCAM|\n id Key ID|\n=== ======|\n",
    {"%3x   %x\n", {number, {0, 3}}},
    "profile em key", &memory::each,
};
// clang-format on

void show_input_table(const cfa_block& block, int chosen) {
    constexpr line row = {"%3x   %2x       %1x      %1x      %1x       %1x        %04x  %04x\n",
                          {number, {37, 40}, 36, 35, 34, {32, 33}, {16, 31}, {0, 15}}};

    const memory inputs = {view::host, block.memories + wide_input_table, is_tavik() ? 256u : 0, 2};
    print("[CFA Input Block Lookup Table]*%d @%08x\n"
          "id  parif|bd_meta|bd_act|en_dst|fwd_ops|act_rec_ptr|dst\n"
          "=== =====|=======|======|======|=======|===========|=====\n",
          inputs.entries, inputs.address);
    for (auto index = static_cast<uint32_t>(std::max(chosen, 0)); index < inputs.entries; ++index)
        if (const entry it = inputs[index]; !it.blank() || is_chosen(chosen, index)) shell::print(row.of(it));
}

struct fallback {
    const char *kind, *short_kind, *raw_name;
    uint32_t address;
};
constexpr fallback on_miss = {"Default", "Default", "profile default arp mem", prof_pf_def_arp_mem};
constexpr fallback on_error = {"Error", "Err", "profile error arp mem", prof_pf_err_arp_mem};

void show_partitions(const cfa_block& block, const fallback& it, bool verbose) {
    const memory pointers = block.table(it.address, on_fpga() ? 4 : 16);
    print("\n[CFA Profile Partition %s Action Record Pointer]*16 @%08x\n%s", it.kind, pointers.address,
          partitions_head(it.short_kind, pointers.entries));
    for (uint32_t partition = 0; partition < pointers.entries; ++partition)
        shell::print(partition_cell(pointers[partition], it.raw_name, verbose));
    print("\n");
}

}

void cdbg_show_cfa_profiler(engine side, section_flags flags, int entry) {
    if (cfa_is_off()) return;

    const cfa_block block(side);
    if (in_tavik_group()) show_input_table(block, entry);
    show_l2_contexts(block, entry, flags.verbose);
    if (!in_first_group()) {
        show_profile_tcam(block, entry, flags.verbose);
        show_partitions(block, on_miss, flags.verbose);
    } else if (cur_chip_rev == 0) {
        show_table(profile_lookup, block.table(prof_lookup_mem_a0, 4096), flags.verbose);
        show_table(em_key_config, block.table(prof_em_key_cfg_mem_a0, 256), flags.verbose);
        show_table(tcam_key_config, block.table(prof_tcam_key_cfg_mem_a0, 256), flags.verbose);
    }
    if (in_tavik_group()) return show_wide_profile_tcam(block, entry);
    show_partitions(block, on_error, flags.verbose);
}
