// The receive queues of the chip. Each port has a queue for each class of service. The queues are used only if a driver
// has set up the port without the firmware. Normally a frame passes through its queue without delay. If the receive
// engine is stopped, the frame waits in the chip's packet buffers. If a queue runs out of buffers, the chip asks the
// link partner to pause the queue's priority class.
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
    // RESUME is called with each frame that had to wait, as soon as the frame can be delivered. PAUSE is called when
    // the link partner must stop sending a priority class, and when it may continue.
    ReceiveQueues(Chip& board, Statistics& counters, Resume resume, Pause pause);
    ReceiveQueues(const ReceiveQueues&) = delete;

    // Puts FRAME into its queue. TAG is the VLAN tag that was removed from the frame (TPID << 16 | TCI), or 0. Returns
    // true if the caller must deliver the frame now. Returns false if the frame was dropped, or if it waits in the
    // queue.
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
        uint32_t used = 0; // in buffers of 128 bytes
        bool stopped = false;
    };

    bool engine_runs();
    void drain();
    void account();
    void pause_class(uint32_t queue, bool stop);

    Chip& chip;
    Statistics& statistics;
    Table by_class; // the queue's number, by port and class
    Resume go_on;
    Pause ask_partner;
    std::deque<Waiting> waiting; // frames, the oldest first
    bool draining = false;
    std::array<Queue, most_queues> queues{};
};

}
