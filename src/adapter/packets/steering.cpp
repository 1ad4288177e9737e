#include "adapter/packets/steering.h"
#include "adapter/packets/offloads.h"
#include "formats/bits.h"

namespace adapter {

namespace {

using formats::field, formats::get;

constexpr uint32_t vnics = 0x1401000, wide_vnics = 0x1448000, contexts = 0x1404000, indirection = 0x1420000,
                   indirection_places = 0x1446000, priority_classes = 0x210080;

// The settings by which a VNIC chooses a ring group for a frame. They come from the VNIC's table entry.
struct VnicEntry {
    bool by_default_ring, by_hash, by_load_balance, by_class;
    uint32_t default_ring, mru, hash_context, class_context;
};

VnicEntry narrow_vnic(Bus& registers, uint16_t vnic) {
    constexpr field default_ring{0, 10}, mru{10, 14}, class_context{24, 8}, by_class{32, 1}, hash_context{33, 8},
        by_hash{41, 1}, by_load_balance{42, 1}, by_default_ring{43, 1};
    const std::array words = {registers.read(vnics + 8u * vnic), registers.read(vnics + 8u * vnic + 4)};
    const auto of = [&](field where) { return static_cast<uint32_t>(get(words, where)); };
    return {of(by_default_ring) != 0, of(by_hash) != 0, of(by_load_balance) != 0, of(by_class) != 0,
            of(default_ring),         of(mru),          of(hash_context),         of(class_context)};
}

VnicEntry wide_vnic(Bus& registers, uint16_t vnic) {
    constexpr field default_ring{0, 12}, class_context{32, 8}, by_class{63, 1}, hash_context{64, 8}, by_hash{93, 1},
        by_load_balance{94, 1}, by_default_ring{95, 1}, mru{128, 16};
    std::array<uint32_t, 5> words;
    for (uint32_t n = 0; n < words.size(); ++n)
        words[n] = registers.latched(wide_vnics + 32u * vnic + 4 * n); // storage: the driver may have moved the window

    const auto of = [&](field where) { return static_cast<uint32_t>(get(words, where)); };
    return {of(by_default_ring) != 0, of(by_hash) != 0, of(by_load_balance) != 0, of(by_class) != 0,
            of(default_ring),         of(mru),          of(hash_context),         of(class_context)};
}

std::array<uint32_t, 16> context_at(Bus& registers, uint32_t context) {
    std::array<uint32_t, 16> words;
    for (uint32_t n = 0; n < words.size(); ++n) words[n] = registers.read(contexts + 64 * context + 4 * n);
    return words;
}

// Returns the RSS hash of a frame. CONTEXT is the number of an RSS context, which stores the hash key as one long
// number from bit KEY_BEGINS on.
uint32_t hash_of(Bus& registers, uint32_t context, uint16_t key_begins, formats::bytes frame, const Layer& ip) {
    // No register selects the header fields that are hashed. So these are the ones that the firmware uses.
    constexpr uint32_t ip_and_tcp = 0x1B;
    const auto words = context_at(registers, context);
    std::array<uint8_t, hwrm_rss_key_size> key;
    for (size_t i = 0; i < key.size(); ++i)
        key[key.size() - 1 - i] = static_cast<uint8_t>(get(words, {static_cast<uint16_t>(key_begins + 8 * i), 8}));
    return rss_hash(key, ip_and_tcp, frame, ip);
}

// Returns the class of service for a received frame. It depends on the priority in the frame's VLAN tag. A frame
// without a tag gets the class that is stored in the context.
uint32_t class_of(Bus& registers, uint32_t context, uint8_t port, uint32_t tag) {
    constexpr uint32_t priorities = 8;
    if (tag == 0) return context_at(registers, context)[0] % priorities;
    return registers.read(priority_classes + 4 * (priorities * port + (tag >> 13 & 7))) % priorities;
}

// Each RSS context has its own indirection table, whose entries name ring groups. Returns the ring group in entry
// NUMBER of this table. If the table has fewer entries, the count goes on from its first entry.
uint32_t group_at(Bus& registers, uint32_t context, uint32_t number) {
    constexpr field size_code{0, 2}, first{2, 8};
    constexpr uint32_t unit = 64;
    const uint32_t place = registers.read(indirection_places + 4 * context);
    return registers.read(indirection + 4 * (unit * get(place, first) + number % (unit << get(place, size_code))));
}

}

std::optional<Steered> steer(Chip& chip, uint16_t vnic, uint8_t port, const Subject& arrived, const Layer& ip) {
    constexpr uint16_t hash_key = 36, balance_key = 2;
    Bus& registers = chip.registers;
    const bool wide = chip.model.chip == chip_cfg::skarrow;
    const VnicEntry entry = wide ? wide_vnic(registers, vnic) : narrow_vnic(registers, vnic);
    if (entry.by_hash || entry.by_load_balance) {
        const uint32_t context = entry.hash_context;
        const uint32_t hash = hash_of(registers, context, entry.by_hash ? hash_key : balance_key, arrived.frame, ip);
        return Steered{group_at(registers, context, hash), entry.mru, hash};
    }
    if (entry.by_class) {
        const uint32_t context = entry.class_context;
        return Steered{group_at(registers, context, class_of(registers, context, port, arrived.stripped_tag)),
                       entry.mru};
    }
    return entry.by_default_ring ? std::optional(Steered{entry.default_ring, entry.mru}) : std::nullopt;
}

}
