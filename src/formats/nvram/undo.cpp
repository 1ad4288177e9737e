#include "formats/nvram/undo.h"
#include "formats/crc.h"

namespace formats {

bool undo_record::explains(bytes now) const {
    if (now.size() != before.size()) return false;
    for (size_t i = 0; i < now.size(); ++i) {
        if (now[i] != before[i] && now[i] != after[i]) return false;
    }
    return true;
}

std::vector<uint8_t> build_undo(bytes before, bytes after) {
    std::vector<uint8_t> file;
    put(file, crc32(after));
    put(file, static_cast<uint32_t>(before.size()));
    append(file, before);
    const size_t overwritten = std::min(before.size(), after.size());
    append(file, after.first(overwritten));
    append(file, before.subspan(overwritten));
    put(file, crc32(file));
    return file;
}

std::optional<undo_record> parse_undo(bytes file) {
    reader in(file);
    const auto checksum = in.get<uint32_t>(), size = in.get<uint32_t>();
    const bytes before = in.take(size), after = in.take(size);
    if (!in.ok() || !is_sealed(file)) return {};
    return undo_record{checksum, {before.begin(), before.end()}, {after.begin(), after.end()}};
}

}
