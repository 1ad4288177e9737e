#include "adapter/parts/table.h"
#include <algorithm>

namespace adapter {

Table::Table(Bus& registers, const Layout& where) : bus(registers) { also_through(where); }

void Table::also_through(const Layout& where) {
    width = std::max(width, where.words);
    bus.claim(
        where.data, where.words * 4,
        [this, where](uint32_t address) { return read(where, (address - where.data) / 4); },
        [this, where](uint32_t address, uint32_t value) { write(where, (address - where.data) / 4, value); });
    if (where.kind != Kind::tcam_with_mask) return;

    bus.claim(where.mask, where.mask_words * 4, [this, where](uint32_t address) {
        return word_of(selected(where), &Entry::mask, (address - where.mask) / 4);
    });
}

Table::Entry& Table::entry(uint32_t index) {
    Entry& found = contents[index];
    found.data.resize(width);
    found.mask.resize(width);
    return found;
}

uint32_t Table::selected(const Layout& layout) const {
    const uint32_t select = bus.stored(layout.select);
    return (layout.kind == Kind::tcam_with_mask ? select * layout.group + layout.place : select) % layout.entries;
}

uint32_t Table::word_of(uint32_t index, std::vector<uint32_t> Entry::*part, uint32_t word) const {
    const auto found = contents.find(index);
    return found != contents.end() && word < (found->second.*part).size() ? (found->second.*part)[word] : 0;
}

uint32_t Table::read(const Layout& layout, uint32_t word) const {
    if (layout.kind != Kind::tcam_by_rows) return word_of(selected(layout), &Entry::data, word);

    const uint32_t row = bus.stored(layout.select), half = row / layout.group;
    const uint32_t index = (half / 2 * layout.group + row % layout.group) % layout.entries;
    return word_of(index, half % 2 == 0 ? &Entry::data : &Entry::mask, word);
}

// Searches for the first entry that matches the data registers. Returns its index with the bit `hit`, or 0 if no entry
// matches. The register after the select register shows this value.
uint32_t Table::search(const Layout& layout) const {
    constexpr uint32_t hit = 1u << 31;
    const auto fits = [&](const auto& numbered) {
        const Entry& stored = numbered.second;
        for (uint32_t i = 0; i < layout.words; ++i) {
            if ((stored.data[i] ^ bus.latched(layout.data + i * 4)) & stored.mask[i]) return false;
        }
        return std::ranges::any_of(stored.mask, [](uint32_t bits) { return bits != 0; });
    };
    const auto found = std::ranges::find_if(contents, fits);
    return found == contents.end() ? 0 : hit | found->first;
}

void Table::write(const Layout& layout, uint32_t word, uint32_t value) {
    if (layout.kind == Kind::plain) {
        entry(selected(layout)).data[word] = value;
        return;
    }
    bus.stored(layout.data + word * 4) = value;
    if (word + 1 < layout.words) return;

    constexpr uint32_t searches = 1 << 2; // a bit of the register before the select register
    if (layout.kind == Kind::tcam_with_mask && bus.latched(layout.select - 4) & searches) {
        bus.stored(layout.select + 4) = search(layout);
        return;
    }

    Entry& stored = entry(selected(layout));
    for (uint32_t i = 0; i < width; ++i) {
        const uint32_t k = layout.mask_reversed ? layout.mask_words - 1 - i : i;
        stored.data[i] = i < layout.words ? bus.latched(layout.data + i * 4) : 0;
        stored.mask[i] = i < layout.mask_words ? bus.latched(layout.mask + k * 4) : 0;
    }
}

}
