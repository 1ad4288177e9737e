#include "port/vlink/versions.h"
#include "formats/text.h"
#include <algorithm>

using namespace vlink;

namespace {

// Registers through which the memory of a QP4xx's processor is reached.
constexpr reg memory_command = pma(0xA817), memory_status = pma(0xA818);
constexpr reg address_low = pma(0xA819), address_high = pma(0xA81A), data_low = pma(0xA81B), data_high = pma(0xA81C);

constexpr step ask_for_version[] = {write(address_low, 0x0014), write(address_high, 0xC200), write(data_low, 0),
                                    write(data_high, 0x0300), write(memory_command, 9)};
constexpr step fetch_version[] = {write(address_low, 0), write(address_high, 0xC200), write(memory_command, 10)};

bool carry_out(handle on, std::span<const step> command, int number) {
    on.play(command);
    if (on.poll(memory_status, [](uint32_t value) { return has_all(value, 1); }, {100, 5}).arrived) return true;
    on.trace("Unable to read QP4xx phy fw version(%d)\n", number);
    return false;
}

}

result vlink_QP11_format_fw_ver(uint32_t, std::span<char>& room) {
    if (room.empty()) return failed;
    room[0] = '\0';
    room = room.subspan(1);
    return done;
}

result vlink_format_fw_ver_common(uint32_t version, std::span<char>& room) {
    if (room.size() < sizeof "ffff.ffff") {
        vlink_QP11_format_fw_ver(version, room);
        return failed;
    }
    const uint32_t high = version >> 16, low = version & 0xFFFF;
    const std::string text = (high ? format("%x.", high) : "") + (low ? format("%x", low) : "");
    std::copy_n(text.c_str(), text.size() + 1, room.begin());
    room = room.subspan(text.size());
    return done;
}

result vlink_QP4xx_format_fw_ver(uint32_t version, std::span<char>& room) {
    return vlink_format_fw_ver_common((version & 0x7F) | (version & 0xF80) << 9, room);
}

result vlink_SFX7101_format_fw_ver(uint32_t version, std::span<char>& room) {
    constexpr size_t size = 5;
    if (room.size() < size) return failed;
    for (size_t i = 0; i < size; ++i, version >>= 8) room[i] = static_cast<char>(version);
    room = room.subspan(size);
    return done;
}

void vlink_fw_ver_store(handle on, uint32_t version) {
    on.trace("FW version 0x%x:0x%x for port %d\n", version >> 16, version & 0xFFFF, on.params.port);
    if (on.phy.version_address != 0) on.set_grc(on.phy.version_address, version);
}

void vlink::store_version_in(handle on, reg high, reg low) {
    const uint32_t upper = on.read(high);
    vlink_fw_ver_store(on, upper << 16 | on.read(low));
}

void vlink_fw_ver_read_ca19(handle on) { store_version_in(on, version_high, version_low); }

void vlink_QP4xx_fw_ver_read(handle on) {
    if (is_qp433_kind(on.phy)) return vlink_fw_ver_store(on, on.read(vendor(0x400F)) & 0xFFF);
    if (!carry_out(on, ask_for_version, 1) || !carry_out(on, fetch_version, 2)) return vlink_fw_ver_store(on, 0);
    store_version_in(on, data_high, data_low);
}
