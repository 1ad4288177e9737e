// A memory of the chip that the host accesses indirectly: a select register chooses an entry, and data registers show
// it. The memory is a plain table or a TCAM, which can be searched for a key.
#pragma once
#include "adapter/bus.h"
#include <map>

namespace adapter {

class Table {
public:
    enum class Kind {
        plain,          // the data registers show the selected entry
        tcam,           // writing the last data register stores an entry and its mask; reading shows the entry
        tcam_by_rows,   // like tcam, but a read selects a row; the rows hold the data of some entries, then their masks
        tcam_with_mask, // like tcam, but the host selects a group of entries, and can also search for a key
    };
    struct Layout {
        uint32_t select, data; // register addresses; `select` ignores the bits above those that `entries` needs
        uint32_t words, entries;
        Kind kind = Kind::plain;
        uint32_t mask = 0, mask_words = words; // address and number of a TCAM's mask registers
        bool mask_reversed = false;            // whether the first mask register holds the highest word
        uint32_t group = 1, place = 0;         // size of a selected group; which of its entries is shown
    };
    struct Entry {
        std::vector<uint32_t> data, mask;
    };

    // The constructor claims the data registers on the bus. The select register stays plain storage. The bus keeps a
    // reference to the table, so the table must live as long as the chip.
    Table(Bus& registers, const Layout& where);
    Table(const Table&) = delete;
    Table& operator=(const Table&) = delete;
    void also_through(const Layout& where); // adds more registers that show the same entries

    // Returns an entry. If it wasn't used before, it is filled with zeros.
    Entry& entry(uint32_t index);
    // Returns the entries that have been used, by their index.
    const std::map<uint32_t, Entry>& entries() const { return contents; }
    void clear() { contents.clear(); }

private:
    uint32_t selected(const Layout& layout) const;
    uint32_t word_of(uint32_t index, std::vector<uint32_t> Entry::*part, uint32_t word) const;
    uint32_t read(const Layout& layout, uint32_t word) const;
    uint32_t search(const Layout& layout) const;
    void write(const Layout& layout, uint32_t word, uint32_t value);

    Bus& bus;
    uint32_t width = 0; // number of words in the widest layout
    std::map<uint32_t, Entry> contents;
};

}
