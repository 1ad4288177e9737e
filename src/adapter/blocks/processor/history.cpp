// The firmware's history of the requests that it has received and of its responses.
#include "adapter/parts/scratchpad.h"
#include "formats/firmware/anchors.h"
#include "formats/firmware/header.h"

namespace adapter {

namespace {

using firmware::hwrm_history;
using Entry = firmware::hwrm_history_entry;

constexpr uint32_t descriptor = place::crt + place::history;
constexpr uint32_t type_filter = descriptor + 0x20, vf_filter = descriptor + 0x90, entries = descriptor + 0x100;
constexpr uint8_t entry_count = 50;
static_assert(entries + entry_count * sizeof(Entry) <= place::crt + place::text_trace);

bool has_bit(Scratchpad& memory, uint32_t bitmap, uint32_t bit) {
    return memory.get<uint8_t>(bitmap + bit / 8) >> bit % 8 & 1;
}

bool is_wanted(const Call& call, Scratchpad& memory) {
    const auto bit = firmware::filter_bit(call.type());
    if (bit && has_bit(memory, type_filter, *bit)) return false;

    const auto controls = memory.get<hwrm_history>(descriptor);
    if (controls.channel != 0 && controls.channel == call.function) return true;
    if (call.from_vf()) return !has_bit(memory, vf_filter, call.vf());
    return controls.pf_mask >> call.function & 1;
}

void append(Scratchpad& memory, uint8_t channel, uint16_t code, formats::bytes message) {
    Entry added = {memory.now(), 0, code, {}};
    message = message.first(std::min(message.size(), sizeof added.message));
    added.length_and_channel = static_cast<uint16_t>(message.size() % sizeof added.message | uint32_t{channel} << 7);
    std::ranges::copy(message, added.message);

    auto controls = memory.get<hwrm_history>(descriptor);
    memory.put(entries + controls.current % entry_count * uint32_t{sizeof added}, added);
    controls.current = static_cast<uint8_t>((controls.current + 1) % entry_count);
    memory.put(descriptor, controls);
}

// Returns a request without the zeros that fill the rest of its window. A request doesn't contain its own length, so
// the zeros at its end show where it ends.
formats::bytes request_of(const Call& call) {
    formats::bytes request = call.request;
    while (request.size() > sizeof(hwrm_req_hdr_t) && formats::get<uint64_t>(request.last(8)) == 0)
        request = request.first(request.size() - 8);
    return request;
}

void record(const Call& call) {
    auto& memory = call.chip.own<Scratchpad>();
    if (!is_wanted(call, memory)) return;

    append(memory, call.function, call.type(), request_of(call));
    append(memory, call.function, Entry::response, std::span(call.response).first(call.length));
}

}

void add_history(Chip& chip) {
    auto& memory = chip.own<Scratchpad>();
    const uint32_t every_function = (1u << chip.model.functions) - 1;
    memory.put(descriptor, hwrm_history{hwrm_history::valid, entry_count, 0, 0, entries, every_function, 0, type_filter,
                                        vf_filter});
    memory.set(place::crt_header, firmware::cfw_shmem["hwrm_history_offset"], descriptor);

    std::ranges::fill(memory.at(vf_filter, hwrm_history::vf_filter_dwords * 4), 0xFF);
    for (const auto [first, last] : firmware::default_filter) {
        for (uint32_t bit = *firmware::filter_bit(first); bit <= *firmware::filter_bit(last); ++bit)
            memory.at(type_filter + bit / 8, 1)[0] |= static_cast<uint8_t>(1 << bit % 8);
    }
    memory.guard(descriptor, entries - descriptor);
    chip.firmware.observe(record);
}

}
