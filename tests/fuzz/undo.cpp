// An undo file, sealed or not; and the same bytes as a write, which must come back from its file.
#include "formats/nvram/undo.h"
#include "formats/crc.h"
#include "target.h"

void fuzz(formats::bytes data) {
    std::vector<uint8_t> sealed(data.begin(), data.end());
    formats::put(sealed, formats::crc32(data));
    for (const formats::bytes file : {data, formats::bytes(sealed)}) {
        if (const auto record = formats::parse_undo(file)) require(record->explains(record->after));
    }

    const formats::bytes before = data.first(data.empty() ? 0 : data[0] % data.size());
    const auto record = formats::parse_undo(formats::build_undo(before, data.subspan(before.size())));
    require(record && std::ranges::equal(record->before, before) && record->explains(before));
}
