#include "adapter/packets/classifier.h"
#include "adapter/packets/headers.h"
#include "formats/bits.h"

namespace adapter {

// A single tag is the outer and the inner one.
struct L2Key {
    explicit L2Key(const Subject& packet);

    uint64_t destination = 0;
    uint32_t outer_vlan = 0, inner_vlan = 0, tags = 0;
};

L2Key::L2Key(const Subject& packet) {
    const auto add_tag = [this](uint32_t tci) {
        inner_vlan = tci & 0xFFF;
        if (tags++ == 0) outer_vlan = inner_vlan;
    };
    const formats::bytes frame = packet.frame;
    destination = formats::big_endian(formats::slice(frame, 0, header::mac));
    if (packet.stripped_tag != 0) add_tag(packet.stripped_tag);
    for (size_t at = header::macs; tags < 2 && is_tpid(formats::be16(frame, at), packet.configured_tpid);
         at += header::tag)
        add_tag(formats::be16(frame, at + 2));
}

namespace {

using formats::field;
using Key = std::array<uint32_t, 6>;

// Of an engine.
constexpr uint32_t base_config = 0, context_tcam_control = 0xA8, interface_contexts = 0x280, action_config = 0x604,
                   region_controls = 0x608, bridge_tcam_control = 0x78C, context_remaps = 0xA000,
                   bridge_remaps = 0xE000, action_sram = 0xC0000;
constexpr uint32_t engine_on = 2, tcam_on = 1, without_records = 1, bridge_on = 0x200;
constexpr uint32_t receive_interfaces = 0x14AF0D0; // a byte for each port

constexpr field region_line{0, 16}, region_size{16, 3}, region_format{19, 3};

// clang-format off
constexpr struct {
    uint32_t bytes;
    field target, drop;
} record_formats[] = { // by region_format
    {2,  {0, 12},   {14, 1}},
    {1,  {0, 5},    {}},
    {4,  {16, 12},  {30, 1}},
    {4,  {16, 12},  {30, 1}},
    {8,  {48, 12},  {62, 1}},
    {8,  {48, 12},  {62, 1}},
    {8,  {48, 12},  {62, 1}},
    {16, {109, 12}, {125, 1}},
};
// clang-format on

// Both TCAMs begin alike.
Key words_of(const L2Key& key, field tags, field valid) {
    constexpr field inner_vlan{0, 12}, outer_vlan{12, 12}, destination{24, 48};
    Key words{};
    formats::set(words, inner_vlan, key.inner_vlan);
    formats::set(words, outer_vlan, key.outer_vlan);
    formats::set(words, destination, key.destination);
    formats::set(words, tags, key.tags);
    formats::set(words, valid, 1);
    return words;
}

std::optional<uint32_t> lowest_match(const Table& tcam, const Key& key, field valid) {
    for (const auto& [index, entry] : tcam.entries()) {
        uint32_t differences = 0;
        for (size_t i = 0; i < std::min(key.size(), entry.data.size()); ++i)
            differences |= (key[i] ^ entry.data[i]) & entry.mask[i];
        if (differences == 0 && formats::get(entry.data, valid)) return index;
    }
    return {};
}

}

Classifier::Classifier(Chip& chip)
    : bus(chip.registers), tcams(chip.own<Tcams>()), wide_interfaces(chip.model.chip == chip_cfg::skarrow) {}

// A pointer counts the records of all regions.
std::optional<uint32_t> Classifier::act(Side side, uint32_t pointer) {
    for (uint32_t region = 0; region < 4; ++region) {
        const uint32_t control = read(side, region_controls + 4 * region);
        const uint32_t size_code = formats::get(control, region_size);
        const uint32_t count = size_code != 0 ? 128u << size_code : 0;
        if (pointer >= count) {
            pointer -= count;
            continue;
        }
        const auto& format = record_formats[formats::get(control, region_format)];
        const uint32_t address = action_sram + 8 * formats::get(control, region_line) + pointer * format.bytes;
        std::array<uint32_t, 4> record{};
        for (uint32_t word = 0; 4 * word < format.bytes; ++word)
            record[word] = read(side, (address & ~3u) + 4 * word) >> 8 * (address & 3);
        if (formats::get(record, format.drop)) return {};
        return static_cast<uint32_t>(formats::get(record, format.target));
    }
    return {};
}

std::optional<uint32_t> Classifier::target(Side side, const L2Key& key, uint32_t interface, uint32_t default_context) {
    constexpr uint32_t no_lookup = 1 << 17;
    constexpr field tag_count{156, 2}, source_interface{72, 8};
    if (!(read(side, base_config) & engine_on)) return {};

    const field valid = {static_cast<uint16_t>(wide_interfaces ? 170 : 166), 1};
    Key words = words_of(key, tag_count, valid);
    formats::set(words, source_interface, interface);
    const auto match =
        read(side, context_tcam_control) & tcam_on ? lowest_match(tcams.l2_context[side], words, valid) : std::nullopt;

    const uint32_t context = read(side, match ? context_remaps + 8 * *match : interface_contexts + 8 * default_context);
    if (!(context & no_lookup)) return {};
    const uint32_t value = context & (no_lookup - 1);
    return read(side, action_config) & without_records ? value : act(side, value);
}

std::optional<uint32_t> Classifier::bridge(const L2Key& key) {
    constexpr field tag_count{72, 2}, valid{79, 1};
    constexpr uint32_t in_use = 0x20;
    if (!(read(transmit, action_config) & bridge_on) || !(read(transmit, bridge_tcam_control) & tcam_on)) return {};

    const auto match = lowest_match(tcams.veb, words_of(key, tag_count, valid), valid);
    const uint32_t remap = match ? read(transmit, bridge_remaps + 4 * *match) : 0;
    return remap & in_use ? std::optional(remap & (in_use - 1)) : std::nullopt;
}

uint32_t Classifier::ports_for(const Subject& leaving, uint32_t function, uint32_t interface) {
    const L2Key key(leaving);
    const auto ports = target(transmit, key, interface, function);
    return ports ? bridge(key).value_or(*ports) : 0;
}

std::vector<uint16_t> Classifier::vnics_for(const Subject& arrived, uint32_t port) {
    const auto vnic = target(receive, L2Key(arrived), bus.read(receive_interfaces) >> 8 * port & 0xFF, port);
    return vnic ? std::vector{static_cast<uint16_t>(*vnic)} : std::vector<uint16_t>{};
}

}
