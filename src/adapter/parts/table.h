// A memory behind a select register and data registers: an index-and-data table, or a TCAM bank.
#pragma once
#include "adapter/bus.h"
#include <map>

namespace adapter {

class Table {
public:
    enum class Kind {
        plain,          // the data registers are the selected entry
        tcam,           // a write to the last data word stores mask and data; the data registers read the entry's data
        tcam_by_rows,   // the same, but read by rows: the data of a group of entries, then their masks
        tcam_with_mask, // the same, but a group is selected, and the mask registers read the entry's mask; it searches
    };
    struct Layout {
        uint32_t select, data; // addresses; the select register's bits above the entries are ignored
        uint32_t words, entries;
        Kind kind = Kind::plain;
        uint32_t mask = 0, mask_words = words; // a TCAM's mask registers
        bool mask_reversed = false;            // the first of them holds the highest word
        uint32_t group = 1, place = 0;         // of a selected group, these registers show one entry
    };
    struct Entry {
        std::vector<uint32_t> data, mask;
    };

    // Claims the registers that show an entry; the others stay storage. It lives in its block's state.
    Table(Bus& registers, const Layout& where);
    Table(const Table&) = delete;
    Table& operator=(const Table&) = delete;
    void also_through(const Layout& where); // further registers for the same entries

    Entry& entry(uint32_t index);                                         // zeros at first
    const std::map<uint32_t, Entry>& entries() const { return contents; } // those that were touched, lowest first
    void clear() { contents.clear(); }

private:
    uint32_t selected(const Layout& layout) const;
    uint32_t word_of(uint32_t index, std::vector<uint32_t> Entry::*part, uint32_t word) const;
    uint32_t read(const Layout& layout, uint32_t word) const;
    uint32_t search(const Layout& layout) const;
    void write(const Layout& layout, uint32_t word, uint32_t value);

    Bus& bus;
    uint32_t width = 0; // of the widest layout
    std::map<uint32_t, Entry> contents;
};

}
