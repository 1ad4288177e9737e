// Writes the options of a TCP header, for each size and type that a spec can ask for.
#include "traffic/frames/draft.h"

using namespace traffic;

namespace {

constexpr uint8_t end_of_list = 0, no_operation = 1;
constexpr uint8_t kind_segment_size = 2, kind_window_scale = 3, kind_sack = 5, kind_time_stamps = 8;

struct choice {
    bool window_scale, segment_size, time_stamps;
    uint32_t sack_blocks, padding;
};

// The options for the type "all". The rows are for a size of 4, 8, ... 40 bytes.
// clang-format off
constexpr choice mixtures[] = {
    {true,  false, false, 0, 1}, {true,  true,  false, 0, 1}, {false, false, true,  0, 1}, {false, true,  true,  0, 2},
    {true,  true,  true,  0, 3}, {false, true,  false, 2, 2}, {false, true,  true,  1, 4}, {true,  false, true,  2, 1},
    {false, false, false, 4, 2}, {false, true,  false, 4, 2},
};

// The bytes before and after the time stamps, if the size is 12 bytes. The rows are in the order of tcpTSType.
struct wrapping {
    std::string_view before, behind;
};
constexpr wrapping wrappings[] = {
    {"\1\1", ""}, {"\1", "\1"}, {"\1", {"\0", 1}}, {"", "\1\1"}, {"", {"\0", 1}}, {"", "\x6E\x65"},
};
// clang-format on

choice choose(word type, uint32_t size) {
    if (type == word::ws && size >= 4) return {.window_scale = true, .padding = size - 3};
    if (type == word::mss && size >= 5) return {.segment_size = true, .padding = size - 4};
    if (type == word::ts && size >= 11) return {.time_stamps = true, .padding = size - 10};
    if (type == word::sack && size >= 11) return {.sack_blocks = (size - 3) / 8, .padding = (size - 3) % 8 + 1};
    if (type == word::all && size % 4 == 0) return mixtures[size / 4 - 1];
    return {.padding = whole_words(size)};
}

void add_time_stamps(draft& work, writer& out, size_t place) {
    const uint32_t given = work.spec.tcpOptionTsVal;
    out.u8(kind_time_stamps).u8(10);
    if (given != 0) {
        out.u32(given).u32(static_cast<uint32_t>(uint64_t{given} * 2 / 3));
    } else if (!work.model.empty()) {
        out.u32(formats::be32(work.model, place + 2)).u32(formats::be32(work.model, place + 6));
    } else {
        const uint32_t value = work.chance.below(268'433'333);
        out.u32(value).u32(work.chance.below(value));
    }
}

void add_sack(writer& out, uint32_t blocks) {
    constexpr uint32_t block_size = 512;

    out.u8(kind_sack).u8(8 * blocks + 2);
    for (uint32_t left = 1; blocks-- > 0; left += block_size + 1) out.u32(left).u32(left + block_size);
}

}

void l2_main_generate_tcp_options(draft& work, uint32_t size) {
    constexpr uint32_t segment_size = 4992, wrapped_size = 12;

    choice chosen = choose(work.spec.tcpOptionType, size);
    // Options that don't fit into the header are dropped.
    writer out(work.frame.first(work.at.bth), work.at.transport + formats::header::tcp);
    const auto pad = [&] {
        if (chosen.padding <= 1) return;
        out.u8(no_operation);
        --chosen.padding;
    };

    if (chosen.window_scale) {
        out.u8(kind_window_scale).u8(3).u8(0);
        pad();
    }
    if (chosen.segment_size) {
        out.u8(kind_segment_size).u8(4).u16(segment_size);
        pad();
    }
    if (chosen.time_stamps) {
        const uint32_t type = work.spec.tcpTSType;
        const wrapping around = size == wrapped_size && type < std::size(wrappings) ? wrappings[type] : wrapping{};
        out.bytes(formats::bytes_in(around.before));
        add_time_stamps(work, out, work.at.bth - out.left());
        out.bytes(formats::bytes_in(around.behind));
        pad();
    }
    if (chosen.sack_blocks != 0) add_sack(out, chosen.sack_blocks);
    while (chosen.padding > 1) pad();
    out.u8(end_of_list);
}
