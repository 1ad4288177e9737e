// Prints how the chip's processors have booted, and which interrupts and mutexes they use between each other.
#include "debug/sections/lines.h"
#include "formats/maker.h"

using namespace debug;

namespace {

// A block of registers that a processor has, at the address that this processor uses.
struct place {
    view processor;
    uint32_t address;
};

// clang-format off
constexpr const char* platforms[] = {"asic", "fpga", "pldm", "univ"}; // in the order of chip::stand_in

constexpr const char* boot_stages[] = {
    "prog0", "prog1", "bEnter", "prog3", "rdHdr", "rdCode", "jump", "prog7", "bSuccess"};
constexpr const char* rodod_boot_errors[] = {
    "ok",       "nmi", "fault",    "memChk", "dirSig", "mstrBlkSig", "mstrBlkCksum", "initCode",
    "hdrCksum", "hdr", "imgCksum", "invNvm", "imgSig", "?d",         "uartLpBk",     "fastbtErr"};
constexpr const char* boot_errors[] = {
    "ok",       "nmi", "fault",     "memChk", "?4",     "noFw",     "?6", "?7",
    "hdrCksum", "hdr", "imgChksum", "?b",     "imgSig", "romCksum", "?e", "fastbtErr"};
constexpr const char* controller_states[] = {
    " run  ", " halt ", " lock ", "sleep ", "dsleep", "rsvd_5", "rsvd_6", "rsvd_7",
    " pend ", "entry ", " exit ", "return", "rsvd_c", "rsvd_d", "rsvd_e", "rsvd_f"};
constexpr const char* run_states[] = {" stop ", "sleep ", " halt ", " run  "};

constexpr place status_blocks[] = {
    {view::rodod, 0xB0011000}, {view::ape, 0x60200000}, {view::tang, 0x60200000}, {view::kong, 0x81500000},
    {view::bono, 0x81500000}};
constexpr place signal_blocks[] = {
    {view::rodod, 0xB00000B0}, {view::ape, 0x60240C00}, {view::tang, 0x60240C00}, {view::kong, 0x81502000}};
constexpr place mutex_blocks[] = {
    {view::rodod, 0xB0011FB0}, {view::ape, 0x60240400}, {view::tang, 0x60240400}, {view::kong, 0x81503000}};
// clang-format on

const char* name_of(maker::chip chip) {
    switch (chip) {
    case maker::chip::nimbra_a: return "Nimbra A";
    case maker::chip::nimbra_b: return "Nimbra B";
    case maker::chip::skarrow: return "Skarrow";
    case maker::chip::tavik: return "Tavik";
    case maker::chip::quillet: return "Quillet";
    }
    return "";
}

std::string part_text() {
    const maker::part* const part = maker::find_part(cur_chip_devid);
    return part ? format("%s %s", part->name, name_of(part->chip)) : "unknown part!!";
}

std::string boot_progress(view processor, uint32_t byte) {
    const char* const error = processor == view::rodod ? rodod_boot_errors[byte >> 4] : boot_errors[byte >> 4];
    return fill("%02x:%s-%s", {byte, name_at(boot_stages, byte & 15), error});
}

reg controller_state(place block) { return {fetch(block.processor, block.address + 0x108)}; }

void show_briefly(place where) {
    const registers block(where.processor, where.address, 8);
    print("%s mode=%08x stat=%08x cpuSt=%s %s\n", label(where.processor), block[0], block[4],
          controller_states[controller_state(where)(0, 3)], boot_progress(where.processor, block[4](24, 31)));
}

void show_processor(place where, bool verbose) {
    const view who = where.processor;
    const registers block(who, where.address, 8);
    const reg mode = block[0], status = block[4];
    if (who < view::kong) {
        const reg state = controller_state(where);
        print("%s%08x %08x %08x %8s|%s %s\n", label(who), mode, status, state,
              who == view::rodod ? "" : format("%08x", block[0x18].all), controller_states[state(0, 3)],
              boot_progress(who, status(24, 31)));
    } else {
        const reg config = block[0x14];
        print("%s%08x %08x %08x         |%s %s %skATCM %sVec\n", label(who), mode, status, config,
              run_states[status(0, 1)], boot_progress(who, block[0x1C](0, 7)), config.when(1, "128", "256"),
              config.when(0, "Hi", "Lo"));
    }
    if (mode[2]) print("       %08x\n", block[8]); // this register describes a fast boot
    if (verbose) block.dump();
}

void show_signals(view who, reg from, reg to) {
    constexpr flag ape = {0, "ape ", "   "}, tang = {1, "tang ", "     "}, kong = {2, "kong ", "     "};
    constexpr flag grc = {3, "grc ", "    "}, bono = {4, "bono ", "     "};
    constexpr flag rodod = {0, "rodod ", "      "}, bono_to_kong = {1, "bono ", "     "};

    if (who == view::rodod) {
        print("%s intFrom: %s   intTo: %s\n", label(who), from.flags({ape, tang, kong, grc, bono}),
              to.flags({ape, tang, kong, bono}));
    } else if (who == view::kong) {
        print("%s intFrom: %s              intTo: %s\n", label(who), from.flags({rodod, bono_to_kong}),
              to.flags({rodod, bono_to_kong}));
    } else {
        print("%s intFrom: %s                   intTo: %s\n", label(who), from.flags({rodod}), to.flags({rodod}));
    }
}

// Returns which of the 16 mutexes each of the eight requesters waits for, or holds. FIRST selects one of the two: it is
// the offset of the first requester's register, which has a bit for each mutex.
std::string mutexes(const registers& block, uint32_t first) {
    std::string text;
    for (uint32_t requester = 0; requester < 8; ++requester) {
        if (const reg bits = block[first + 4 * requester]; bits(0, 15))
            text += format("R%u)", requester) + bits.numbers("%d ", 16);
    }
    return text;
}

}

void cdbg_show_status(section_flags flags) {
    print(" Rel:%d.%d.%d O%d.%s [%04x]%s  rev:%d metal:%d\n", cur_maj_rev_id, cur_min_rev_id, cur_sub_rev_id,
          cur_cmp_owner, name_at(platforms, static_cast<uint32_t>(cur_emul_platform)), cur_chip_devid, part_text(),
          cur_chip_rev, cur_chip_metal);
    if (!flags.ncsi) {
        print(" HWRM:1.10.2.65\n\n"
              " ucpu  mode/fstbt stat  cm3,cpucfg rmpData|cpuSt  boot-err\n"
              " ===== ======== ======== ======== ========|====== ========\n");
    }
    for (const place& block : status_blocks) {
        if (!flags.has(block.processor) || (block.processor == view::bono && first_generation())) continue;
        if (flags.ncsi) return show_briefly(block);

        if (block.processor == view::bono && cdbg_in_vaux) {
            print("BONO only active in Vmain\n");
        } else {
            show_processor(block, flags.verbose);
        }
    }
    print("\n");
}

void cdbg_show_ipc_comm(section_flags flags) {
    for (const auto [who, address] : signal_blocks) {
        if (!flags.has(who)) continue;

        const registers block(who, address, 4);
        show_signals(who, block[0], block[4]);
        if (flags.verbose) block.dump_paragraph();
    }
    print("\n");
}

void cdbg_show_mutex(section_flags flags) {
    for (const auto [who, address] : mutex_blocks) {
        if (!flags.has(who)) continue;

        const registers block(who, address, 16);
        print("%s pend[%s] grant[%s]\n", label(who), mutexes(block, 0), mutexes(block, 0x20));
        if (flags.verbose) block.dump_paragraph();
    }
    print("\n");
}
