// The chip's statistics counters. There are three groups:
// - A context counts the frames of one PCI function.
// - The counters of a port count errors, dropped frames, and frames that the chip has delivered to this port directly,
//   without a cable. The port's MAC counts the frames on the cable.
// - The counters of a queue are used only if a driver has set up the port without the firmware.
#pragma once
#include "adapter/bus.h"
#include "formats/bytes.h"
#include <array>
#include <ranges>

namespace adapter {

class Statistics {
public:
    using ByCast = std::array<uint64_t, 3>; // unicast, multicast, broadcast
    struct Direction {
        ByCast packets{};
        uint64_t discarded = 0, errors = 0;
        ByCast bytes{};

        void count(formats::bytes frame);
    };
    struct Context {
        Direction received, sent;
        std::array<uint64_t, 4> joined{}; // segments, their bytes, packets made of them, and aborted packets

        void count_joined(size_t segments, size_t size) {
            joined[0] += segments;
            joined[1] += size;
            ++joined[2];
        }
    };
    struct Amount {
        uint64_t frames = 0, bytes = 0;

        void count(formats::bytes frame) {
            ++frames;
            bytes += frame.size();
        }
    };
    struct Queue {
        Amount received, discarded, sent;
    };

    enum PortCounter : size_t { rx_discards, rx_errors, tx_errors = 3, turned_back_packets, turned_back_bytes = 7 };

    explicit Statistics(Bus& bus); // makes the registers show the selected context and queue
    Statistics(const Statistics&) = delete;

    Context& of(uint8_t function) { return contexts[function % contexts.size()]; }
    Queue& of_queue(uint32_t number) { return queues[number % queues.size()]; }
    void count(PortCounter counter, uint8_t port) { add(counter, port, 1); }
    void count_turned_back(uint8_t port, formats::bytes frame);

private:
    void show(std::ranges::contiguous_range auto& counters, uint32_t select, uint32_t data);
    void add(size_t counter, uint8_t port, size_t amount);

    Bus& registers;
    std::array<Context, 48> contexts{};
    std::array<Queue, 64> queues{};
};

}
