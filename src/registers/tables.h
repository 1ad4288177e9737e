// The register tables, which the build makes from registers/. Each text is stored as an offset into one long string.
// Pointers would have to be adjusted at each start of the program. The texts are stored as they are printed, with their
// line breaks and indents.
#pragma once
#include "formats/chip_cfg.h"
#include <cstdint>

struct regdec_field_t {
    uint32_t text; // description
    uint32_t name;
    uint8_t high, low;
};

struct regdec_reg_t {
    uint32_t address;
    uint32_t elements; // the number of 32-bit words of an array, or 0 for a single register
    uint32_t name;     // without the name of the block
    uint32_t access;
    uint32_t text;   // description
    uint32_t fields; // the index of the first one
    uint8_t field_count;
    uint8_t width;
    bool multi_field;
    uint8_t kind; // an index into row_kinds
};

struct row_kind {
    // What the register does if it isn't plain storage, such as "counters". Empty for plain storage.
    uint32_t what;
    chip_cfg::generation since; // on older chips, the register is plain storage
};

struct regdec_block_t {
    uint32_t name;
    uint32_t prefix; // what the names of the block's registers begin with
    // The index of the first row. Registers come first, sorted by address, then arrays, sorted by address.
    uint32_t rows;
    uint16_t register_count, array_count;
    bool config_space; // printed in the layout of the PCI configuration space
    bool unsigned_fields;
};

enum class window_kind : uint8_t { window, memory, undefined };

struct regdec_window_t { // a window ends where the next one begins
    uint32_t start;
    window_kind kind;
    uint32_t name;
    uint16_t block;
    // The size in bytes of one instance, if several instances of the block lie in the window. Otherwise 0.
    uint32_t instance_size;
    uint32_t end; // the end of a memory that is smaller than its window, otherwise 0
};

struct regmap_entry_t {
    uint32_t array, name, address;
};

namespace registers {

constexpr uint32_t mask_of(uint8_t high, uint8_t low) { return 0xffffffff >> (31 - high) >> low << low; }

struct field_constant {
    uint32_t name;
    uint8_t high, low;
};

struct constants_script {
    uint32_t name, first, count;
};

extern const char text_pool[];
inline const char* pooled(uint32_t offset) { return text_pool + offset; }

extern const regdec_field_t fields[];
extern const regdec_reg_t rows[];
extern const row_kind row_kinds[];
extern const regdec_block_t blocks[];
extern const uint32_t xlmac_block;
extern const regdec_window_t windows[];
extern const uint32_t window_count;
extern const regmap_entry_t regmap_entries[], regmap_pcie_entries[];
extern const uint32_t regmap_entries_count, regmap_pcie_entries_count;
extern const uint32_t block_list;
extern const field_constant field_constants[];
extern const constants_script constants_scripts[];
extern const uint32_t constants_script_count;

}
