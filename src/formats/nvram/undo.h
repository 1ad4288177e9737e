// What a write to the NVRAM changes, as a file: two checksums, a size, the bytes before and after, and a seal.
#pragma once
#include "formats/bytes.h"
#include <optional>

namespace formats {

struct undo_record {
    uint32_t new_checksum;              // of all that is written: the same for all items that end with their CRC
    uint32_t body_checksum;             // without the last dword, which tells those apart
    std::vector<uint8_t> before, after; // of one size; empty: the item was new

    bool explains(bytes now) const;    // every byte is the old one or the new one
    bool is_twin_of(bytes item) const; // it has the checksum of what is written, but other bytes
};

std::vector<uint8_t> build_undo(bytes before, bytes after);
std::optional<undo_record> parse_undo(bytes file);

}
