// Prints the counters of the statistics block: those of its contexts, and those of the ports.
#include "debug/sections/tables.h"

using namespace debug;

namespace {

constexpr uint32_t stat_enable = 0x380000, port_counters = 0x380800;
// If this bit is set, reading a port's counters clears them.
constexpr unsigned clears_port_counters = 2;

// Prints the state of the statistics block. Returns its enable register, or nothing if the block doesn't count.
std::optional<reg> show_state() {
    const registers block(view::host, stat_enable, 2);
    const reg enable = block[0], status = block[4];
    print("stat:statEn=%d tmrEn=%d portClr=%d initDone=%d\n\n", enable[0], enable[1], enable[clears_port_counters],
          status[0]);
    return enable[0] && status[0] ? std::optional(enable) : std::nullopt;
}

std::string context_lines(const entry& record) {
    enum { rx_ucast, rx_mcast, rx_bcast, rx_discards, rx_errors, rx_ucast_bytes, rx_mcast_bytes, rx_bcast_bytes };
    enum { tx_ucast = 8, tx_mcast, tx_bcast, tx_errors = 12, tx_ucast_bytes, tx_mcast_bytes, tx_bcast_bytes };
    enum { tpa_packets = 16, tpa_bytes, tpa_events, tpa_aborts };

    const auto counters = [&](std::initializer_list<size_t> numbers) {
        std::string text;
        for (const size_t n : numbers) text += format(" %08x.%08x", record.words[2 * n + 1], record.words[2 * n]);
        return text;
    };
    return fill("%3d rx%s\n      %s\n    tx%s\n      %s\n   tpa%s\n\n",
                {record.number, counters({rx_ucast, rx_mcast, rx_bcast, rx_discards}),
                 counters({rx_ucast_bytes, rx_mcast_bytes, rx_bcast_bytes, rx_errors}),
                 counters({tx_ucast, tx_mcast, tx_bcast}),
                 counters({tx_ucast_bytes, tx_mcast_bytes, tx_bcast_bytes, tx_errors}),
                 counters({tpa_packets, tpa_bytes, tpa_events, tpa_aborts})});
}

void show_port(uint32_t port) {
    enum { rx_discards, rx_errors, tx_discards, tx_errors, ucast, mcast, bcast, ucast_bytes, mcast_bytes, bcast_bytes };

    const auto counter = [port](uint32_t number, int high_digits) {
        const dwords halves = fetch(view::host, port_counters + 0x40 * number + 8 * port, 2);
        return format("%0*x.%08x", high_digits, halves[1], halves[0]);
    };
    print("p%d    %s   %s   %s %s %s\n", port, counter(ucast, 2), counter(mcast, 2), counter(bcast, 2),
          counter(rx_discards, 2), counter(rx_errors, 2));
    print("    %s %s %s %s %s\n\n", counter(ucast_bytes, 4), counter(mcast_bytes, 4), counter(bcast_bytes, 4),
          counter(tx_discards, 2), counter(tx_errors, 2));
}

}

void cdbg_show_ctx_stats() {
    constexpr uint32_t contexts = 48;
    if (!show_state()) return;
    if (chip_is_primate_family()) {
        print("  This chip doesn't show the counters of its contexts.\n\n");
        return;
    }
    heading head("ctx r/t   ucast pkt        mcast pkt          bcast pkt         discard pkt\n"
                 "          ucast byte       mcast byte         bcast byte        error   pkt\n"
                 "   tpa       pkt               bytes            events             aborts\n"
                 "=== == ================= ================= ================= =================\n");
    for (uint32_t context = 0; context < contexts; ++context) {
        const entry record = {fetch_entries(STAT_CTXS, context), context};
        if (!record.blank()) head.print_row(context_lines(record));
    }
    if (!head.shown()) print("  All counters are zero.\n\n");
}

void cdbg_show_port_stats(uint32_t port, bool clear) {
    constexpr uint32_t ports = 3; // the last port is the loopback
    const auto enable = show_state();
    if (!enable) return;

    std::optional<borrowed> mode;
    if ((*enable)[clears_port_counters] != clear)
        mode.emplace(view::host, stat_enable).set(enable->all ^ 1 << clears_port_counters);

    print("port  ucast pkt     mcast pkt     bcast pkt   rx discard  rx Err pkt\n"
          "      ucast byte    mcast byte    bcast byte  tx discard  tx Err pkt\n"
          "=== ============= ============= ============= =========== ===========\n");
    for (uint32_t each = 0; each < ports; ++each) {
        if (port == each || port >= ports) show_port(each);
    }
    if (mode) mode->give_back();
}
