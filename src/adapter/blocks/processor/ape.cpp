// The firmware of the APE, the processor that talks to the board's management controller. Only its memory is simulated:
// a header, logs, and the data of NC-SI, the protocol of management controllers. No controller has used it yet.
#include "formats/firmware/ape.h"
#include "adapter/parts/scratchpad.h"
#include "formats/requests/debug_requests.h"

namespace adapter {

namespace {

namespace ape = firmware::ape;

// Converts an address that the APE uses into the address at which the management processor sees the same byte. The
// class Scratchpad takes only the latter.
constexpr uint32_t shared(uint32_t own) { return own - ape::shared_memory + place::ape + 0x124000; }
constexpr uint32_t header = shared(ape::header_address), ncsi = shared(ape::ncsi_address);
constexpr uint32_t requests = ape::request_log - ape_own_view + place::ape;

constexpr uint16_t log_offset = 0x1400, log_slots = 128, request_slots = 64;

uint32_t seconds(Scratchpad& memory) { return memory.now() / 10; }

void beat(Scratchpad& memory) { memory.put(header + offsetof(ape::header, heartbeat), seconds(memory)); }

void log(Scratchpad& memory, ape::log_event code, uint32_t parameter) {
    constexpr uint32_t once = 1 << 28, index = header + offsetof(ape::header, log_index);

    const uint32_t number = memory.get<uint32_t>(index) + 1;
    memory.put(shared(ape::shared_memory + log_offset) + number % log_slots * uint32_t{sizeof(ape::log_entry)},
               ape::log_entry{parameter << 8 | static_cast<uint8_t>(code), once | seconds(memory)});
    memory.put(index, number);
}

void publish_header(Scratchpad& memory) {
    constexpr uint32_t by_pcie = 1;

    memory.put(header, ape::header{.signature = ape::header::valid,
                                   .segment_length = sizeof(ape::header),
                                   .init_count = 1,
                                   .name = "simulation",
                                   .version = 0x01000000,
                                   .log_offset = log_offset,
                                   .log_length = log_slots * sizeof(ape::log_entry)});
    memory.watch(header + offsetof(ape::header, heartbeat), 4, [&memory] { beat(memory); });
    log(memory, ape::log_event::reset, by_pcie);
    log(memory, ape::log_event::core_reset, 0);
}

void publish_ncsi(const Model& model, Scratchpad& memory) {
    constexpr uint32_t package_ready = 1 << 4, ready_in_initial_state = 3 << 2, serdes = 1 << 20;

    ape::ncsi_data data = {.signature = ape::ncsi_data::valid,
                           .channel_count = model.functions,
                           .build_time = "09:00:00",
                           .build_date = "Nov  9 2021",
                           .flags = package_ready};
    for (ape::ncsi_channel& channel : std::span(data.channels, model.functions)) {
        channel.state = ready_in_initial_state;
        channel.link_status = serdes;
    }
    memory.put(ncsi, data);
}

void log_message(Chip& chip, uint32_t message) {
    auto& memory = chip.own<Scratchpad>();
    constexpr uint32_t written = requests + offsetof(ape::request_log_header, written);
    constexpr uint32_t records = requests + sizeof(ape::request_log_header);

    const auto number = memory.get<uint32_t>(written);
    memory.put(records + number % request_slots * uint32_t{sizeof(ape::request_record)},
               ape::request_record{message, static_cast<uint32_t>(chip.clock.now() / 1000)});
    memory.put(written, number + 1);
}

void log_exchange(Chip& chip, uint16_t type, uint16_t sequence, uint8_t channel) {
    const uint32_t message = (type & 0xFFFu) | (sequence & 0xFFu) << 12 | uint32_t{channel} << 20;
    log_message(chip, message);
    log_message(chip, message | ape::request_record::response);
}

// Adds a request to the APE's log, unless it is a debug request. When the tool reads the chip, it sends so many debug
// requests that no other request would stay in the log.
void log_request(const Call& call) {
    if (debug_request::is_one(call.type())) return;
    log_exchange(call.chip, call.type(), call.in<hwrm_req_hdr_t>().seq_id, call.function);
}

struct Events {
    uint32_t count = 0;
};

void note_driver(const Call& call) {
    const bool loads = call.type() == HWRM_FUNC_DRV_RGTR;
    if (!loads && call.type() != HWRM_FUNC_DRV_UNRGTR) return;
    if (call.error()) return;

    auto& memory = call.chip.own<Scratchpad>();
    const uint32_t number = call.chip.own<Events>().count++;
    memory.put(shared(ape::event_ring) + number % ape::event::slots * uint32_t{sizeof(ape::event)},
               ape::event{ape::event::asynchronous, loads ? ape::event::driver_loads : ape::event::driver_unloads, 0,
                          memory.now() << 8 | (number / ape::event::slots & 0xFF),
                          uint32_t{call.port()} << 16 | call.function});
}

}

void add_ape(Chip& chip) {
    auto& memory = chip.own<Scratchpad>();
    publish_header(memory);
    publish_ncsi(chip.model, memory);
    memory.put(requests,
               ape::request_log_header{ape::request_log_header::valid, sizeof(ape::request_log_header), request_slots});
    log_exchange(chip, HWRM_VER_GET, 0, 0); // the APE's own first request, which its mailbox still holds
    chip.firmware.observe(log_request);
    chip.firmware.observe(note_driver);
}

}
