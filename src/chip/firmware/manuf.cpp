#include "chip/firmware/manuf.h"
#include "chip/chip_id.h"
#include "formats/maker.h"
#include <algorithm>
#include <vector>

namespace {

enum item_type : uint16_t { vpd_item = 5, shared_item = 40, port_item = 41, func_item = 42 };
using enum chip::manuf_valid_bit;
using maker::nimbra, maker::skarrow, maker::tavik;

constexpr int64_t keep = -1;

// A row of the tables below: the default value of one 32-bit field of an item, for each chip. "keep" means that the
// field isn't changed. On a Tavik, physical function 0 has other defaults than the other functions. On a Nimbra, the
// second function has defaults of its own.
struct default_word {
    uint16_t offset;
    int64_t skarrow, tavik, tavik_others, nimbra, nimbra_second;
};

// clang-format off
constexpr default_word shared_defaults[] = {
  //  at     skarrow       tavik  tavik_others      nimbra  nimbra_second
    {132, 0x00020000, 0x00020000,   0x00020000,       keep,          keep},
    {160, 0x00008811, 0x00008811,   0x00008811, 0x0000881D,    0x0000881D},
    {172,        200,        200,          200,        200,           200},
    {180,          1,          1,            1,          1,             1},
    {184,         11,       keep,         keep,          4,             4},
    {188, 0x32103210,       keep,         keep, 0x32103210,    0x32103210},
    {192,          0,       keep,         keep,         33,            33},
    {212, 0x3FFFC000, 0x3FFFC000,   0x3FFFC000, 0x3FFFC000,    0x3FFFC000},
};

constexpr default_word port_defaults[] = {
  //  at              skarrow                tavik         tavik_others               nimbra        nimbra_second
    {132,          0x0A000064,          0x0A000064,          0x0A000064,          0x0A000064,          0x0A000064},
    {136,          0x0A000064,          0x0A000064,          0x0A000064,          0x0A000064,          0x0A000064},
    {140,        skarrow.port,           tavik.port,           tavik.port,          nimbra.port,          nimbra.port},
    {144,   skarrow.subsystem,      tavik.subsystem,      tavik.subsystem,     nimbra.subsystem,     nimbra.subsystem},
    {148,                   1,                   1,                   1,                   1,                   1},
    {152,                 273,                 273,                 273,                 273,                 273},
    {160,          0x00360016,          0x01F601F6,          0x01F601F6,          0x00070007,          0x00020002},
    {164,                6450,                6450,                6450,                6450,                 258},
    {180,                   5,                   5,                   5,                   5,                   5},
    {192,              0xFFFF,              0xFFFF,              0xFFFF,              0x01FF,              0xFFFF},
    {200,          0x000400FF,          0x000500FF,          0x000D00FF,          0x00040003,          0x000C000B},
    {204,          0x03010205,          0x00030407,          0x080B0C0F,          0xFFFF0205,          0xFFFFFFFF},
    {236,                   5,                   2,                   2,                   5,                   0},
};

constexpr default_word func_defaults[] = {
  //  at             skarrow             tavik      tavik_others             nimbra      nimbra_second
    {140,   skarrow.function,   tavik.function,   tavik.function,   nimbra.function,   nimbra.function},
    {148, skarrow.function_2, tavik.function_2, tavik.function_2, nimbra.function_2, nimbra.function_2},
    {152,         0x000FA028,       0x000FA428,       0x000FA428,        0x000FA028,        0x000FA078},
    {160,         0x03330000,       0x03330000,       0x03330000,        0x03330000,        0x03330000},
    {164,         0x00200010,       0x00200010,       0x00200010,        0x00200010,        0x00200010},
    {168,             102400,           102400,           102400,            102400,            102400},
};
// clang-format on

struct directory {
    int shared = -1, port = -1, func = -1; // the items' places in the directory, or -1 if there is none
};

bool read_directory(lm_device& device, uint32_t firmware, directory& found) {
    constexpr uint32_t most_entries = 256, shortest = 24, longest = 64;
    // Up to version 0.1.22.0 the firmware reports the length of an entry without its last four bytes.
    constexpr uint32_t last_short_firmware = 0x00011600;

    hwrm_req_hdr_t ask_size = {};
    hwrm_nvm_get_dir_info_output size;
    if (chip::request(device, HWRM_NVM_GET_DIR_INFO, formats::bytes_of(ask_size),
                      chip::up_to(size, size.entry_length)) != chip::ok) {
        chip::warn(device, "HWRM get dir failed\n");
        return false;
    }
    const uint32_t entries = size.entries, length = size.entry_length + (firmware <= last_short_firmware ? 4 : 0);
    if (entries > most_entries || length < shortest || length > longest) return false;

    std::vector<uint8_t> bytes(std::max(size_t{entries} * length, hwrm_directory_room));
    hwrm_nvm_get_dir_entries_input request = {};
    const chip::status result =
        chip::request_data(device, HWRM_NVM_GET_DIR_ENTRIES, formats::bytes_of(request), request.host_dest_addr, bytes);
    if (result != chip::ok) {
        chip::warn(device,
                   result == chip::no_memory ? "Malloc for dir entries failed\n" : "HWRM get dir entries failed\n");
        return false;
    }

    device.vpd_present = false;
    const uint32_t own_ordinal = device.func_num & 0xF;
    for (uint32_t i = 0; i < entries; ++i) {
        formats::reader entry(formats::slice(bytes, i * length, length));
        const uint16_t type = entry.get<uint16_t>(), ordinal = entry.get<uint16_t>();
        if (type == vpd_item) device.vpd_present = true;
        if (type == shared_item) found.shared = static_cast<int>(i);
        if (type == port_item && ordinal == own_ordinal) found.port = static_cast<int>(i);
        if (type == func_item && ordinal == own_ordinal) found.func = static_cast<int>(i);
    }
    return true;
}

void read_item(lm_device& device, int index, chip::manuf_valid_bit bit, chip::manuf_block& block) {
    if (index < 0) return;

    std::array<uint8_t, 4096> read;
    hwrm_nvm_read_input request = {.dir_idx = static_cast<uint16_t>(index), .len = read.size()};
    if (chip::request_data(device, HWRM_NVM_READ, formats::bytes_of(request), request.host_dest_addr, read) != chip::ok)
        return;

    std::copy_n(read.begin(), block.size(), block.begin());
    device.manuf_valid |= bit;
}

void set_defaults(const lm_device& device, std::span<const default_word> words, chip::manuf_block& block) {
    int64_t default_word::*column = (device.func_num & 0xF) == 1 ? &default_word::nimbra_second : &default_word::nimbra;
    if (chip_cfg::is_skarrow(device.chip_cfg_id)) column = &default_word::skarrow;
    if (chip_cfg::is_tavik(device.chip_cfg_id))
        column = device.pf_num == 0 ? &default_word::tavik : &default_word::tavik_others;

    for (const default_word& word : words) {
        if (word.*column != keep) formats::put<uint32_t>(block, word.offset, static_cast<uint32_t>(word.*column));
    }
}

bool read_option(lm_device& device, uint16_t option, uint8_t& value) {
    hwrm_nvm_variable_input request = {.data_len = 8, .option_num = option};
    return chip::request_data(device, HWRM_NVM_GET_VARIABLE, formats::bytes_of(request), request.data_addr,
                              {&value, 1}) == chip::ok;
}

// Call this for a Tavik whose NVRAM has no shared item. Sets the item's fields to their defaults. Two variables of the
// NVRAM may contain the order of the ports, and whether the ports are swapped. If so, these values are used.
void read_tavik_options(lm_device& device) {
    constexpr uint16_t port_order_option = 14, swap_option = 13;
    constexpr uint32_t swap_bit = 1 << 17;

    set_defaults(device, shared_defaults, device.shared_cfg);
    uint32_t board = chip::word(device.shared_cfg, chip::board_word);
    uint8_t port_order = 0, swap = 0;
    const bool has_order = read_option(device, port_order_option, port_order);
    if (has_order) board |= uint32_t{port_order} << 21;
    const bool has_swap = read_option(device, swap_option, swap);
    if (has_swap) board = (board & ~swap_bit) | uint32_t{swap} << 17;

    formats::put<uint32_t>(device.shared_cfg, chip::board_word, board);
    if (has_swap) device.manuf_valid |= shared_valid;
}

bool lm_get_perm_mac(lm_device& device) {
    constexpr size_t upper = 132, lower = 136; // 32 bits each, with two and four bytes of the address
    const chip::manuf_block& block = device.func_cfg;
    if (!(device.manuf_valid & func_valid) || chip::word(block, upper) == 0 || chip::word(block, lower) == 0)
        return false;

    device.perm_mac = {block[upper + 1], block[upper],     block[lower + 3],
                       block[lower + 2], block[lower + 1], block[lower]};
    device.mac_addr = device.perm_mac;
    return true;
}

void lm_read_manuf_info(lm_device& device, uint32_t firmware) {
    device.manuf_valid = 0;
    directory found;
    if (!read_directory(device, firmware, found)) return;

    read_item(device, found.shared, shared_valid, device.shared_cfg);
    read_item(device, found.port, port_valid, device.port_cfg);
    read_item(device, found.func, func_valid, device.func_cfg);
    if (found.shared < 0 && lm_is_tavik(device)) read_tavik_options(device);
    lm_get_perm_mac(device);
}

bool read_mac(lm_device& device) {
    hwrm_func_qcaps_output got;
    if (!send_hwrm_func_qcaps(device, chip::up_to(got, got.mac_address))) return false;

    std::ranges::copy(got.mac_address, device.mac_addr.begin());
    return true;
}

}

int lm_read_dev_info(lm_device& device) {
    hwrm_ver_get_output version = {};
    const bool answers = send_hwrm_ver_get(device, chip::up_to(version, version.fw_rsvd));
    if (!answers) chip::warn(device, "HWRM ver get failed\n");
    const uint32_t firmware = uint32_t{version.fw_maj} << 24 | uint32_t{version.fw_min} << 16 |
                              uint32_t{version.fw_bld} << 8 | version.fw_rsvd;
    if (answers && chip::is_real(device.chip_id)) lm_read_manuf_info(device, firmware);

    if (!(device.manuf_valid & shared_valid)) set_defaults(device, shared_defaults, device.shared_cfg);
    if (!(device.manuf_valid & port_valid)) set_defaults(device, port_defaults, device.port_cfg);
    if (!(device.manuf_valid & func_valid)) set_defaults(device, func_defaults, device.func_cfg);

    device.manuf_valid &= shared_valid | port_valid | func_valid;
    if ((answers && read_mac(device)) || (lm_get_perm_mac(device) && answers)) device.manuf_valid |= mac_valid;
    return answers ? 0 : 1;
}

uint32_t chip::word(const manuf_block& block, size_t offset) { return formats::get<uint32_t>(block, offset); }
