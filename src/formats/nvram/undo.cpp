#include "formats/nvram/undo.h"
#include "formats/crc.h"

namespace formats {

namespace {

uint32_t crc_of_body(bytes item) { return crc32(item.first(item.size() - std::min(item.size(), sizeof(uint32_t)))); }

}

bool undo_record::explains(bytes now) const {
    if (now.size() != before.size()) return false;
    for (size_t i = 0; i < now.size(); ++i) {
        if (now[i] != before[i] && now[i] != after[i]) return false;
    }
    return true;
}

bool undo_record::is_twin_of(bytes item) const {
    return crc32(item) == new_checksum && crc_of_body(item) != body_checksum;
}

std::vector<uint8_t> build_undo(bytes before, bytes after) {
    std::vector<uint8_t> file;
    put(file, crc32(after));
    put(file, crc_of_body(after));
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
    const auto checksum = in.get<uint32_t>(), of_body = in.get<uint32_t>(), size = in.get<uint32_t>();
    const bytes before = in.take(size), after = in.take(size);
    if (!in.ok() || !is_sealed(file)) return {};
    return undo_record{checksum, of_body, {before.begin(), before.end()}, {after.begin(), after.end()}};
}

}
