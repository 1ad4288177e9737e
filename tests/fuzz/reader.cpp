// The input consists of records that begin with their own length. If a length is too large, the reader must not return
// bytes after the end of the input.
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
