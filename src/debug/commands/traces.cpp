// Prints two ring buffers of the firmware: the text of its trace, and the log of its accesses to registers.
#include "debug/anchors.h"
#include "debug/commands/rodod.h"
#include "debug/memory/access.h"
#include "debug/text.h"
#include "formats/firmware/anchors.h"
#include "formats/firmware/header.h"
#include "formats/text.h"
#include "shell/print.h"

namespace {

using namespace debug::rodod;
using debug::failure;
using debug::view;
using firmware::cfw_shmem;
using firmware::register_access;
using firmware::srt_host_shmem;
using firmware::trace_head;

constexpr uint32_t usual_start = 0x28000, usual_size = 0x800; // for firmware that doesn't say where its ring is

struct ring {
    uint32_t start = usual_start, size = usual_size;
    // Whether the ring belongs to the SRT image. The memory of this ring is below the scratchpad, so the host must read
    // it at the addresses that the Dazorez processor uses.
    bool of_srt = false;

    uint64_t end() const { return uint64_t{start} + size; }
    uint32_t magic() const { return of_srt ? cdbg_read_dword(view::primate, start) : peek(start); }
    uint32_t dword(uint64_t address) const {
        const auto at = static_cast<uint32_t>(address);
        return of_srt ? debug::fetch(view::primate, at) : debug::rodod::fetch(at);
    }
};

// Prints text line by line, and pauses after each full screen.
class listing {
public:
    listing() = default;
    listing(const listing&) = delete;
    ~listing() { say("%s\n", formats::printable(line).c_str()); }

    void add(std::string_view text) {
        for (const char character : text) {
            if (character == '\n') end_line();
            if (character == '\t') line += ' ';
            if (static_cast<uint8_t>(character) >= ' ') line += character;
        }
    }

private:
    void end_line() {
        say("%s\n", formats::printable(line).c_str());
        line.clear();
        if (++lines % page == 0) debug::pause("       *** Press any key to continue... (paused) ***");
    }

    static constexpr uint32_t page = 23;
    std::string line;
    uint32_t lines = 0;
};

ring ring_at(uint32_t start, uint32_t size) { return {start, size & 0xFFFF ? size & 0xFFFF : usual_size}; }

uint32_t from_ape(uint32_t address) {
    const auto there = cdbg_view_to_rodod(address, view::ape);
    if (!there) throw failure{format("Can't read the APE's trace: its address 0x%x isn't in readable memory", address)};
    return *there;
}

ring rodod_ring() {
    const uint32_t offset = rodod_shmem_view_offset(), shmem = header(offset);
    if (!shmem) return {usual_start + offset};
    return ring_at(fetch(shmem + cfw_shmem["trace_buf_offset"].offset) + offset,
                   fetch(shmem + cfw_shmem["trace_buf_size"].offset));
}

ring ape_ring() {
    using anchor = firmware::ape_trace_anchor;
    shell::print(format("APE trace anchor at: 0x%x\n", anchor::address));
    if (peek(anchor::address) != anchor::valid) return {};

    const auto found = fetch_as<anchor>(anchor::address);
    return ring_at(found.start == firmware::no_debug_mode ? found.start : from_ape(found.start), found.size);
}

ring srt_ring() {
    const uint32_t shmem = cdbg_srt_shmem_addr(view::primate);
    if (!shmem) return {};

    ring found = ring_at(debug::fetch(view::primate, shmem + srt_host_shmem["trace_buf_offset"].offset),
                         debug::fetch(view::primate, shmem + srt_host_shmem["trace_buf_size"].offset));
    found.of_srt = true;
    return found;
}

ring ape_trace_anchor(view whose) {
    const ring found = whose == view::ape ? ape_ring() : whose == view::srt ? srt_ring() : rodod_ring();
    shell::print(format("trace_start is 0x%x\n", found.start));
    return found;
}

uint32_t cursor_of(const ring& trace) {
    if (trace.start == firmware::no_debug_mode) throw failure{"FW not in debug mode, trace buffer not available."};
    if (trace.magic() != trace_head::valid) throw failure{"No trace buffer found in scratch-pad."};
    return trace.dword(trace.start + offsetof(trace_head, cursor));
}

void check_range(const ring& trace, uint32_t cursor) {
    if (cursor < trace.start || cursor > trace.end()) throw failure{"Trace index is out of range."};
}

std::string_view characters(const uint32_t& dword) { return formats::text_in(formats::bytes_of(dword)); }

// Prints the ring's text from FIRST to END. Stops at the first dword that was never written.
void add_text(listing& out, const ring& trace, uint64_t first, uint64_t end) {
    for (uint64_t address = first; address < end; address += 4) {
        const uint32_t dword = trace.dword(address);
        if (dword == 0) return;
        out.add(characters(dword));
    }
}

// Prints the ring's text, the oldest characters first. The dword at CURSOR contains both ends of the text: first the
// newest characters, then the oldest ones.
void show_text(const ring& trace, uint32_t cursor) {
    const uint64_t first = uint64_t{trace.start} + sizeof(trace_head), at = std::max<uint64_t>(cursor, first);
    const uint64_t seam = at / 4 * 4;
    const uint32_t split = seam < trace.end() ? trace.dword(seam) : 0;

    listing out;
    out.add(characters(split).substr(at % 4));
    add_text(out, trace, seam + 4, trace.end());
    add_text(out, trace, first, seam);
    out.add(characters(split).substr(0, at % 4));
}

// The log of accesses is a ring. The accesses after its cursor are older than those before it. The older ones are
// printed with their number in decimal, the newer ones with their number in hexadecimal.
enum class age { older, newer };

void add_accesses(listing& out, uint64_t first, uint64_t end, age part) {
    for (uint64_t address = first; address < end; address += sizeof(register_access)) {
        const auto access = fetch_as<register_access>(static_cast<uint32_t>(address));
        if (access.address == 0) return;

        const uint32_t number = access.number & ~access.writes;
        out.add(access.number & access.writes ? "[WR]" : "[RD]");
        out.add(part == age::older ? format("%8u", number) : format("%x", number));
        out.add(format(":%x:%x\n", access.address, access.value));
    }
}

}

int rodod_trace_cmd(Tcl_Interp*, shell::args words) {
    const std::string_view word = words.empty() ? "" : shell::view(words[0]);
    view whose = word == "ape" ? view::ape : view::rodod;
    if (chip_is_primate_family() && !words.empty()) {
        if (word != "srt") return shell::refuse("Usage: primate trace [srt]\n");
        whose = view::srt;
    }

    const ring trace = ape_trace_anchor(whose);
    const uint32_t cursor = whose == view::ape ? from_ape(cursor_of(trace)) : cursor_of(trace);
    const uint32_t aligned = cursor & ~3u, offset = aligned - trace.start;
    say("current trace index 0x%x (offset %d=0x%x) size = 0x%x\n", aligned, offset, offset, trace.size);
    check_range(trace, aligned);
    show_text(trace, cursor);
    return TCL_OK;
}

int rodod_reg_trace_cmd(Tcl_Interp*, shell::args) {
    const uint32_t offset = rodod_shmem_view_offset(), shmem = header(offset);
    const uint32_t start = shmem ? fetch(shmem + cfw_shmem["reg_trace_buf"].offset) : usual_start;
    const ring trace = {start + offset, register_access::ring_size};
    say("register trace_start is 0x%x\n", trace.start);

    const uint32_t cursor = cursor_of(trace);
    check_range(trace, cursor);
    say("current trace index 0x%x (offset %d=0x%x)\n", cursor, cursor - trace.start, cursor - trace.start);

    const uint64_t first = uint64_t{trace.start} + sizeof(register_access);
    listing out;
    add_accesses(out, std::max<uint64_t>(cursor, first), trace.end(), age::older);
    add_accesses(out, first, cursor, age::newer);
    return TCL_OK;
}
