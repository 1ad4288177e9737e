// The register tables as the build makes them from registers/. A text is an offset into one pool, not a pointer:
// so nothing is relocated when the program starts. Texts are stored as they print, with line breaks and indents.
#pragma once
#include "formats/generation.h"
#include <cstdint>

struct regdec_field_t {
    uint32_t text; // description
    uint32_t name;
    uint8_t high, low;
};

struct regdec_reg_t {
    uint32_t address;
    uint32_t elements; // 32-bit words of an array; 0: a single register
    uint32_t name;     // without the block's
    uint32_t access;
    uint32_t text;   // description
    uint32_t fields; // the first of them
    uint8_t field_count;
    uint8_t width;
    bool multi_field;
    uint8_t kind; // of row_kinds
};

struct row_kind {
    uint32_t what;              // in place of plain storage, such as "counters"; empty: it is that
    chip_cfg::generation since; // on older chips it is that too
};

struct regdec_block_t {
    uint32_t name;
    uint32_t prefix; // begins the names of its registers
    uint32_t rows;   // the first row: registers in ascending order of address, then arrays in theirs
    uint16_t register_count, array_count;
    bool config_space; // prints in the layout of the PCI configuration space
    bool unsigned_fields;
};

enum class window_kind : uint8_t { window, memory, undefined };

struct regdec_window_t { // ends where the next one begins
    uint32_t start;
    window_kind kind;
    uint32_t name;
    uint16_t block;
    uint32_t instance_size; // instances of so many bytes share the block's rows; 0: there's one
    uint32_t end;           // of a memory that is smaller than its window, else 0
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
