#include "adapter/lookups/actions.h"
#include "adapter/lookups/translation.h"
#include "adapter/packets/headers.h"

namespace adapter {

namespace {

using formats::field;

constexpr uint32_t modes = 0x604, regions = 0x608, mirrors = 0x620;
constexpr uint32_t groups_on = 8, group_pointer = 0x8000;
constexpr field region_line{0, 16}, region_size{16, 3}, region_format{19, 3};

struct NatPointers {
    field address, port;
};

struct Format {
    uint32_t bytes;
    // The fields of an action record. A field without a width doesn't exist in this format.
    field target, mirror, drop, hit, encapsulation{}, counter{}, counts{};
    NatPointers source{}, destination{};
    field for_source{}; // whether the shared pointers are for the source or the destination
};
constexpr NatPointers shared_nat{{12, 10}, {22, 12}};
constexpr field is_source{11, 1};
// clang-format off
constexpr Format formats_of_regions[] = {
    {2,  {0, 12},   {12, 2},  {14, 1},  {15, 1}},
    {1,  {0, 5},    {5, 2},   {},       {7, 1}},
    {4,  {16, 12},  {28, 2},  {30, 1},  {31, 1}},
    {4,  {16, 12},  {28, 2},  {30, 1},  {31, 1},  {0, 11}},
    {8,  {48, 12},  {},       {62, 1},  {63, 1},  {0, 11},  {},      {},      shared_nat, shared_nat, is_source},
    {8,  {48, 12},  {},       {62, 1},  {63, 1},  {0, 11},  {},      {},      shared_nat, shared_nat, is_source},
    {8,  {48, 12},  {60, 2},  {62, 1},  {63, 1},  {0, 11},  {},      {},      shared_nat, shared_nat, is_source},
    {16, {109, 12}, {123, 2}, {125, 1}, {126, 1}, {28, 11}, {0, 14}, {17, 1},
         {{65, 10}, {75, 12}}, {{39, 10}, {49, 12}}},
};
// clang-format on

}

struct Actions::Record {
    const Format& format;
    uint32_t address;                // of the first 32-bit word that holds the record
    uint16_t shift;                  // number of bits before the record in that word
    std::array<uint32_t, 4> words{}; // may hold neighbouring records too

    uint32_t get(field where) const {
        return static_cast<uint32_t>(formats::get(words, {static_cast<uint16_t>(where.low + shift), where.width}));
    }
    Translation translation() const {
        if (format.source.address.width == 0) return {};

        const Translation::End source{get(format.source.address), get(format.source.port)},
            destination{get(format.destination.address), get(format.destination.port)};
        if (format.for_source.width == 0) return {source, destination};
        return get(format.for_source) ? Translation{source, {}} : Translation{{}, destination};
    }
};

// Returns the action record with the number POINTER, or nothing if there is none.
std::optional<Actions::Record> Actions::record_at(uint32_t pointer) const {
    const auto place = find_record(engine, regions, region_size, 128, pointer);
    if (!place) return {};

    const Format& format = formats_of_regions[formats::get(place->region, region_format)];
    const uint32_t byte = 8 * formats::get(place->region, region_line) + place->number * format.bytes;
    Record record{format, Engine::sram + (byte & ~3u), static_cast<uint16_t>(8 * (byte & 3))};
    for (uint32_t i = 0; 4 * i < format.bytes; ++i) record.words[i] = engine.read(record.address + 4 * i);
    return record;
}

Targets Actions::act(uint32_t pointer) {
    if (pointer & group_pointer) {
        replicate(pointer);
    } else {
        obey(pointer);
    }
    return std::move(targets);
}

void Actions::obey(uint32_t pointer) {
    const auto record = record_at(pointer);
    if (!record) return;
    follow(*record);
    if (const uint32_t which = record->get(record->format.mirror)) mirror(which, record->get(record->format.drop));
}

// Carries out one action record. A record that is carried out is marked as used, even if it drops the frame.
void Actions::follow(const Record& record) {
    const Format& format = record.format;
    if (!record.get(format.hit)) {
        const uint32_t bit = format.hit.low + record.shift;
        engine.write(record.address + bit / 32 * 4, record.words[bit / 32] | 1u << bit % 32);
    }
    if (record.get(format.counts)) {
        const size_t tag = subject.stripped_tag != 0 ? header::tag : 0;
        counters.count(engine, record.get(format.counter), tag + subject.frame.size());
    }
    encapsulation = record.get(format.encapsulation);
    if (!record.get(format.drop))
        return targets.push_back({record.get(format.target), translated(engine, subject, record.translation())});

    uint32_t& dropped = engine.stored(drop_count);
    dropped = (dropped + 1) & 0xFFFF;
}

// Sends copies of the frame to the mirrors that WHICH selects. There are two mirrors, with a bit of WHICH and an action
// record for each.
void Actions::mirror(uint32_t which, bool dropped) {
    constexpr uint32_t on = 1 << 16, also_dropped = 1 << 18;
    for (uint32_t number = 0; number < 2; ++number) {
        const uint32_t control = which >> number & 1 ? engine.read(mirrors + 4 * number) : 0;
        if (!(control & on) || (dropped && !(control & also_dropped))) continue;
        if (const auto record = record_at(control & 0xFFFF)) follow(*record);
    }
}

// Carries out all action records of a group. Each record can send a copy of the frame. The group's first row holds the
// group's header and the numbers of six records, and each further row holds eight numbers.
void Actions::replicate(uint32_t pointer) {
    constexpr field members{119, 8}, valid{127, 1};
    constexpr uint32_t in_first_row = 6, row_bytes = 16;
    const uint32_t address = Engine::sram + row_bytes * (pointer & (group_pointer - 1));
    const auto header = engine.read_row<4>(address);
    if (!(engine.read(modes) & groups_on) || !formats::get(header, valid)) return;

    for (uint32_t i = 0; i < formats::get(header, members); ++i) {
        const uint32_t place = i < in_first_row ? i : i + 2;
        const uint32_t two = engine.read(address + place / 2 * 4);
        const uint32_t member = two >> 16 * (place % 2) & 0xFFFF;
        if (!(member & group_pointer)) obey(member);
    }
}

}
