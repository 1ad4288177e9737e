#include "adapter/packets/queues.h"
#include <utility>

namespace adapter {

namespace {

constexpr uint32_t engine_control = 0x1480000, engine_enabled = 1, engine_flush = 2;

// The registers of the buffer manager. Each of these addresses begins a row: one register for every queue, or one for
// every pool of buffers that queues share.
constexpr uint32_t xoff = 0x230300, xoff_end = 0x230500, most_buffers = 0x230900, reserved = 0x230B00, used = 0x230D00,
                   pool_of = 0x231000, consumed_of_pool = 0x231230;
constexpr uint32_t pools = 4, buffer_size = 128;

uint32_t buffers_for(const WireFrame& frame) {
    return static_cast<uint32_t>((frame.bytes.size() + buffer_size - 1) / buffer_size);
}

}

ReceiveQueues::ReceiveQueues(Chip& board, Statistics& counters, Resume resume, Pause pause)
    : chip(board), statistics(counters), by_class(board.registers, lookup), go_on(std::move(resume)),
      ask_partner(std::move(pause)) {
    // The flush bit always reads as 0, because a flush takes no time here.
    chip.registers.claim(
        engine_control, 4, [this](uint32_t address) { return chip.registers.stored(address) & ~engine_flush; },
        [this](uint32_t address, uint32_t value) {
            chip.registers.stored(address) = value;
            drain();
        });
    chip.registers.stored(engine_control) = engine_enabled;

    // Each of the first 20 queues has a register that isn't 0 while a pause frame blocks the queue. Writing 1 sets the
    // register to 0.
    constexpr uint32_t blocked = 0x1480E00;
    chip.registers.claim(blocked, 4 * 20, {}, [this](uint32_t address, uint32_t value) {
        chip.registers.stored(address) = value == 1 ? 0 : value;
    });
}

bool ReceiveQueues::engine_runs() { return chip.registers.latched(engine_control) & engine_enabled; }

bool ReceiveQueues::pass(uint8_t port, uint32_t tag, WireFrame& frame) {
    constexpr uint32_t class_of_priority = 0x210080, classes = 8;
    const uint32_t first = classes * port, priority = tag >> 13 & 7;
    const uint32_t class_of_service = chip.registers.read(class_of_priority + 4 * (first + priority)) % classes;
    const uint32_t number = by_class.entry(first + class_of_service).data[0] % most_queues;
    Queue& queue = queues[number];

    const bool fits = queue.used + buffers_for(frame) <= chip.registers.read(most_buffers + 4 * number);
    Statistics::Queue& counters = statistics.of_queue(number);
    (fits ? counters.received : counters.discarded).count(frame.bytes);
    if (!fits) {
        statistics.count(Statistics::rx_discards, port);
        return false;
    }
    if (waiting.empty() && engine_runs()) return true;

    queue.used += buffers_for(frame);
    waiting.push_back({port, number, tag, std::move(frame)});
    account();
    return false;
}

// Delivers the waiting frames. This frees buffers, so the link partner may resume a paused class while this function
// still runs. The frames that arrive then are delivered after those that were already waiting.
void ReceiveQueues::drain() {
    if (std::exchange(draining, true)) return;
    while (!waiting.empty() && engine_runs()) {
        Waiting next = std::move(waiting.front());
        const uint32_t freed = buffers_for(next.frame);
        go_on(next.port, next.tag, next.frame);
        waiting.pop_front();
        queues[next.queue].used -= freed;
        account();
    }
    draining = false;
}

// Updates the registers that count used buffers, and then pauses or resumes the priority classes of the queues. Each
// queue has some reserved buffers, and can take more from a pool that several queues share. The class of a queue is
// paused if the queue has used all its reserved buffers, and if the reserved buffers and the used part of the pool
// together reach a threshold.
void ReceiveQueues::account() {
    Bus& bus = chip.registers;
    const auto pool = [&](uint32_t queue) { return bus.read(pool_of + 4 * queue) % pools; };
    std::array<uint32_t, pools> consumed{};
    for (uint32_t n = 0; n < most_queues; ++n) {
        const uint32_t own = queues[n].used != 0 ? bus.read(reserved + 4 * n) : 0;
        if (queues[n].used > own) consumed[pool(n)] += queues[n].used - own;
        bus.stored(used + 4 * n) = queues[n].used;
    }
    for (uint32_t n = 0; n < pools; ++n) bus.stored(consumed_of_pool + 4 * n) = consumed[n] << 16;

    for (uint32_t n = 0; n < most_queues; ++n) {
        Queue& queue = queues[n];
        if (queue.used == 0 && !queue.stopped) continue;
        const uint32_t own = bus.read(reserved + 4 * n),
                       threshold = bus.read((queue.stopped ? xoff_end : xoff) + 4 * n);
        const bool stop = queue.used != 0 && queue.used >= own && own + consumed[pool(n)] >= threshold;
        if (std::exchange(queue.stopped, stop) != stop) pause_class(n, stop);
    }
}

// Pauses or resumes the queue's priority class on every port that the registers name for this queue.
void ReceiveQueues::pause_class(uint32_t queue, bool stop) {
    constexpr uint32_t outputs = 0x216980, priorities = 0x216AC0, enabled = 8;
    for (uint8_t port = 0; port < chip.ports.size(); ++port) {
        const uint32_t output = chip.registers.read(outputs + 4 * queue) >> 4 * port & 0xF;
        if (!(output & enabled)) continue;
        ask_partner(port, chip.registers.read(priorities + 4 * (output % enabled)) >> 3 * port & 7, stop);
    }
}

}
