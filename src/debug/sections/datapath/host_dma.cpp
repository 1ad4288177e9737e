// Prints the state of the DMA controller that copies data between a processor and the host. On first-generation chips,
// this processor is the KONG; on all later chips, it is the RodOD.
#include "debug/sections/lines.h"

namespace {

using namespace debug;

enum : uint32_t { status = 0x00, configuration = 0x04, interrupt_status = 0x08, interrupt_enable = 0x0C };

constexpr const char* sizes[] = {"128", "256", "512", "1k", "2k"};
constexpr const char* states[] = {"done", "pend", "err ", "??3  "};
constexpr const char* error_sources[] = {"!fa", "pxp", "tlp", "ptu"};
constexpr const char* directions[] = {"toLocal", "res1   ", "toHost ", "flush  "};

void show_interrupts(const char* name, reg bits, const char* clear) {
    const auto c = [&](unsigned bit) { return bits.when(bit, "1", clear); };
    print("%7s:%c %c %c %c %c %c %c %c     %c         %c        %c\n", name, c(0), c(1), c(2), c(3), c(4), c(5), c(6),
          c(7), c(16), c(17), c(31));
}

void show_channel(const registers& r, uint32_t channel) {
    const uint32_t at = channel < 4 ? 0x20 + 0x20 * channel : 0x100 + 0x20 * (channel - 4);
    const reg state = {r[status].all >> 2 * channel}, function = r[at + 0x10], command = r[at + 0x14];
    print("%d %s-%s %08x-%08x %08x-%08x %d-%c:%3d %s %4d %05x\n", channel, states[state(0, 1)],
          error_sources[state(16, 17)], r[at], r[at + 4], r[at + 8], r[at + 0xC], function(0, 4),
          function.when(24, "V", "_"), function(8, 19), directions[command(30, 31)],
          command(0, 11) ? command(0, 11) : 4096, r[at + 0x18]);
}

void show_controller(view owner, uint32_t base, bool verbose) {
    const registers r(owner, base, 96);
    const reg setup = r[configuration];
    print("====[hDMA %s]@%08x-17c\n", label(owner), base);
    print("    CacheLineSz=%dB MRRS=%sB MPS=%sB\n", setup[6] ? 128 : 64, name_at(sizes, setup(3, 5)),
          name_at(sizes, setup(0, 2)));
    print("[int/msk]\n"
          "     ch 0 1 2 3 4 5 6 7 AllRdDone AllWrDone MpsMrrs\n"
          "        - - - - - - - - --------- --------- -------\n");
    show_interrupts("int", r[interrupt_status], " ");
    show_interrupts("en", r[interrupt_enable], "_");
    print("[channel info]\n"
          "c stat-err      srcAddr           DstAddr      pf-v:vf  cmd    len  misc\n"
          "= ======== ================= ================= ======= ======= ==== =====\n");
    for (uint32_t channel = 0; channel < 8; ++channel) show_channel(r, channel);
    if (verbose) {
        print("\n");
        r.dump();
    }
    print("\n");
}

}

void cdbg_show_host_dma(section_flags flags) {
    if (flags.has(view::rodod)) {
        first_generation() ? print("RodOD Kong style host DMA not in Ax\n")
                           : show_controller(view::rodod, 0xB0001000, flags.verbose);
    }
    if (flags.has(view::kong))
        first_generation() ? show_controller(view::kong, 0x81507000, flags.verbose)
                           : print("Kong host DMA only in Ax\n");
}
