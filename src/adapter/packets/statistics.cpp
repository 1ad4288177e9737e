#include "adapter/packets/statistics.h"
#include "adapter/packets/headers.h"

namespace adapter {

void Statistics::show(std::ranges::contiguous_range auto& counters, uint32_t select, uint32_t data) {
    registers.claim(data, sizeof counters[0], [this, &counters, select, data](uint32_t address) {
        const uint32_t chosen = registers.stored(select);
        return chosen < counters.size() ? formats::get<uint32_t>(formats::bytes_of(counters[chosen]), address - data)
                                        : 0;
    });
}

Statistics::Statistics(Bus& bus) : registers(bus) {
    show(contexts, 0x380600, 0x380608);
    show(queues, 0x380A80, 0x380A88);
}

void Statistics::Direction::count(formats::bytes frame) {
    const Cast cast = cast_of(frame);
    ++packets[cast];
    bytes[cast] += frame.size();
}

void Statistics::count_turned_back(uint8_t port, formats::bytes frame) {
    add(size_t{turned_back_packets} + cast_of(frame), port, 1);
    add(size_t{turned_back_bytes} + cast_of(frame), port, frame.size());
}

void Statistics::add(size_t counter, uint8_t port, size_t amount) {
    constexpr uint32_t port_counters = 0x380800; // a row for each counter, with 64 bits for each port
    const auto low = static_cast<uint32_t>(port_counters + 0x40 * counter + 8u * port);
    const uint64_t sum = registers.stored(low) + uint64_t{amount};
    registers.stored(low) = static_cast<uint32_t>(sum);
    registers.stored(low + 4) += static_cast<uint32_t>(sum >> 32);
}

}
