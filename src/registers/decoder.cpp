/*
 * Turns a register's address and value into readable text with the help of constant tables. An
 * address is first matched to a window, which leads to a block, to plain memory or to an undefined
 * range; in a block, the row for the address supplies the name, the description and the bit
 * fields. The steps append to one shared buffer, so the order of calls is the order of the text.
 * Both public functions clear it first and close it last, and the view they return is overwritten
 * by the next call of either.
 */
#include "registers/registers.h"
#include "registers/tables.h"
#include <algorithm>
#include <bit>
#include <charconv>
#include <span>

using namespace registers;

namespace {

constexpr size_t field_column = 40; // the description and the name of a field are filled up to this length

// A text of limited length: what doesn't fit is left out.
class text_buffer {
public:
    void clear() { size_ = 0; }
    size_t size() const { return size_; }

    // One byte is kept back for the terminator that close() writes, so size_ stays at most
    // REGDEC_TEXT_SIZE - 1 and a full buffer takes no more.
    text_buffer& add(std::string_view text) {
        size_ += text.copy(chars_ + size_, REGDEC_TEXT_SIZE - 1 - size_);
        return *this;
    }
    text_buffer& add_hex(uint32_t number, int least_digits = 1) {
        char text[8];
        // Four bits make a digit, rounded up: 0x1f has 5 bits, so (5 + 3) / 4 gives 2 digits. Zero
        // has no bits and relies on least_digits, which must not exceed the 8 characters of text.
        const int digits = std::max(least_digits, static_cast<int>(std::bit_width(number) + 3) / 4);
        for (int i = digits; i-- > 0; number >>= 4) text[i] = "0123456789abcdef"[number & 15];
        return add({text, static_cast<size_t>(digits)});
    }
    text_buffer& add_decimal(int64_t number) {
        char text[20];
        return add({text, std::to_chars(text, std::end(text), number).ptr});
    }
    void fill_to(size_t size) {
        while (size_ < std::min(size, REGDEC_TEXT_SIZE - 1)) chars_[size_++] = ' ';
    }
    std::string_view close() {
        chars_[size_] = '\0';
        return {chars_, size_};
    }

private:
    char chars_[REGDEC_TEXT_SIZE];
    size_t size_ = 0;
};

text_buffer regdec_text_buf;

const regdec_window_t& find_window(uint32_t address) {
    // upper_bound stops at the first window that starts after the address, and the one before it
    // is the match; this needs windows sorted by start.
    const auto starts_after = [](uint32_t wanted, const regdec_window_t& window) { return wanted < window.start; };
    // the first window starts at 0, so there always is one
    return std::upper_bound(windows, windows + window_count, address, starts_after)[-1];
}

// Returns the same register's address in the first instance of the block. If the register is in a later instance, a
// line with the instance's number is added to the text.
uint32_t fold_instance(const regdec_window_t& window, uint32_t address) {
    // With a size of 0x400, an address 0x804 past the start is in instance 2 and folds to start +
    // 4. A size of 0 means the block isn't repeated.
    const uint32_t instance = window.instance_size ? (address - window.start) / window.instance_size : 0;
    if (instance == 0) return address;

    regdec_text_buf.add("\n").add(pooled(window.name)).add("[").add_decimal(instance).add("]:\n");
    return address - instance * window.instance_size;
}

text_buffer& add_value(uint32_t address, uint32_t value) {
    return regdec_text_buf.add_hex(address, 5).add("=").add_hex(value, 8);
}

void add_unknown(uint32_t name, uint32_t address, uint32_t value) {
    regdec_text_buf.add("\n(Unknown ").add(pooled(name)).add(" GRC: 0x");
    add_value(address, value).add(")\n");
}

void decode_memory(const regdec_window_t& window, uint32_t address, uint32_t value) {
    // An end of 0 means there is no upper limit; otherwise end itself is already outside.
    if (window.end && address >= window.end) {
        add_unknown(window.name, address, value);
        return;
    }
    regdec_text_buf.add("\n").add(pooled(window.name)).add("_ARRAY[0x").add_hex((address - window.start) / 4);
    regdec_text_buf.add("]: ");
    add_value(address, value).add("\n\n");
}

const regdec_reg_t* last_up_to(uint32_t address, std::span<const regdec_reg_t> sorted) {
    const auto after = std::ranges::upper_bound(sorted, address, {}, &regdec_reg_t::address);
    return after == sorted.begin() ? nullptr : &after[-1];
}

// Returns the register at this address, or else the array that contains it. Returns null if there is neither.
const regdec_reg_t* find_row(const regdec_block_t& block, uint32_t address) {
    // A block's rows are its single registers followed by its arrays, each part sorted by address
    // on its own.
    const regdec_reg_t* const first = rows + block.rows;
    const regdec_reg_t* row = last_up_to(address, {first, block.register_count});
    if (row && row->address == address) return row;

    // An array at 0x100 with 4 elements takes 0x10c as element 3, while 0x110 would be element 4
    // and gives null.
    row = last_up_to(address, {first + block.register_count, block.array_count});
    return row && (address - row->address) / 4 < row->elements ? row : nullptr;
}

text_buffer& add_name(const regdec_block_t& block, const regdec_reg_t& row) {
    return regdec_text_buf.add("\n").add(pooled(block.prefix)).add("_").add(pooled(row.name));
}

void add_field(const regdec_block_t& block, const regdec_field_t& field, uint32_t value) {
    const size_t start = regdec_text_buf.size();
    regdec_text_buf.add(pooled(field.text)).add("\n      ").add(pooled(field.name));
    regdec_text_buf.add(" (").add_decimal(field.high).add(":").add_decimal(field.low).add(") :");
    if (!block.config_space) regdec_text_buf.fill_to(start + field_column);

    const uint32_t bits = (value & mask_of(field.high, field.low)) >> field.low;
    // A negative number needs bit 31 set after the shift, so a field of all 32 bits: 0xffffffff
    // gives -1, or 4294967295 in a block with unsigned_fields.
    const int64_t number = block.unsigned_fields ? int64_t{bits} : static_cast<int32_t>(bits);
    regdec_text_buf.add(" 0x").add_hex(bits).add(" (").add_decimal(number).add(" decimal)");
}

void add_fields(const regdec_block_t& block, const regdec_reg_t& row, uint32_t value) {
    if (!block.config_space) regdec_text_buf.add("Multi Field Register.");

    std::string_view gap = " ";
    for (const regdec_field_t& field : std::span(fields + row.fields, row.field_count)) {
        regdec_text_buf.add(gap);
        add_field(block, field, value);
        gap = "  ";
    }
    if (!block.config_space) regdec_text_buf.add("\n");
}

void add_element(const regdec_block_t& block, const regdec_reg_t& row, uint32_t address, uint32_t value) {
    add_name(block, row).add("[0x").add_hex((address - row.address) / 4).add("]: ");
    add_value(address, value).add("\n").add(pooled(row.text));
    if (row.multi_field) add_fields(block, row, value);
}

void add_register(const regdec_block_t& block, const regdec_reg_t& row, uint32_t value) {
    add_name(block, row).add(": ");
    add_value(row.address, value).add("(ACCESS:").add(pooled(row.access));
    regdec_text_buf.add("  DataWidth:").add_decimal(row.width).add(")");

    // For config_space the line break comes after the description and the fields instead of before
    // them.
    if (!block.config_space) regdec_text_buf.add("\n");
    regdec_text_buf.add(pooled(row.text));
    if (row.multi_field) add_fields(block, row, value);
    if (block.config_space) regdec_text_buf.add("\n");
}

void regdec_decode_block(const regdec_block_t& block, uint32_t address, uint32_t value) {
    const regdec_reg_t* const row = find_row(block, address);
    if (!row) {
        add_unknown(block.name, address, value);
    } else if (row->elements) {
        add_element(block, *row, address, value);
    } else {
        add_register(block, *row, value);
    }
}

}

std::string_view regdec_decode_reg(uint32_t address, uint32_t value) {
    regdec_text_buf.clear();
    const regdec_window_t& window = find_window(address);

    // fold_instance is evaluated as an argument, before regdec_decode_block starts, so the
    // instance line comes first and the text below it shows the address in the first instance.
    switch (window.kind) {
    case window_kind::window: regdec_decode_block(blocks[window.block], fold_instance(window, address), value); break;
    case window_kind::memory: decode_memory(window, address, value); break;
    case window_kind::undefined:
        regdec_text_buf.add("(Undefined ").add(pooled(window.name)).add(" GRC");
        add_value(address, value).add(")");
        break;
    }
    return regdec_text_buf.close();
}

std::string_view regdec_xlmac(uint32_t index, uint32_t first, uint32_t second) {
    regdec_text_buf.clear();
    const regdec_block_t& block = blocks[xlmac_block];

    if (const regdec_reg_t* const row = find_row(block, index)) {
        add_name(block, *row).add(": ");
        // The 64 bits are printed as two groups of 8 digits with second on the left; fields aren't
        // decoded here.
        add_value(index, second).add(" ").add_hex(first, 8).add("(ACCESS:RW  DataWidth:64)\n").add(pooled(row->text));
    } else {
        add_unknown(block.name, index, first);
    }
    return regdec_text_buf.close();
}
