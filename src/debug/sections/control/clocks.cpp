// Prints the state of the power-management unit: how each clock may be slowed down or stopped, and how it runs now.
#include "debug/sections/lines.h"

using namespace debug;

namespace {

// clang-format off
enum : uint32_t {
    reset_control = 0x00, reset_count = 0x04, sleep_policy = 0x08, slow_policy = 0x0C, domain_policy = 0x20,
    pci_policy = 0x24, domain_status = 0x28, processor_speeds = 0x2C, processor_status = 0x30, idle_control = 0x60,
    idle_status = 0x64, chip_status = 0xE4, bono_status = 0xE8,
};
// clang-format on

struct place {
    uint32_t offset;
    unsigned low;
};

struct processor_clock {
    const char* label;
    unsigned sleep_bit, slow_bit; // bits of the policies; the bit after SLEEP_BIT is for deep sleep
    uint32_t clock;               // the register that only this clock has
    const char *alternate, *usual;
    unsigned status_bits; // the first of four bits
    place speed, state;
};

// clang-format off
constexpr processor_clock processors[] = {
    {"<RodOD>",  6, 3, 0x1C, "a,100", " ,200", 12, {processor_speeds, 24}, {chip_status, 30}},
    {"<APE>",    0, 4, 0x10, "a,200", " ,100",  0, {processor_speeds,  0}, {chip_status, 24}},
    {"<TANG>",   2, 5, 0x14, "a,200", " ,100",  4, {processor_speeds,  8}, {chip_status, 26}},
    {"<KONG>",   4, 6, 0x18, "a,187", " ,375",  8, {processor_speeds, 16}, {chip_status, 28}},
    {"<BONO>",  14, 7, 0xE0, "a,187", " ,375", 16, {processor_status, 20}, {bono_status,  0}},
};
// clang-format on
constexpr const char* sleep_states[] = {"run", "slp", "dsl", "res"};

const char* yes(reg r, unsigned bit) { return r.when(bit, "y", " "); }
const char* source(reg r, unsigned bit) { return r.when(bit, "a,125", " ,375"); }

// The table of clocks has two halves: on the left, the clocks that belong to no processor, and on the right, those of
// the processors. Returns the left half of each line.
std::array<std::string, 6> domains(const registers& unit) {
    const reg slow = unit[slow_policy], policy = unit[domain_policy], pci = unit[pci_policy];
    const reg now = unit[domain_status];
    return {
        fill("    ahb %c %c/%2d      |%c %c/%2d      ",
             {yes(policy, 27), yes(slow, 2), policy(16, 20), yes(now, 30), yes(now, 27), now(16, 20)}),
        fill("  flash %c %c/%2d      |%c %c/%2d      ",
             {yes(policy, 26), yes(slow, 1), policy(8, 12), yes(now, 29), yes(now, 26), now(8, 12)}),
        fill("   core %c %c/%2d %s|%c %c/%2d %s", {yes(policy, 25), yes(slow, 0), policy(0, 4), source(policy, 24),
                                                   yes(now, 28), yes(now, 25), now(0, 4), source(now, 24)}),
        fill("    tdi %c           |%c           ", {yes(policy, 28), yes(now, 31)}),
        fill(" pciTlp %c %c/%2d %s|            ", {yes(pci, 10), yes(pci, 9), pci(0, 4), source(pci, 8)}),
        fill(" pciCfg %c %c/%2d %s|            ", {yes(pci, 26), yes(pci, 25), pci(16, 20), source(pci, 24)}),
    };
}

void show_processor(const registers& unit, const processor_clock& p) {
    const reg sleep = unit[sleep_policy], clock = unit[p.clock], now{unit[processor_status].all >> p.status_bits};
    const auto field = [&](place at, unsigned width) { return unit[at.offset](at.low, at.low + width - 1); };
    print("   %-7s %c%c %c/%2d %s %c %c", p.label, sleep.when(p.sleep_bit, "s", " "),
          sleep.when(p.sleep_bit + 1, "d", " "), yes(unit[slow_policy], p.slow_bit), clock(0, 4),
          clock.when(8, p.alternate, p.usual), clock.when(10, "f", " "), clock.when(9, "d", " "));
    print("|%c/%2d %s %c%c %s", yes(now, 1), field(p.speed, 5), now.when(0, p.alternate, p.usual),
          now.when(3, "f", " "), now.when(2, "h", " "), sleep_states[field(p.state, 2)]);
}

void show_clocks(const registers& unit) {
    print("\n   pm=pwrMgmt(Sleep,Deepsleep) s/by=slowDnEn/ratio fhd=fclkEn,hclkSleepDis\n"
          " clock  <policy>    |clk <status>             <policy>       |   <status>\n"
          " domain e s/by speed|e s/by speed           pm s/by speed fhd|s/by speed fh st\n"
          " ====== = = == =====|= = == =====   ======= == = == ===== ===|= == ===== == ===\n");
    for (size_t line = 0; const std::string& domain : domains(unit)) {
        shell::print(domain);
        if (line < std::size(processors)) show_processor(unit, processors[line++]);
        print("\n");
    }
}

void show_idle_row(const char* name, reg blocks, const char* letter) {
    std::vector<value> cells = {name};
    for (unsigned block = 0; block <= 16; ++block) cells.emplace_back(blocks.when(block, letter, "."));
    shell::print(
        fill("   %s  | %c  %c   %c   %c   %c   %c   %c   %c   %c  %c   %c   %c   %c  %c   %c    %c    %c\n", cells));
}

}

void cdbg_show_cpmu(section_flags flags) {
    const registers unit(view::rodod, 0xB0012000, 64);
    const reg resets = unit[reset_control], status = unit[chip_status];
    print("cpmu @%08x  resetCnt:%d coreRst=%d defRst=%d reset=%d\n", unit.base, unit[reset_count], resets[4], resets[1],
          resets[0]);
    print(" status|pcieObff=%d perstL=%d corePll=%s energy=%s pwrState=%d pmsm=%d\n", status[22], status[21],
          status.when(13, "lock", "unlock"), status.when(7, "on", "off"), status(4, 6), status(0, 3));
    print("       |link=%s Vmain=%s pciePwr=D%d\n", status.when(14, "idle", "active"), status.when(12, "on", "off"),
          status(8, 9));
    show_clocks(unit);

    print("\n linkIdle|re rdi rxp rbd pa kong cag tmp te tdc tdi tbd db tgt req bono cagr\n"
          " ========|== === === === == ==== === === == === === === == === === ==== ====\n");
    show_idle_row("ctrl", unit[idle_control], "d");
    show_idle_row("stat", unit[idle_status], "I");
    print("\n");
    if (flags.verbose) unit.dump_paragraph();
}
