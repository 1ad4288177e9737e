// The receive queues, one for each class of service of a port, as a host has programmed them. Frames pass them at once.
// Only while the receive engine is stopped do they wait in the packet buffers, and a queue that runs out of those asks
// the partner to pause its class.
#pragma once
#include "adapter/packets/statistics.h"
#include "adapter/packets/wire.h"
#include "adapter/parts/table.h"
#include <deque>

namespace adapter {

class ReceiveQueues {
public:
    using Resume = std::function<void(uint8_t port, uint32_t tag, WireFrame& frame)>;
    using Pause = std::function<void(uint8_t port, uint32_t priority, bool stop)>;
    // RESUME gets each frame that has waited. PAUSE is told when a class has to stop, and when it may go on.
    ReceiveQueues(Chip& board, Statistics& counters, Resume resume, Pause pause);
    ReceiveQueues(const ReceiveQueues&) = delete;

    // TAG: TPID << 16 | TCI, or 0. Returns whether the frame goes on now. Else it has been dropped, or taken to wait.
    bool pass(uint8_t port, uint32_t tag, WireFrame& frame);

private:
    static constexpr uint32_t most_queues = 64;
    static constexpr Table::Layout lookup{0x214E24, 0x214E28, 1, 64};
    struct Waiting {
        uint8_t port;
        uint32_t queue, tag;
        WireFrame frame;
    };
    struct Queue {
        uint32_t used = 0; // buffers
        bool stopped = false;
    };

    bool engine_runs();
    void drain();
    void account();
    void pause_class(uint32_t queue, bool stop);

    Chip& chip;
    Statistics& statistics;
    Table by_class; // queues, by port and class
    Resume go_on;
    Pause ask_partner;
    std::deque<Waiting> waiting; // the oldest first
    bool draining = false;
    std::array<Queue, most_queues> queues{};
};

}
