#include "formats/firmware/layout.h"

namespace firmware {

std::span<const uint8_t> bytes_of(std::span<const uint8_t> record, const member& wanted) {
    return record.subspan(wanted.offset, wanted.size());
}

std::span<const uint8_t> element(std::span<const uint8_t> record, const member& wanted, uint32_t index) {
    return record.subspan(wanted.at(index), wanted.holds.width);
}

uint64_t value_of(std::span<const uint8_t> little_endian) {
    uint64_t value = 0;
    for (size_t place = little_endian.size(); place-- > 0;) value = value << 8 | little_endian[place];
    return value;
}

}
