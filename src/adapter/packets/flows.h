// Segments of a TCP flow that follow each other reach the host as one packet, if their VNIC wants that. A pushed
// segment ends it, as do a gap, other headers, a full packet and a while of silence.
#pragma once
#include "adapter/chip.h"
#include "adapter/packets/headers.h"
#include "adapter/packets/ways.h"
#include "formats/rings.h"
#include <list>

namespace adapter {

// A frame on its way to the host, or several in one.
struct Delivery {
    uint8_t port;
    Destination to;
    completion_tail verdict;
    size_t segments = 1;
};

class Flows {
public:
    using Host = std::function<void(const Delivery& done, formats::bytes frame, const Headers& headers)>;
    Flows(Chip& board, Host host); // claims registers of the block that joins them
    Flows(const Flows&) = delete;

    // A good frame goes to the host in its order, now or later.
    void take(const Delivery& arrived, formats::bytes frame, const Headers& headers);

private:
    struct Flow {
        Delivery delivery;
        Frame connection, common_headers, frame;
        Headers headers;       // of the first segment
        size_t segment_size;   // its payload
        uint32_t next_segment; // by its sequence number
        uint64_t heard_at;
        std::vector<std::weak_ptr<char>> rings; // which may be gone before it ends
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
