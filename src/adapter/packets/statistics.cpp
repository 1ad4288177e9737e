#include "adapter/packets/statistics.h"

namespace adapter {

Statistics::Statistics(Bus& registers) {
    constexpr uint32_t select = 0x380600, data = 0x380608;
    registers.claim(data, sizeof(Context), [this, &registers](uint32_t address) {
        const uint32_t chosen = registers.stored(select);
        return chosen < contexts.size() ? formats::get<uint32_t>(formats::bytes_of(contexts[chosen]), address - data)
                                        : 0;
    });
}

void Statistics::Direction::count(formats::bytes frame) {
    const formats::bytes destination = formats::slice(frame, 0, 6);
    const size_t cast = std::ranges::count(destination, 0xFF) == 6 ? 2 : formats::get<uint8_t>(destination) & 1;
    ++packets[cast];
    bytes[cast] += frame.size();
}

}
