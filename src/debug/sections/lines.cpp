#include "debug/sections/lines.h"
#include "shell/display.h"
#include <algorithm>

namespace debug {

std::string reg::flags(std::span<const flag> names) const {
    std::string text;
    for (const flag& name : names) text += when(name.bit, name.set, name.clear);
    return text;
}

std::string reg::numbers(const char* format, unsigned count) const {
    std::string text;
    for (unsigned bit = 0; bit < count; ++bit) {
        if ((*this)[bit]) text += fill(format, {bit});
    }
    return text;
}

void say_unsupported_chip() { print("Unsupported chip cfg (%s) detected\n", cur_chip_name); }

registers::registers(view from, uint32_t address, std::initializer_list<run> runs) : base(address) {
    for (const auto [offset, count] : runs) {
        words.resize(std::max<size_t>(words.size(), offset / 4 + count));
        std::ranges::copy(fetch(from, base + offset, count), words.begin() + offset / 4);
    }
}

void registers::dump() const { shell::print(disp_32bit_array(words, base)); }

void registers::dump_paragraph() const { print("%s\n", disp_32bit_array(words, base)); }

void registers::dump(run part) const {
    shell::print(disp_32bit_array(std::span(words).subspan(part.offset / 4, part.count), base + part.offset));
}

}
