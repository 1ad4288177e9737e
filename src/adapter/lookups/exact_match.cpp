#include "adapter/lookups/exact_match.h"
#include "formats/crc.h"
#include <bit>

namespace adapter {

namespace {

constexpr uint32_t lookup3_start = 0x404, bucket_table = 0x20000, seeds = 0x30000, records = 0x80000;
constexpr size_t hashed_bytes = 52;
constexpr uint32_t buckets_of_a_hash = 2048;

uint32_t crc_of(const Engine& engine, formats::bytes key) {
    uint8_t folded = 0;
    for (const uint8_t byte : key) folded ^= byte;
    const auto [seed, position] = engine.read_row<2>(seeds + 8u * folded);

    const uint32_t in_order = formats::swapped(seed);
    const formats::bytes seed_bytes = formats::bytes_of(in_order);
    return position & 1 ? formats::crc32(seed_bytes, formats::crc32(key))
                        : formats::crc32(key, formats::crc32(seed_bytes));
}

// Returns the hash of a key of 13 words, by the public hash function lookup3. The first byte of each word is its
// highest.
uint32_t lookup3_of(uint32_t start, formats::bytes key) {
    uint32_t a, b, c;
    a = b = c = 0xDEADBEEF + static_cast<uint32_t>(key.size()) + start;
    const auto word = [&key](size_t n) { return static_cast<uint32_t>(formats::big_endian(key.subspan(4 * n, 4))); };
    const auto mix = [](uint32_t& x, uint32_t& y, uint32_t& z, int turn) {
        x -= z;
        x ^= std::rotl(z, turn);
        z += y;
    };
    size_t n = 0;
    for (; n + 3 < key.size() / 4; n += 3) {
        a += word(n);
        b += word(n + 1);
        c += word(n + 2);
        mix(a, b, c, 4);
        mix(b, c, a, 6);
        mix(c, a, b, 8);
        mix(a, b, c, 16);
        mix(b, c, a, 19);
        mix(c, a, b, 4);
    }
    a += word(n); // one of the 13 words is left

    const auto last = [](uint32_t& x, uint32_t y, int turn) { x = (x ^ y) - std::rotl(y, turn); };
    last(c, b, 14);
    last(a, c, 11);
    last(b, a, 25);
    last(c, b, 16);
    last(a, c, 4);
    last(b, a, 14);
    last(c, b, 24);
    return c;
}

// A key's record. It begins with the valid bit, the pointer to the action, and the priority; the key follows. The
// record fills rows of 128 bits, each from its highest bit down.
struct Record {
    static constexpr size_t before_key = 19;

    std::array<uint8_t, 64> bytes{};

    Record(const Engine& engine, uint32_t row, size_t key_bits) {
        for (size_t at = 0; 8 * at < before_key + key_bits; at += 16, ++row) {
            const auto words = engine.read_row<4>(records + 16 * row);
            std::ranges::reverse_copy(formats::bytes_of(words), bytes.begin() + static_cast<ptrdiff_t>(at));
        }
    }

    bool is_valid() const { return bytes[0] & 0x80; }
    Match match() const {
        const auto first =
            static_cast<uint32_t>(formats::big_endian(std::span(bytes).first(3))); // bits 4 to 0 are the key's
        return {first >> 7 & 0xFFFF, first >> 5 & 3};
    }
    bool has(const ExactKey& key) const {
        for (size_t i = 0; 8 * i < key.bits; ++i) {
            const auto two = static_cast<uint32_t>(bytes[i + 2] << 8 | (i + 3 < bytes.size() ? bytes[i + 3] : 0));
            if (static_cast<uint8_t>(two >> 5) != key.bytes[i]) return false;
        }
        return true;
    }
};

}

Hashes hashes_of(const Engine& engine, const ExactKey& key) {
    const auto hashed = formats::bytes(key.bytes).first(hashed_bytes);
    return {crc_of(engine, hashed), lookup3_of(engine.read(lookup3_start), hashed)};
}

std::optional<Match> find_exact(const Engine& engine, const ExactKey& key, const Hashes& hashes) {
    constexpr uint32_t pointer_valid = 0x4000;
    for (const uint32_t bucket :
         {hashes.crc % buckets_of_a_hash, buckets_of_a_hash + hashes.lookup3 % buckets_of_a_hash}) {
        const auto words = engine.read_row<2>(bucket_table + 8 * bucket);
        for (const uint32_t pointer : {words[0] & 0xFFFF, words[0] >> 16, words[1] & 0xFFFF, words[1] >> 16}) {
            if (!(pointer & pointer_valid)) continue;

            const Record record(engine, pointer & (pointer_valid - 1), key.bits);
            if (record.is_valid() && record.has(key)) return record.match();
        }
    }
    return {};
}

}
