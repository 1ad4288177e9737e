// Joins the received segments of a TCP flow into one packet (TPA), if their VNIC is set to do so. The packet is
// delivered after a segment with the PSH flag, when a segment is missing or has other headers, when the packet is full,
// or when no segment has arrived for a while.
#pragma once
#include "adapter/chip.h"
#include "adapter/packets/headers.h"
#include "adapter/packets/ways.h"
#include "formats/rings.h"
#include <list>

namespace adapter {

// What is delivered to the driver: a single frame, or several segments that were joined into one packet.
struct Delivery {
    uint8_t port;
    Destination to;
    completion_tail verdict;
    size_t segments = 1;
};

class Flows {
public:
    using Host = std::function<void(const Delivery& done, formats::bytes frame, const Headers& headers)>;
    Flows(Chip& board, Host host); // claims the registers of the block that joins segments
    Flows(const Flows&) = delete;

    // Receives an undamaged frame. Delivers it to the driver, or keeps it to join it with the next frames of its flow.
    // The frames of a flow are delivered in order.
    void take(const Delivery& arrived, formats::bytes frame, const Headers& headers);

private:
    struct Flow {
        Delivery delivery;
        Frame connection, common_headers, frame;
        Headers headers;       // of the first segment
        size_t segment_size;   // payload of the first segment
        uint32_t next_segment; // sequence number of the segment that must follow
        uint64_t heard_at;
        std::vector<std::weak_ptr<char>> rings; // rings can be freed before the flow ends
    };
    using Place = std::list<Flow>::iterator;

    bool can_join(const Delivery& arrived, formats::bytes frame, const Headers& headers) const;
    bool continues(const Flow& flow, formats::bytes frame, const Headers& headers) const;
    void end(Place flow);
    void end_if(const std::function<bool(const Flow&)>& is_over);

    Chip& chip;
    Host deliver;
    std::list<Flow> open;
};

}
