// What a write to the NVRAM changes, as a file: a checksum, a size, the bytes before and after, and a seal.
#pragma once
#include "formats/bytes.h"
#include <optional>

namespace formats {

struct undo_record {
    uint32_t new_checksum;              // of all that is written
    std::vector<uint8_t> before, after; // of one size; empty: the item was new

    bool explains(bytes now) const; // every byte is the old one or the new one
};

std::vector<uint8_t> build_undo(bytes before, bytes after);
std::optional<undo_record> parse_undo(bytes file);

}
