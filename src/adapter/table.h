// A memory behind a select register and data registers: an index-and-data table, or a TCAM bank.
#pragma once
#include "adapter/bus.h"
#include <map>

namespace adapter {

class Table {
public:
    enum class Kind {
        plain,        // the data registers are the selected entry
        tcam,         // a write to the last data word stores mask and data; the data registers read the entry's data
        tcam_by_rows, // the same, but read by rows: 2e is the data of entry e, 2e + 1 its mask
    };
    struct Layout {
        uint32_t select, data; // addresses; the select register's bits above the entries are ignored
        uint32_t words, entries;
        Kind kind = Kind::plain;
        uint32_t mask = 0; // the address of a TCAM's mask registers
    };
    struct Entry {
        std::vector<uint32_t> data, mask;
    };

    // Claims the data registers; select and mask registers stay storage. It lives in its block's state.
    Table(Bus& registers, const Layout& where);
    Table(const Table&) = delete;
    Table& operator=(const Table&) = delete;

    Entry& entry(uint32_t index);                                         // zeros at first
    const std::map<uint32_t, Entry>& entries() const { return contents; } // those that were touched, lowest first
    void clear() { contents.clear(); }

private:
    uint32_t read(uint32_t word) const;
    void write(uint32_t word, uint32_t value);

    Bus& bus;
    const Layout layout;
    std::map<uint32_t, Entry> contents;
};

}
