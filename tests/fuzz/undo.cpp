// Any bytes as an undo file, sealed or not; and its halves as a write, which must come back from its file.
#include "formats/undo.h"
#include "formats/crc.h"
#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const formats::bytes input(data, size);
    std::vector<uint8_t> sealed(input.begin(), input.end());
    formats::put(sealed, formats::crc32(input));
    for (const formats::bytes file : {input, formats::bytes(sealed)}) {
        if (const auto record = formats::parse_undo(file); record && !record->explains(record->after)) std::abort();
    }

    const formats::bytes before = input.first(size ? data[0] % size : 0), after = input.subspan(before.size());
    const auto record = formats::parse_undo(formats::build_undo(before, after));
    if (!record || !std::ranges::equal(record->before, before) || !record->explains(before)) std::abort();
    return 0;
}
