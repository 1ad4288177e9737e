// Records that tell their own length: whatever they claim, the reader hands out only bytes that are there.
#include "formats/crc.h"
#include "target.h"

void fuzz(formats::bytes data) {
    formats::reader in(data);
    size_t used = 0;
    while (in.left() > 0) {
        const formats::bytes record = in.take(in.be16());
        formats::is_sealed(record);
        used += 2 + record.size();
    }
    require(!in.ok() || used == data.size());
}
