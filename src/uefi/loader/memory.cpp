// The program's memory. The top-level page table of the firmware gets one more entry, and below it the loader has page
// tables of its own. So the firmware's tables keep all their other entries, and the program reaches nothing but its own
// memory. The physical pages needn't be neighbours.
#include "uefi/loader/memory.h"
#include "uefi/loader/faults.h"
#include "uefi/loader/loader.h"
#include <algorithm>

namespace uefi {

namespace {

enum : uint64_t { // bits of an entry in a page table
    present = 1,
    writable = 2,
    user = 4,     // Privilege level 3 can use the memory, if every level of the tables has this bit.
    own = 1 << 9, // A loader has allocated this page. The processor ignores this bit.
    address_bits = 0x000F'FFFF'FFFF'F000,
};
constexpr uint64_t entries = page_size / sizeof(uint64_t);
constexpr int index_bits = 9, page_bits = 12;

// Where the heap and all other memory begin, counted from the start of the program's memory, and the size of the whole.
constexpr uint64_t heap_offset = uint64_t{64} << 30, other_offset = uint64_t{128} << 30,
                   whole_size = uint64_t{512} << 30;

uint64_t* top = nullptr; // the entry in the firmware's table
uint64_t old_top = 0;
int levels = 4;
uint64_t start = 0, heap_end = 0, next = 0;

uint64_t* table_at(uint64_t entry) { return reinterpret_cast<uint64_t*>(entry & address_bits); }

uint64_t pages(uint64_t size) { return size / page_size + (size % page_size != 0); }

void forget_old_entries() { // The processor keeps copies of the tables' entries until this register is written.
    uint64_t tables;
    asm volatile("mov %%cr3, %0\n mov %0, %%cr3" : "=r"(tables)::"memory");
}

void write_top(uint64_t entry) {
    constexpr uint64_t write_protection = 1 << 16; // The firmware may have protected its tables.
    uint64_t control;
    asm volatile("mov %%cr0, %0" : "=r"(control));
    asm volatile("mov %0, %%cr0" ::"r"(control & ~write_protection));
    *static_cast<volatile uint64_t*>(top) = entry;
    asm volatile("mov %0, %%cr0" ::"r"(control));
    forget_old_entries();
}

// Returns the address of new physical pages filled with zeros, or 0.
uint64_t allocate(uint64_t count) {
    EFI_PHYSICAL_ADDRESS address = 0;
    if (firmware.boot->AllocatePages(AllocateAnyPages, EfiLoaderData, count, &address) != EFI_SUCCESS) return 0;
    std::fill_n(reinterpret_cast<uint64_t*>(address), count * entries, 0);
    return address;
}

// Returns the entry for ADDRESS in the lowest page table, or null if there is no such table. If CREATE is true, creates
// missing tables.
uint64_t* find_entry(uint64_t address, bool create) {
    uint64_t* entry = top;
    for (int level = levels - 2; level >= 0; --level) {
        if (!(*entry & present)) {
            const uint64_t table = create ? allocate(1) : 0;
            if (table == 0) return nullptr;
            *entry = table | present | writable | user | own;
        }
        entry = table_at(*entry) + (address >> (page_bits + index_bits * level)) % entries;
    }
    return entry;
}

// Frees physical pages. Neighbours are freed together, which is much faster.
class FreedPages {
public:
    ~FreedPages() { free(); }
    void add(uint64_t entry) {
        if (!(entry & own)) return;
        const uint64_t page = entry & address_bits;
        if (page != first + count * page_size) free();
        if (count == 0) first = page;
        ++count;
    }

private:
    void free() {
        if (count > 0) firmware.boot->FreePages(first, count);
        count = 0;
    }

    uint64_t first = 0, count = 0;
};

void free_table(uint64_t entry, int level, FreedPages& freed) {
    if (level >= 0) {
        for (uint64_t i = 0; i < entries; ++i) {
            if (table_at(entry)[i] & present) free_table(table_at(entry)[i], level - 1, freed);
        }
    }
    freed.add(entry);
}

// Shows the program COUNT pages of physical memory, from PHYSICAL on, at ADDRESS. Returns false if there is no memory
// for the page tables.
bool show(uint64_t address, uint64_t physical, uint64_t count, uint64_t bits) {
    for (uint64_t i = 0; i < count; ++i) {
        if (!find_entry(address + i * page_size, true)) return false;
    }
    for (uint64_t i = 0; i < count; ++i)
        *find_entry(address + i * page_size, false) = (physical + i * page_size) | present | writable | user | bits;
    return true;
}

// Puts new memory at ADDRESS. If the firmware has no piece of this size, the memory is made of smaller ones.
bool fill(uint64_t address, uint64_t count) {
    const uint64_t first = address;
    for (uint64_t piece = count; count > 0;) {
        piece = std::min(piece, count);
        const uint64_t physical = allocate(piece);
        if (physical != 0 && show(address, physical, piece, own)) {
            count -= piece;
            address += piece * page_size;
        } else if (physical == 0 && piece > 1) {
            piece /= 2;
        } else {
            if (physical != 0) firmware.boot->FreePages(physical, piece);
            free_memory(first, address - first);
            return false;
        }
    }
    return true;
}

bool is_inside(uint64_t address, uint64_t size) {
    return address >= start && size <= whole_size && address - start <= whole_size - size;
}

// Returns a free address for COUNT pages, or 0. The page after them stays empty, so a write beyond the end is noticed.
uint64_t find_room(uint64_t count) {
    const uint64_t address = next;
    if (count >= (start + whole_size - next) / page_size) return 0;
    next += (count + 1) * page_size;
    return address;
}

}

bool open_memory() {
    constexpr uint64_t five_levels = 1 << 12; // in CR4
    uint64_t tables, control;
    asm("mov %%cr3, %0\n mov %%cr4, %1" : "=r"(tables), "=r"(control));
    levels = control & five_levels ? 5 : 4;

    // The firmware uses physical addresses, which all belong to the lower half of its page table. So the program gets
    // an entry of the upper half: a free one, or else one that the firmware has filled, but never another loader's.
    uint64_t* const first = table_at(tables) + entries / 2;
    uint64_t* const last = table_at(tables) + entries - 1;
    top = std::find_if(first, last, [](uint64_t entry) { return !(entry & present); });
    if (top == last) top = std::find_if(first, last, [](uint64_t entry) { return !(entry & own); });
    if (top == last) return false;

    const auto index = static_cast<uint64_t>(top - table_at(tables));
    const int shift = page_bits + index_bits * (levels - 1);
    start = ~uint64_t{0} << (shift + index_bits) | index << shift;
    heap_end = start + heap_offset;
    next = start + other_offset;

    const uint64_t table = allocate(1);
    if (table == 0) return false;
    old_top = *top;
    write_top(table | present | writable | own | (is_driver ? 0 : uint64_t{user}));
    return true;
}

void close_memory() {
    const uint64_t entry = *top;
    write_top(old_top);
    FreedPages freed;
    free_table(entry, levels - 2, freed);
}

int64_t add_memory(uint64_t size) {
    const uint64_t address = find_room(pages(size));
    return address != 0 && fill(address, pages(size)) ? static_cast<int64_t>(address) : -ENOMEM;
}

int64_t show_memory(uint64_t physical, uint64_t size) {
    const uint64_t address = find_room(pages(size));
    return address != 0 && show(address, physical, pages(size), 0) ? static_cast<int64_t>(address) : -ENOMEM;
}

int64_t free_memory(uint64_t address, uint64_t size) {
    if (!is_inside(address, size)) return -EINVAL;
    {
        FreedPages freed;
        for (uint64_t count = pages(size); count > 0; --count, address += page_size) {
            uint64_t* const entry = find_entry(address, false);
            if (!entry || !(*entry & present)) continue;
            freed.add(*entry);
            *entry = 0;
        }
    }
    forget_old_entries();
    return 0;
}

int64_t move_heap_end(uint64_t address) {
    if (address < start + heap_offset || address > start + other_offset) return static_cast<int64_t>(heap_end);
    const uint64_t old_pages = pages(heap_end - start), new_pages = pages(address - start);
    if (new_pages < old_pages) free_memory(start + new_pages * page_size, (old_pages - new_pages) * page_size);
    if (new_pages <= old_pages || fill(start + old_pages * page_size, new_pages - old_pages)) heap_end = address;
    return static_cast<int64_t>(heap_end);
}

void forbid_memory(bool forbidden) { write_top(forbidden ? *top & ~uint64_t{user} : *top | user); }

void* check_memory(uint64_t address, uint64_t size) {
    // A driver may pass any address, because it also uses memory that belongs to the firmware.
    if (size == 0 || is_driver) return reinterpret_cast<void*>(address);

    if (!is_inside(address, size)) refuse_address(address);
    for (uint64_t page = address / page_size * page_size; page < address + size; page += page_size) {
        const uint64_t* const entry = find_entry(page, false);
        if (!entry || !(*entry & present)) refuse_address(page);
    }
    return reinterpret_cast<void*>(address);
}

const char* text_at(uint64_t address) {
    const char* const text = at<char>(address);
    for (uint64_t end = address; *at<char>(end) != 0; ++end) {}
    return text;
}

}
