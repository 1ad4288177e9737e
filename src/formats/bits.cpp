#include "formats/bits.h"
#include <algorithm>

namespace formats {

namespace {

// The part of a field that is in one 32-bit word.
struct piece {
    size_t word;
    unsigned shift, width;
    uint32_t mask() const { return (0xFFFFFFFF >> (32 - width)) << shift; }
};

piece piece_at(field where, unsigned done) {
    const unsigned bit = where.low + done, shift = bit % 32;
    return {bit / 32, shift, std::min(32 - shift, where.width - done)};
}

}

uint64_t get(std::span<const uint32_t> words, field where) {
    uint64_t value = 0;
    for (unsigned done = 0; done < where.width && done < 64;) {
        const piece next = piece_at(where, done);
        if (next.word >= words.size()) break;
        value |= uint64_t{(words[next.word] & next.mask()) >> next.shift} << done;
        done += next.width;
    }
    return value;
}

void set(std::span<uint32_t> words, field where, uint64_t value) {
    for (unsigned done = 0; done < where.width;) {
        const piece next = piece_at(where, done);
        if (next.word >= words.size()) break;
        words[next.word] =
            (words[next.word] & ~next.mask()) | (static_cast<uint32_t>(value << next.shift) & next.mask());
        value >>= next.width;
        done += next.width;
    }
}

}
