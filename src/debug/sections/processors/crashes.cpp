// Prints how the processors RodOD, APE, TANG and KONG last crashed.
#include "debug/sections/lines.h"
#include "debug/text.h"
#include "formats/firmware/crash.h"
#include "formats/names.h"

using namespace debug;
using firmware::crash_record;

namespace {

struct place {
    view processor, seen_from;
    uint32_t address, signature;
};

// clang-format off
constexpr place places[] = {
    {view::rodod, view::rodod, crash_record::rodod_address,  crash_record::of_rodod},
    {view::ape,   view::ape,   firmware::ape::shared_memory, crash_record::of_ape},
    {view::tang,  view::tang,  firmware::ape::shared_memory, crash_record::of_tang},
    {view::kong,  view::rodod, crash_record::kong_address,   crash_record::of_kong},
};

constexpr const char* modes[] = {
    "USR", "FIQ", "IRQ", "SVC", "?04", "?05", "?06", "ABT", "?08", "?09", "?10", "UND", "?12", "?13", "?14", "SYS"};

constexpr formats::code_name faults[] = {
    { 0, "background"}, { 1, "alignment"},       { 2, "debug event"},   { 8, "sync ext abort"},
    {13, "permission"}, {22, "async ext abort"}, {24, "async ecc err"}, {25, "sync ecc err"},
};
// clang-format on

std::string cause_of(reg status) {
    return format("%s, %s", status.when(12, "axi slave err", "axi decode err"),
                  name_of(faults, status[10] << 4 | status(0, 3), ""));
}

void show_faults(const crash_record& record) {
    if (const auto [status, address] = record.data_fault; status || address)
        print("      data fault@%08x %s, %s\n", address, reg{status}.when(11, "wr", "rd"), cause_of({status}));
    if (const auto [status, address] = record.instruction_fault; status || address)
        print("      inst fault@%08x %s\n", address, cause_of({status}));
}

std::string with_mode(const char* name, reg status) { return format("%s.%s", name, modes[status(0, 3)]); }

void show_crash(view who, const crash_record& record) {
    const bool has_modes = who == view::kong;
    const auto& r = record.r;

    print("%s   count=%2d       POR=%08x(.1sec) %8s=%08x  SP=%08x\n", label(who), record.count, record.time,
          has_modes ? with_mode("CPSR", {record.cause}) : "vector", record.cause, record.sp);
    print("  R0=%08x R1=%08x R2=%08x R3=%08x  R4=%08x  R5=%08x\n", r[0], r[1], r[2], r[3], r[4], r[5]);
    print("  R6=%08x R7=%08x R8=%08x R9=%08x R10=%08x R11=%08x\n", r[6], r[7], r[8], r[9], r[10], r[11]);
    print(" R12=%08x LR=%08x PC=%08x        %8s=%08x\n", r[12], record.lr, record.pc,
          has_modes ? with_mode("SPSR", {record.saved_status}) : "xPSR", record.saved_status);
    if (has_modes) show_faults(record);

    const uint32_t now = sticky_timer().all, since = now - record.time;
    print("    current stickyTmr=%x delta=%x crashed %s ago\n", now, since, cdbg_fmt_uptime(since / 10));
}

}

void cdbg_show_crash_core(section_flags flags) {
    for (const place& where : places) {
        if (!flags.has(where.processor)) continue;

        const registers copy(where.seen_from, where.address, sizeof(crash_record) / 4);
        const auto record = formats::get<crash_record>(formats::bytes_of_row(copy.words));
        if (record.signature == record.of_any || record.signature == where.signature) {
            show_crash(where.processor, record);
        } else {
            print("%s No crash core\n", label(where.processor));
        }
        if (flags.verbose) copy.dump_paragraph();
    }
    print("\n");
}
