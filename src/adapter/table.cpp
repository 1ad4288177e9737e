#include "adapter/table.h"

namespace adapter {

Table::Table(Bus& registers, const Layout& where) : bus(registers), layout(where) {
    bus.claim(
        layout.data, layout.words * 4, [this](uint32_t address) { return read((address - layout.data) / 4); },
        [this](uint32_t address, uint32_t value) { write((address - layout.data) / 4, value); });
}

Table::Entry& Table::entry(uint32_t index) {
    Entry& found = contents[index];
    found.data.resize(layout.words);
    found.mask.resize(layout.words);
    return found;
}

uint32_t Table::read(uint32_t word) const {
    const uint32_t select = bus.stored(layout.select);
    const bool by_rows = layout.kind == Kind::tcam_by_rows;
    const auto found = contents.find((by_rows ? select / 2 : select) % layout.entries);
    if (found == contents.end()) return 0;
    return by_rows && select % 2 == 1 ? found->second.mask[word] : found->second.data[word];
}

void Table::write(uint32_t word, uint32_t value) {
    const uint32_t index = bus.stored(layout.select) % layout.entries;
    if (layout.kind == Kind::plain) {
        entry(index).data[word] = value;
        return;
    }
    bus.stored(layout.data + word * 4) = value;
    if (word + 1 < layout.words) return;

    Entry& stored = entry(index);
    for (uint32_t i = 0; i < layout.words; ++i) {
        stored.data[i] = bus.stored(layout.data + i * 4);
        stored.mask[i] = bus.stored(layout.mask + i * 4);
    }
}

}
