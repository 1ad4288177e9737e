// Prints the state of the DMA controllers of two processors, the RodOD and the KONG. A controller has a manager and
// eight channels, and each of these runs a program of its own.
#include "debug/sections/lines.h"

using namespace debug;

namespace {

constexpr uint32_t channels = 8;

// clang-format off
// The registers have the same names in registers/shared/udmac.tcl.
enum : uint32_t {
    dsr = 0x000, dpc = 0x004, inten = 0x020, int_event_ris = 0x024, intmis = 0x028,
    fsrd = 0x030, fsrc = 0x034, ftrd = 0x038,
    ftr = 0x040, csr = 0x100, sar = 0x400, // of channel 0
    dbgstatus = 0xD00, cr0 = 0xE00, cr1 = 0xE04, cr2 = 0xE08, cr3 = 0xE0C, cr4 = 0xE10, crd = 0xE14, wd = 0xE80,
    periph_id = 0xFE0, pcell_id = 0xFF0,
};

constexpr const char* states[] = {
    "stopped  ", "executing", "cacheMiss", "updatePC ", "wait4evnt", "atBarrier", "Qbusy    ", "wait4peri",
    "killing  ", "completng", "res10?   ", "res11?   ", "res12?   ", "res13?   ", "faultcomp", "faulting "};
constexpr const char* sizes[]  = {"  1", "  2", "  4", "  8", " 16", " 32", " 64", "128"};
constexpr const char* widths[] = {"ns8", " 16", " 32", " 64", "128", "?5 ", "?6 ", "?7 "};

constexpr flag manager_faults[] = {
    {0, "undefInstr "}, {1, "operandInvalid "}, {4, "dmaGoErr "}, {5, "mgrEvntErr "}, {16, "instrFetchErr "}};
constexpr flag channel_faults[] = {
    {0, "undefInstr "}, {1, "operandInvalid "},  {5, "chEvntErr "},  {6, "chPeriErr "}, {7, "chRdWrErr "},
    {12, "mFifoErr "},  {16, "instrFetchErr "}, {17, "dataWrErr "}, {18, "dataRdErr "}};
// clang-format on

// Returns an identification number. Each of its four bytes is in a register of its own.
reg identification(const registers& page, uint32_t first) {
    uint32_t id = 0;
    for (uint32_t byte = 0; byte < 4; ++byte) id |= page[first + 4 * byte](0, 7) << 8 * byte;
    return {id};
}

void show_manager(view owner, const registers& page) {
    const reg status = page[dsr], id = identification(page, periph_id);
    const uint32_t state = status(0, 3);
    print("====[uDMA(PL330) %s]@%08x-ffc     dbgSt|%s\n", label(owner), page.base,
          page[dbgstatus].when(0, "busy", "idle"));
    print(" manager|%s %ssecure, wkUpEvnt=%2d progCntr=%08x\n", state < 5 || state == 15 ? states[state] : "res?",
          status.when(9, "!"), status(4, 8), page[dpc]);
    print("  events|intEn:%08x es:%08x intSt:%08x\n", page[inten], page[int_event_ris], page[intmis]);
    print("  periId|%08x  part#:%03x designer%2x rev:%x  pcellId|%08x\n", id, id(0, 11), id(12, 19), id(20, 23),
          identification(page, pcell_id));
}

void show_configuration(const registers& page) {
    const reg counts = page[cr0], cache = page[cr1], dma = page[crd];
    print("\n[config]\n");
    print("  #events:%d #periRqstIf:%d #ch:%d bootMgrNs:%c bootFromPc:%c periphReq:%c\n", counts(17, 21) + 1,
          counts(12, 16) + 1, counts(4, 6) + 1, counts.when(2, "H", "L"), counts.when(1, "H", "L"),
          counts.when(0, "y", "n"));
    print("  #iCacheLine:%s iCacheLen:%2d       bootAddr:%08x\n",
          cache(0, 2) >= 2 && cache(0, 2) <= 5 ? sizes[cache(0, 2)] : "res", cache(4, 7) + 1, page[cr2]);
    print("  intOutput!secure:%08x periRqstIf!secure:%08x\n", page[cr3], page[cr4]);
    print("  dataWidth:%sbit          wrCap:%d wrQdepth:%2dlines\n",
          dma(0, 2) >= 2 && dma(0, 2) <= 4 ? widths[dma(0, 2)] : "res", dma(4, 6) + 1, dma(8, 11) + 1);
    print("  dataBufDepth:%4dlines    rdCap:%d rdQdepth:%2dlines\n", dma(20, 29) + 1, dma(12, 14) + 1, dma(16, 19) + 1);
}

const char* aborted_read(bool faulting, reg type) { return faulting ? type.when(30, "abrtDbgRd", "abrtSysRd") : ""; }

void show_faults(const registers& page, bool verbose) {
    const bool manager = page[fsrd][0];
    const reg faulting{page[fsrc](0, 7)};
    if (!manager && !faulting.all && !verbose) return print("\n[faults] none\n");

    print("\n[faults] master:%x channels:%x\n", manager, faulting);
    if (const reg type = page[ftrd]; manager || verbose)
        print(" master|%s%s\n", type.flags(manager_faults), aborted_read(manager, type));
    for (uint32_t n = 0; n < channels; ++n) {
        if (const reg type = page[ftr + 4 * n]; faulting[n] || verbose) {
            print("  ch%d  |%s%s%s\n", n, type.flags(channel_faults), aborted_read(faulting[n], type),
                  type.when(31, "lockUpErr "));
        }
    }
}

// Returns the text for the source or the destination of a transfer. The control register has 14 bits for the source,
// and above them 14 bits for the destination. For the destination, the caller must shift CONTROL, so that these bits
// are the lowest ones.
std::string transfer_side(reg address, reg control) {
    return fill("|%08x %s*%2d %d%d", {address, control[0] ? sizes[control(1, 3)] : "  0", control(4, 7) + 1,
                                      control(8, 10), control(11, 13)});
}

void show_channel(const registers& page, uint32_t n, bool verbose) {
    const uint32_t thread = csr + 8 * n, transfer = sar + 0x20 * n;
    const reg status = page[thread], counter = page[thread + 4], source = page[transfer], target = page[transfer + 4];
    const reg control = page[transfer + 8], loop_0 = page[transfer + 0xC], loop_1 = page[transfer + 0x10];
    if (!verbose && !(status.all | counter.all | source.all | target.all | control.all | loop_0.all | loop_1.all))
        return;

    print(" %d %s %2d %c %c%c %08x", n, states[status(0, 3)], status(4, 8), status.when(21, "_", "y"),
          status.when(14, "b", "s"), status.when(15, "y", "_"), counter);
    print("%s%s|%s %3d %3d\n", transfer_side(source, control), transfer_side(target, {control(14, 27)}),
          widths[control(28, 30)], loop_0(0, 7), loop_1(0, 7));
}

void dump(const registers& page) {
    constexpr registers::run runs[] = {{dsr, 24}, {csr, 16}, {sar, 64}, {dbgstatus, 4}, {cr0, 6}};

    print("\n");
    for (const auto run : runs) page.dump(run);
    print("%08x:%08x\n", page.base + wd, page[wd]);
    page.dump({periph_id, 8});
}

void show_controller(view owner, uint32_t base, bool verbose) {
    const registers page(owner, base, 1024);
    show_manager(owner, page);
    show_configuration(page);
    show_faults(page, verbose);

    print("\n[channel status] we=wakEvnt s=secure sp=dmawfp(b/s,p) b=burst PC=arprot,arcache\n"
          " c status    we s sp progCntr|srcAddr  inc*b  PC|dstAddr  inc*b  PC|swp lpct0,1\n"
          " = ========= == = == ========|======== === == ==|======== === == ==|=== === ===\n");
    for (uint32_t n = 0; n < channels; ++n) show_channel(page, n, verbose);
    if (verbose) dump(page);
    print("\n");
}

}

void cdbg_show_udma(section_flags flags) {
    if (flags.has(view::rodod)) show_controller(view::rodod, 0xB0010000, flags.verbose);
    if (flags.has(view::kong)) show_controller(view::kong, 0x81508000, flags.verbose);
}
