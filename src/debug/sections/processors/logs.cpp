// Prints what the firmware has left in the chip's memory: the APE processor's header and events, the requests of the
// host's drivers, and the log of these requests.
#include "debug/sections/lines.h"
#include "debug/sections/processors/debug_log.h"
#include "debug/text.h"
#include "formats/requests/hwrm.h"
#include "formats/requests/hwrm_names.h"

using namespace debug;
namespace ape = firmware::ape;

namespace {

constexpr uint32_t mailbox_dwords = 32, ape_header_dwords = 16;

template <class Plain> Plain read_as(const registers& copy) {
    return formats::get<Plain>(formats::bytes_of_row(copy.words));
}

// A small processor beside the main one. The APE and the TANG run the same kind of firmware.
struct helper {
    view processor;
    const char *name, *indent; // the TANG's lines are indented, because its name is longer
    uint32_t signature;
};
constexpr helper the_ape = {view::ape, "APE", "", ape::header::valid};
constexpr helper the_tang = {view::tang, "TANG", " ", ape::header::valid_for_tang};

// Returns the APE's header. Some firmware has this header at the address where other firmware has its events.
registers find_ape_header() {
    const registers usual(view::ape, ape::header_address, ape_header_dwords);
    return usual[0].all == ape::header::valid ? usual : registers(view::ape, ape::event_ring, ape_header_dwords);
}

void show_briefly(const ape::header& h) {
    if (h.signature != h.valid) return;
    print("firmw: status=%x ver=%s initCnt=%d         hbeat:%d\n", h.status, formats::dotted_bytes(h.version),
          h.init_count, h.heartbeat);
}

void show_header(const helper& who, const ape::header& h) {
    if (h.signature != who.signature) return print("[%s_WR] no valid %s signature\n", who.name, who.name);

    print("[%s_WR] init: cnt=%d  segLen:%d  hbeat:%d\n", who.name, h.init_count, h.segment_length, h.heartbeat);
    print("%s        firmw: status=0x%x features=0x%x behavior=0x%x\n", who.indent, h.status, h.features, h.behaviour);
    print("%s         name: [%s] ver=%s\n", who.indent, text_of(h.name), formats::dotted_bytes(h.version));
    print("%s        event: msg_buf[offset=0x%x len=%d]\n", who.indent, h.event_offset & 0xFFF, h.event_length);
    print("%s       dbglog: offset=0x%x len=0x%x ndx=%d\n", who.indent, h.log_offset, h.log_length, h.log_index);
}

void show_shared_memory(const helper& who, const registers& header, bool verbose) {
    show_header(who, read_as<ape::header>(header));
    if (verbose) header.dump();

    const registers request(who.processor, ape::request_mailbox, mailbox_dwords);
    const auto asked = read_as<hwrm_req_hdr_t>(request);
    print("\n[%c2C_RQ]%s seq=0x%x cmd=%s\n", who.name[0], who.indent, asked.seq_id, hwrm_req_name(asked.req_type));
    if (verbose) request.dump();

    const registers response(who.processor, ape::response_mailbox, mailbox_dwords);
    const auto answer = read_as<hwrm_resp_hdr_t>(response);
    print("[%c2C_RS]%s seq=0x%x err=%s\n", who.name[0], who.indent, answer.seq_id, hwrm_err_name(answer.error_code));
    if (verbose) response.dump();
}

// The mailboxes through which the host's drivers send requests to the firmware, for one kind of PCIe function.
// INTERRUPTS has a bit for each mailbox, and FIRST_BIT is the number of the first mailbox's bit.
struct channels {
    const char* name;
    uint32_t first_mailbox, step, count;
    const registers& interrupts;
    uint32_t first_bit = 0;

    bool interrupts_for(uint32_t number) const { return interrupts.has_bit(first_bit + number); }
    registers mailbox(uint32_t number) const { return {view::rodod, first_mailbox + step * number, mailbox_dwords}; }
};

void show_interrupting(const channels& kind) {
    for (uint32_t number = 0; number < kind.count; ++number) {
        if (!kind.interrupts_for(number)) continue;

        const registers mailbox = kind.mailbox(number);
        print("--- int:%s%d cmd=%s\n", kind.name, number, hwrm_req_name(read_as<hwrm_req_hdr_t>(mailbox).req_type));
        mailbox.dump();
    }
}

void show_pending(const channels& kind) {
    for (uint32_t number = 0; number < kind.count; ++number) {
        const registers mailbox = kind.mailbox(number);
        const auto request = read_as<hwrm_req_hdr_t>(mailbox);
        const std::string_view name = hwrm_req_name(request.req_type);
        if (!kind.interrupts_for(number) && (name == "Unknown decode" || request.target_id != 0xFFFF)) continue;

        print("\n--- %s%d: int=%d cmd=%s\n", kind.name, number, kind.interrupts_for(number), name);
        mailbox.dump();
    }
}

using event_ring = std::array<ape::event, ape::event::slots>;

uint8_t pass_of(const ape::event& event) { return static_cast<uint8_t>(event.pass_and_time); }

// Returns the slot of the oldest event. Each event contains the number of the pass through the ring in which it was
// written. So the oldest event is the first one that is left from the previous pass.
uint32_t oldest_of(const event_ring& ring) {
    for (uint32_t slot = 1; slot < ring.size(); ++slot) {
        if (const auto step = static_cast<uint8_t>(pass_of(ring[slot - 1]) - pass_of(ring[slot])))
            return step == 1 ? slot : 0;
    }
    return 0;
}

std::string link_change(reg data) {
    if (!data[0]) return format("p%u link--", data(1, 3));

    const uint32_t speed = data(4, 19); // in 100 Mbit/s
    return format("p%u link++ speed=%u%s", data(1, 3), speed / 10, speed % 10 == 1 ? ".1gb" : "gb");
}

std::string meaning_of(const ape::event& event) {
    const reg data{event.data1};
    if (event.type != event.asynchronous) return "";

    switch (event.id) {
    case ape::event::link_change: return link_change(data);
    case ape::event::driver_unloads: return format("p%u drv:unload pfid=%x", data(16, 18), data(0, 15));
    case ape::event::driver_loads: return format("p%u drv:load pfid=%x", data(16, 18), data(0, 15));
    default: return "";
    }
}

void show_request(uint32_t number, ape::request_record record, std::optional<ape::request_record> before) {
    const reg message{record.message};
    const auto type = static_cast<uint16_t>(message(0, 11) | (message(8, 11) == 0xF ? 0xFF00 : 0));
    print("%d: %s %c ch%d[%d] %s", number, cdbg_fmt_usec(record.microseconds), message.when(31, "<", ">"),
          message(20, 28), message(12, 19), hwrm_req_name(type));
    if (before) {
        const bool answers_it = message[31] && (record.message ^ before->message) == record.response;
        print("%s%s", answers_it ? " =" : "     +", cdbg_fmt_usec(record.microseconds - before->microseconds));
    }
    print("\n");
}

}

void cdbg_show_shmem(section_flags flags) {
    if (flags.has(view::rodod)) print("\n");
    if (flags.has(view::ape)) {
        if (flags.ncsi) return show_briefly(read_as<ape::header>(find_ape_header()));
        show_shared_memory(the_ape, find_ape_header(), flags.verbose);
        print("\n");
    }
    if (flags.has(view::tang)) {
        show_shared_memory(the_tang, {view::tang, ape::header_address, sizeof(ape::header) / 4}, flags.verbose);
        print("\n");
    }
    if (flags.has(view::kong)) print("\n");
}

void cdbg_show_dlog(section_flags flags) {
    constexpr uint32_t least_entries = 32, most_entries = 512;
    if (!flags.has(view::ape)) return;

    const auto header = fetch_as<ape::header>(view::ape, ape::header_address);
    const uint32_t address = ape::shared_memory + header.log_offset;
    const uint32_t entries = header.log_length / uint32_t{sizeof(ape::log_entry)};
    if (header.signature != header.valid) {
        print(" No valid APE firmware signature\n");
    } else if (header.log_offset >= ape::shared_size || entries < least_entries || entries > most_entries) {
        print(" No APE debug log found\n");
    } else {
        cdbg_show_dbglog(header.heartbeat, address, header.log_index, fetch(view::ape, address, 2 * entries));
    }
    print("\n");
}

void cdbg_show_events(section_flags flags) {
    if (!flags.has(view::ape)) return;

    const auto ring = fetch_as<event_ring>(view::ape, ape::event_ring);
    print("    Current stickyTmr=%d (.1sec)\n", sticky_timer()(0, 23));
    print("set/i ts    type event data1    data2\n"
          "==== ====== ==== ===== ======== ========\n");
    for (uint32_t age = 0, oldest = oldest_of(ring); age < ring.size(); ++age) {
        const uint32_t slot = (oldest + age) % ape::event::slots;
        const ape::event& event = ring[slot];
        if (const uint32_t time = event.pass_and_time >> 8) {
            print("%04d %6d  %x  %4x  %08x %08x %s\n", pass_of(event) * event.slots + slot, time, event.type, event.id,
                  event.data1, event.data2, meaning_of(event));
        }
    }
    print("\n");
}

void cdbg_show_comm_channel(section_flags flags) {
    const registers physical(view::rodod, 0xB0000010, 2), of_vfs(view::rodod, 0xB0000020, 4);
    const channels kinds[] = {{"pf", 0x60200000, 0x100, 32, physical},
                              {"pfRoot", 0x60200080, 0x100, 32, physical, 32},
                              {"vf", 0x60204000, 0x80, 128, of_vfs}};
    if (flags.verbose) {
        physical.dump();
        of_vfs.dump();
    } else if (physical.words == dwords(2) && of_vfs.words == dwords(4)) {
        print(" No active comm channel int from host\n");
    }
    for (const channels& kind : kinds) (flags.verbose ? show_pending : show_interrupting)(kind);
    print("\n");
}

void cdbg_show_hwrmlog(section_flags) {
    constexpr uint32_t microsecond_timer = 0xB00110A8, record_size = sizeof(ape::request_record);

    const auto log = fetch_as<ape::request_log_header>(view::ape, ape::request_log);
    if (log.signature != log.valid || log.written == 0) return print("no valid HWRM Time log!!\n");

    const uint32_t records = ape::request_log + log.offset;
    print("hwrmlog[%d]@%x: index=%d cur:%s\n", log.slots, records, log.written,
          cdbg_fmt_usec(fetch(view::rodod, microsecond_timer)));
    print("  note: chD[S] where D is channel, S is seq_id%%256\n"
          "        > is request, < is response.\n\n");

    std::optional<ape::request_record> before;
    for (uint32_t number = log.written - std::min<uint32_t>(log.written, log.slots); number < log.written; ++number) {
        const auto record = fetch_as<ape::request_record>(view::ape, records + number % log.slots * record_size);
        show_request(number, record, before);
        before = record;
    }
    print("\n");
}
