#include "debug/sections/tables.h"
#include <utility>

namespace debug {

uint32_t entry::operator()(unsigned low, unsigned high) const {
    return (*this)({static_cast<uint16_t>(low), static_cast<uint8_t>(high - low + 1)});
}

bool entry::blank() const {
    return std::ranges::all_of(words, [](uint32_t word) { return word == 0; });
}

std::string entry::dotted(size_t count) const {
    std::string text;
    while (count-- > 0) text += format(count ? "%08x." : "%08x", words.at(count));
    return text;
}

entry read_entry(view from, uint32_t address, uint32_t dwords_each) {
    return {fetch(from, address, dwords_each), 0, address};
}

std::string line::of(const entry& it) const {
    std::vector<value> values;
    for (const column& shown : std::span(columns).first(count)) {
        const uint32_t bits = shown.of_number ? formats::get(it.number, shown.bits) : it(shown.bits);
        values.push_back(shown.names.empty() ? value(bits) : value(name_at(shown.names, bits)));
    }
    return fill(text, values);
}

void heading::print_row(const std::string& row) { shell::print(std::exchange(printed, true) ? row : text + row); }

entry memory::operator[](uint32_t index) const {
    entry it = read_entry(from, address + 4 * dwords_each * index, dwords_each);
    it.number = index;
    return it;
}

void memory::each(const std::function<void(const entry&)>& visit) const {
    for (uint32_t index = 0; index < entries; ++index)
        if (const entry it = (*this)[index]; !it.blank()) visit(it);
}

void memory::walk(const std::function<void(const entry&)>& visit) const {
    for (uint32_t index = 0; index < entries; ++index) {
        const entry it = (*this)[index];
        if (it.dead()) return;
        if (!it.blank()) visit(it);
    }
}

void show_table(const table& form, const memory& place, bool verbose) {
    shell::print(fill(form.title, {place.entries, place.address}));
    heading head(form.head);
    (place.*form.scan)([&](const entry& it) {
        head.print_row(form.row.of(it));
        if (verbose) shell::print(raw_line(form.raw_name, it));
    });
}

std::string raw_line(const char* name, const entry& it) {
    return fill("%s(%08x): %s\n", {name, it.address, it.dotted(it.words.size())});
}

}
