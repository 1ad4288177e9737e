#include "adapter/packets/queues.h"

namespace adapter {

bool ReceiveQueues::take(uint8_t port, uint32_t tag, formats::bytes frame) {
    constexpr uint32_t class_of_priority = 0x210080, most_blocks = 0x230900, block_size = 128, classes = 8;
    const uint32_t first = classes * port, priority = tag >> 13 & 7;
    const uint32_t class_of_service = registers.read(class_of_priority + 4 * (first + priority)) % classes;
    const uint32_t queue = by_class.entry(first + class_of_service).data[0];

    const bool fits = frame.size() <= size_t{block_size} * registers.read(most_blocks + 4 * queue);
    Statistics::Queue& counters = statistics.of_queue(queue);
    (fits ? counters.received : counters.discarded).count(frame);
    return fits;
}

}
