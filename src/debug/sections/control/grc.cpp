// Prints the state of GRC, the controller of the chip's register blocks: its interrupts, the parity errors of all
// blocks, and the rules that say who may access which address.
#include "debug/sections/lines.h"

using namespace debug;

namespace {

constexpr uint32_t grc = 0x260000;

// The registers for a block's parity errors. There are three for each group of errors: the status, its mask, and a
// register by which the status can be written.
struct parity_block {
    uint32_t number;
    const char* name;
    uint32_t address, triplets;
    bool in_vaux = false;
};
constexpr bool vaux = true;

// clang-format off
constexpr const char* own_interrupts[] = {"toutFlag", "errRsps", "trp", "twe", "dbr", "rip", "ipc", "pcieErr", "tdi"};
constexpr const char* block_interrupts[] = {
    "tdc",     "rdi",    "rxp",     "reDec",  "teBld",       "teDec", "teNic", "tmp",
    "reParse", "dbgw",   "pa",      "teCfa",  "reCfa",       "db",    "rbd",   "tbd",
    "cag",     "rePlc",  "txp0",    "txp1",   "txp2",        "txp3",  "txp4",  "rmp",
    "emac",    "extI2c", "dbgcore", "teMgmt", "grcAddrProt", "rdir",  "rwe",   "tqm"};

// Each block has a bit in one of the controller's two summaries. The list leaves out the blocks that have no registers
// for parity errors.
constexpr parity_block first_summary[] = {
    { 0, "pxp",      0x0002600, 8, vaux},
    { 2, "db",       0x0284020, 1, vaux},
    { 3, "cag",      0x031A048, 2, vaux},
    { 5, "pcie",     0x0040200, 2, vaux},
    { 9, "rxp",      0x0217000, 1, vaux},
    {10, "pa",       0x0252000, 3, vaux},
    {11, "txp2",     0x01E0400, 2, vaux},
    {12, "txp1",     0x01D0400, 2, vaux},
    {13, "txp0",     0x01C0400, 2, vaux},
    {14, "tmp",      0x01B3C00, 1, vaux},
    {15, "rmp",      0x0220148, 4, vaux},
    {17, "tmb",      0x01A0100, 2},
    {19, "te_parse", 0x2420100, 2},
    {20, "te_nic",   0x2430800, 1},
    {21, "te_mgmt",  0x2440148, 1},
    {22, "te_mbr",   0x2410088, 2},
    {23, "te_cfa",   0x2004800, 2},
    {24, "te_bld",   0x2453C00, 1},
    {25, "tdi",      0x0120040, 2},
    {26, "tdc",      0x0181000, 3},
    {27, "tbm",      0x0191600, 1},
    {28, "tbd",      0x0093048, 3},
    {29, "stat",     0x0380100, 1, vaux},
    {30, "rmb",      0x0240100, 2},
    {31, "re_vnic",  0x1400204, 2},
};
constexpr parity_block second_summary[] = {
    { 0, "re_tpa",   0x1501004, 3},
    { 1, "re_plc",   0x14C0800, 2},
    { 2, "re_parse", 0x14A0100, 2},
    { 3, "re_mbr",   0x1490088, 1},
    { 5, "re_cfa",   0x1004800, 2},
    { 6, "rdi",      0x0273C00, 3},
    { 7, "rbm",      0x0231600, 1},
    { 8, "rbd",      0x0413048, 3},
    { 9, "dbgw",     0x4020400, 1, vaux},
    {10, "te_dec",   0x2407C00, 1},
    {12, "avs",      0x403203C, 1, vaux},
};
// clang-format on

void show_interrupts(const registers& block, uint32_t row, std::span<const char* const> names) {
    const uint32_t at = 0x10 + 16 * row;
    const reg status = block[at], mask = block[at + 4];
    print("   %d %08x %08x@%x-%x|", row, status, mask, at, at + 4);
    for (unsigned bit = 0; bit < names.size(); ++bit) {
        if (status[bit]) print("%s%s ", mask.when(bit, "", "*"), names[bit]);
    }
    print("\n");
}

struct parity_state {
    std::string text;
    bool has_errors = false;
};

parity_state parity_of(const parity_block& block) {
    const dwords words = fetch(view::host, block.address, 3 * block.triplets);
    parity_state state = {format("%8s@%7x", block.name, block.address)};
    for (size_t at = 0; at < words.size(); at += 3) {
        state.text += format(" %x/%08x", words[at], words[at + 1]);
        state.has_errors |= words[at] != 0;
    }
    return state;
}

void show_parity(uint32_t summary, std::span<const parity_block> blocks, bool verbose) {
    for (const parity_block& block : blocks) {
        if (cdbg_in_vaux && !block.in_vaux) continue;
        if (const auto state = parity_of(block); state.has_errors || verbose)
            print("s%db%02d %s\n", summary, block.number, state.text);
    }
    print("\n");
}

// Returns a pattern for the addresses that a rule allows, with one character for each four bits. A hexadecimal digit
// means that the rule compares all four bits. "-" means that it compares none of them, and "?" that it compares only
// some. The two lowest bits of an address are never compared.
std::string address_pattern(reg address, reg compared) {
    std::string text;
    for (unsigned low = 32; low > 0;) {
        low -= 4;
        const uint32_t bits = compared(low, low + 3), all = low == 0 ? 0xC : 0xF;
        text += bits == 0 ? "-" : bits == all ? format("%x", address(low, low + 3)) : "?";
    }
    return text;
}

const char* master_of(reg control, reg ignored) {
    constexpr const char* masters[] = {"host", "tang", "ape ", "kong", "bono", "tbus"};
    if (ignored(12, 15)) return ignored(12, 15) == 15 ? "all " : "????";

    const uint32_t master = control(12, 31);
    return master < std::size(masters) ? masters[master] : master == 15 ? "invalid" : "unkwn";
}

}

void cdbg_show_grc_ints(section_flags flags) {
    print("grc @%x\n", grc);
    const registers block(view::host, grc, 12);
    print("   i  intSt     mask  offset  *=intEn\n");
    show_interrupts(block, 0, own_interrupts);
    show_interrupts(block, 1, block_interrupts);
    print("    toCtrl@00| %x\n    toAddr@04| %08x\n\n", block[0x00], block[0x04]);
    if (flags.verbose) {
        cdbg_dump_regs(grc, view::host, 68);
        cdbg_dump_regs(grc + 0x140, view::host, 2);
        cdbg_dump_regs(grc + 0x200, view::host, 515);
        if (!first_generation()) cdbg_dump_regs(grc + 0xA40, view::host, 184);
    }
    print("\n");
}

void cdbg_show_ecc(section_flags flags) {
    print("ECC related info: status/mask\n");
    print("%s\n", parity_of({0, "grc", grc + 0x54, 2}).text);
    show_parity(0, first_summary, flags.verbose);
    show_parity(1, second_summary, flags.verbose);
}

void cdbg_show_addr_protect(section_flags flags) {
    constexpr uint32_t rules = 128, row = 4 * rules;

    print("address protection allow access rules\n"
          " i  rule/!msk    addr/!msk      rw\n"
          "--- --------- -----------------|--\n");
    const registers table(view::host, grc + 0x200, 4 * rules);
    for (uint32_t rule = 0; rule < rules; ++rule) {
        const reg address = table[4 * rule], ignored_bits = table[row + 4 * rule];
        const reg control = table[2 * row + 4 * rule], ignored = table[3 * row + 4 * rule];
        if (!ignored_bits.all && !ignored.all && !flags.verbose) continue;

        const reg compared{~(ignored_bits.all | 3)};
        print("%3d %04x/%04x %08x/%08x|%s@[%s] %s \n", rule, control, ~ignored.all & 0xFFFF, address, compared,
              ignored.when(0, "rw", control.when(0, " w", "r ")), address_pattern(address, compared),
              master_of(control, ignored));
    }
    print("\n");
}
