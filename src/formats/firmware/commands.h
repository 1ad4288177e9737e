// The commands that a host can write to the firmware's debug mailbox. A command's parameters are at the start of the
// mailbox's buffer.
#pragma once
#include <cstdint>

namespace firmware {

enum class mailbox_status : uint32_t { idle, requested, in_progress };
enum class command_type : uint32_t { memory = 1, cache = 2 };

// The results that the tool and the simulated firmware use. The table in mailbox.h has the names of all results.
enum command_result : int16_t {
    done = 0,
    failed = -1,
    bad_command = -2,
    invalid = -4,
    fault = -5,
    busy = -8,
    no_device = -13,
    no_access = -14,
    bad_address = -17,
    bad_size = -18,
    bad_alignment = -20,
    too_big = -21,
};

struct memory_command {
    enum : uint8_t { read, write, fill }; // a fill has one item as its input, and repeats it
    static constexpr uint32_t unchecked = 1;

    uint8_t op, width;
    uint16_t unused;
    uint32_t flags, address, length;
};

struct cache_command {
    static constexpr uint32_t flush = 1, invalidate = 2;

    uint32_t unused, flags, address, length; // if LENGTH is 0, the complete cache is meant
};

}
