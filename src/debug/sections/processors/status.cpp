// How the processors have booted, how they crashed, and what they signal to each other.
#include "debug/sections/lines.h"
#include "debug/text.h"
#include "formats/maker.h"

using namespace debug;

namespace {

// Where a processor has a block, in its own view.
struct place {
    view processor;
    uint32_t address;
};

// clang-format off
constexpr const char* platforms[] = {"asic", "fpga", "pldm", "univ"};
constexpr const char* chip_names[] = {"Nimbra A", "Nimbra B", "Skarrow", "Tavik", "Quillet"}; // by maker::chip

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

constexpr const char* modes[] = {
    "USR", "FIQ", "IRQ", "SVC", "?04", "?05", "?06", "ABT", "?08", "?09", "?10", "UND", "?12", "?13", "?14", "SYS"};

constexpr place status_blocks[] = {
    {view::rodod, 0xB0011000}, {view::ape, 0x60200000}, {view::tang, 0x60200000}, {view::kong, 0x81500000},
    {view::bono, 0x81500000}};
constexpr place signal_blocks[] = {
    {view::rodod, 0xB00000B0}, {view::ape, 0x60240C00}, {view::tang, 0x60240C00}, {view::kong, 0x81502000}};
constexpr place mutex_blocks[] = {
    {view::rodod, 0xB0011FB0}, {view::ape, 0x60240400}, {view::tang, 0x60240400}, {view::kong, 0x81503000}};

struct crash_record {
    view processor, seen_from;
    uint32_t address, signature;
};
constexpr crash_record crash_records[] = {
    {view::rodod, view::rodod, 0x60000000, 0x43524F43},
    {view::ape,   view::ape,   0x60220000, 0x41524F43},
    {view::tang,  view::tang,  0x60220000, 0x54524F43},
    {view::kong,  view::rodod, 0x60000080, 0x4B524F43},
};
// clang-format on

std::string part_text() {
    const maker::part* const part = maker::find_part(static_cast<uint16_t>(cur_chip_devid));
    return part ? format("%s %s", part->name, chip_names[static_cast<size_t>(part->chip)]) : "unknown part!!";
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
    if (mode[2]) print("       %08x\n", block[8]); // of a fast boot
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

// Eight requesters have a dword each, with a bit for each of 16 mutexes.
std::string mutexes(const registers& block, uint32_t first) {
    std::string text;
    for (uint32_t requester = 0; requester < 8; ++requester) {
        if (const reg bits = block[first + 4 * requester]; bits(0, 15))
            text += format("R%u)", requester) + bits.numbers("%d ", 16);
    }
    return text;
}

const char* fault_name(reg status) {
    switch (status[10] << 4 | status(0, 3)) {
    case 0: return "background";
    case 1: return "alignment";
    case 2: return "debug event";
    case 8: return "sync ext abort";
    case 13: return "permission";
    case 22: return "async ext abort";
    case 24: return "async ecc err";
    case 25: return "sync ecc err";
    default: return "";
    }
}

void show_faults(const registers& record) {
    const auto cause = [](reg status) {
        return fill("%s, %s", {status.when(12, "axi slave err", "axi decode err"), fault_name(status)});
    };
    if (const reg status = record[0x54], address = record[0x58]; status.all || address.all)
        print("      data fault@%08x %s, %s\n", address, status.when(11, "wr", "rd"), cause(status));
    if (const reg status = record[0x5C], address = record[0x60]; status.all || address.all)
        print("      inst fault@%08x %s\n", address, cause(status));
}

void show_crash(view who, const registers& record) {
    const bool has_modes = who == view::kong;
    const reg cause = record[0x08], saved_status = record[0x4C], time = record[0x50];
    const auto r = [&](uint32_t number) { return record[0x10 + 4 * number]; };

    print("%s   count=%2d       POR=%08x(.1sec) %8s=%08x  SP=%08x\n", label(who), record[0x04], time,
          has_modes ? format("CPSR.%s", modes[cause(0, 3)]) : "vector", cause, record[0x0C]);
    print("  R0=%08x R1=%08x R2=%08x R3=%08x  R4=%08x  R5=%08x\n", r(0), r(1), r(2), r(3), r(4), r(5));
    print("  R6=%08x R7=%08x R8=%08x R9=%08x R10=%08x R11=%08x\n", r(6), r(7), r(8), r(9), r(10), r(11));
    print(" R12=%08x LR=%08x PC=%08x        %8s=%08x\n", r(12), record[0x44], record[0x48],
          has_modes ? format("SPSR.%s", modes[saved_status(0, 3)]) : "xPSR", saved_status);
    if (has_modes) show_faults(record);

    const uint32_t now = sticky_timer().all, since = now - time.all;
    print("    current stickyTmr=%x delta=%x crashed %s ago\n", now, since, cdbg_fmt_uptime(since / 10));
}

}

void cdbg_show_status(section_flags flags) {
    print(" Rel:%d.%d.%d O%d.%s [%04x]%s  rev:%d metal:%d\n", cur_maj_rev_id, cur_min_rev_id, cur_sub_rev_id,
          cur_cmp_owner, name_at(platforms, cur_emul_platform), cur_chip_devid, part_text(), cur_chip_rev,
          cur_chip_metal);
    if (!flags.ncsi) {
        print(" HWRM:1.10.2.65\n\n"
              " ucpu  mode/fstbt stat  cm3,cpucfg rmpData|cpuSt  boot-err\n"
              " ===== ======== ======== ======== ========|====== ========\n");
    }
    for (const place& block : status_blocks) {
        if (!flags.has(block.processor) || (block.processor == view::bono && cur_chip_gen < 40)) continue;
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

void cdbg_show_crash_core(section_flags flags) {
    constexpr uint32_t common_signature = 0x434F5245;

    for (const crash_record& where : crash_records) {
        if (!flags.has(where.processor)) continue;

        const registers record(where.seen_from, where.address, 32);
        if (record[0].all == common_signature || record[0].all == where.signature) {
            show_crash(where.processor, record);
        } else {
            print("%s No crash core\n", label(where.processor));
        }
        if (flags.verbose) record.dump_paragraph();
    }
    print("\n");
}
