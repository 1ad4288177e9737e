// The receive queues of the chip: one for each class of service of a port. They are used only if a driver has
// programmed the port without the firmware. A frame passes its queue at once, unless the receive engine is stopped:
// then it waits in the packet buffers. If a queue runs out of buffers, the chip asks the link partner to pause that
// class.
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
    // RESUME is called with each frame that has waited, as soon as it may continue. PAUSE is called when a priority
    // class must stop, and when it may send again.
    ReceiveQueues(Chip& board, Statistics& counters, Resume resume, Pause pause);
    ReceiveQueues(const ReceiveQueues&) = delete;

    // Puts FRAME into its queue. TAG is the VLAN tag that was removed from the frame (TPID << 16 | TCI), or 0. Returns
    // true if the caller shall deliver the frame now. Returns false if the frame was dropped, or was taken to wait.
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
