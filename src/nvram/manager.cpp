#include "nvram/manager.h"
#include "chip/addresses.h"
#include "chip/firmware/requests.h"
#include "device/access.h"
#include "device/current.h"
#include "device/device.h"
#include "formats/crc.h"
#include "formats/nvram/vpd.h"
#include "host/console.h"
#include "nvram/duart_nvram.h"
#include "nvram/items.h"
#include "shell/print.h"
#include "shell/tcl.h"

namespace {

using image_bytes = std::vector<uint8_t>;

// The NVRAM has two "paths", one for each port. Each path has a region A and a region B, which end with their CRC.
struct region {
    uint32_t offset, length;
};
constexpr region regions_a[] = {{256, 848}, {2024, 848}}, regions_b[] = {{1104, 240}, {2872, 240}};

constexpr uint32_t legacy_entries = 16;

// A range of bytes of the legacy configuration: where it is stored on each path, and how far the bytes of port 1 are
// from those of port 0.
struct option_range {
    uint32_t first, last, on_path[2], port_distance;
};
constexpr option_range option_ranges[] = {
    {20, 59, {260, 2028}, 0},
    {60, 459, {300, 2068}, 400},
    {460, 463, {1104, 2872}, 0},
    {464, 579, {1108, 2876}, 116},
};

// Returns the message for an option that isn't in the regions A and B. Most of these options belong to images of the
// legacy directory, which no board of this family has.
const char* why_no_offset(uint32_t byte) {
    constexpr uint32_t partitions = 732, niv = 796, niv_profiles = 948, shared = 6068; // the first byte of each
    if (byte < option_ranges[0].first || byte >= shared) return "CFG_SHARED image does not exist in NVM ! \n";
    if (byte >= niv_profiles) return "NIV_PROFILE image does not exist in NVM ! \n";
    if (byte >= niv) return "NIV image does not exist in NVM ! \n";
    return byte >= partitions ? "NIC_PRTION image does not exist in NVM !\n" : "VPD options offset is not available.\n";
}

void modify_register(uint32_t address, uint32_t cleared, uint32_t set) {
    uint32_t value = 0;
    if (dg_reg_read(address, &value) == 0) dg_reg_write(address, (value & ~cleared) | set);
}

// Prepares the NVM controller for a write. If the controller is strapped to detect the flash chip by itself, it must
// first be told the flash chip's commands.
void configure_auto_mode() {
    constexpr uint32_t commands = 0x86418, straps = 0x86430;
    constexpr uint32_t auto_mode = 0x8, second_vendor = 0x8;

    uint32_t strap = 0, vendor = 0;
    if (dg_reg_read(straps, &strap) != 0 || dg_reg_read(chip::nvm_configuration, &vendor) != 0) return;
    strap &= 0xF;
    vendor &= second_vendor;
    msg_printf(no_colour, print_inform, "flash_strap is 0x%x flash_vendor is 0x%x\n", strap, vendor);
    if (!(strap & auto_mode)) return;

    msg_printf(no_colour, print_inform, "Detected Auto mode in %s flash\n", vendor ? "ATMEL" : "ST");
    if (!vendor) return modify_register(commands, 0xBF00, 0x4000);
    if (!is_chip_rev_b(shell::interpreter())) return modify_register(commands, 0xA8BF00, 0x574000);

    msg_printf(no_colour, print_inform, "The device is of revision B\n");
    modify_register(chip::nvm_configuration, 1 << 10, 0);
    modify_register(commands, 0x28BF00, 0xD74000);
}

int read_bytes(uint32_t offset, std::span<uint8_t> data) {
    lm_device* const device = device::selected();
    if (!dg_get_no_pci_mode() && !device) return -1;
    if ((dg_get_no_pci_mode() ? dg_dev_duart_nvm_read(offset, data) : um_nvram_read(*device, offset, data)) == 0)
        return 0;

    say("common_nvm_read_nvram failed\n");
    return -1;
}

int write_bytes(uint32_t offset, formats::bytes data) {
    if (dg_get_no_pci_mode()) return dg_dev_duart_nvm_write(offset, data) == 0 ? 0 : -1;

    lm_device* const device = device::selected();
    if (!device) return -1;
    configure_auto_mode();
    return um_nvram_write(*device, offset, data);
}

// Copies the board's serial number and EC number into an image that replaces the VPD block. If the board's block is
// damaged, nothing is copied, because such a block reads as default values.
int keep_identity(image_bytes& image, uint32_t options) {
    if (!(options & (nvm_keep_ec | nvm_keep_sn)) || image.size() <= vpd_block_offset) return 0;

    image_bytes stored(vpd_block_size);
    const formats::bytes block = formats::slice(image, vpd_block_offset, vpd_block_size);
    if (block.empty() || read_bytes(vpd_block_offset, stored) != 0) return -1;

    vpd_info_t old, fresh;
    std::string unheard, complaints;
    if (!dg_parse_vpd(old, formats::swapped_words(stored), unheard)) old = {};
    const bool sound = dg_parse_vpd(fresh, formats::swapped_words(block), complaints);
    shell::print(complaints);
    if (options & nvm_keep_sn && !old.serial_number.empty()) fresh.serial_number = old.serial_number;
    if (options & nvm_keep_ec && !old.ec_number.empty()) fresh.ec_number = old.ec_number;

    const image_bytes rebuilt = formats::swapped_words(dg_vpd_build_image(fresh));
    if (!sound || rebuilt.empty()) return -1;
    std::ranges::copy(rebuilt, &image[vpd_block_offset]);
    return 0;
}

// Returns a copy of the image in the NVRAM's byte order, padded at its end.
image_bytes working_copy(formats::bytes image, uint32_t options) {
    const size_t spare = options & nvm_spare_bytes ? 4 : 0, unit = 4 + spare;
    image_bytes copy(image.begin(), image.end());
    copy.resize((image.size() + spare + unit - 1) / unit * unit);
    return options & nvm_swap ? copy : formats::swapped_words(copy);
}

// Updates the CRCs of the regions A that the image contains. Returns false if it contains none.
bool seal_regions_in(image_bytes& image) {
    bool any = false;
    for (const region& r : regions_a) {
        if (r.offset + r.length > image.size()) continue;
        formats::seal(std::span(image).subspan(r.offset, r.length));
        any = true;
    }
    return any;
}

int seal_in_nvram(std::span<const region> regions) {
    for (const region& r : regions) {
        uint32_t computed = 0, stored = 0;
        if (common_nvm_check_crc(r.offset, r.length, computed, stored) != 0) return -1;
        if (common_nvm_write_nvram(r.offset + r.length - 4, {&computed, 1}) != 0) return -1;
    }
    return 0;
}

int write_with_progress(uint32_t offset, formats::bytes image) {
    constexpr uint32_t chunk = 1024;
    if (image.size() <= chunk) return write_bytes(offset, image);

    for (uint32_t at = 0; at < image.size(); at += chunk) {
        const formats::bytes piece = image.subspan(at, std::min<size_t>(chunk, image.size() - at));
        if (write_bytes(offset + at, piece) != 0) return -1;
        if (piece.size() == chunk)
            say("Programmed %02zu percent (out of %zu bytes)\r", size_t{at} * 100 / image.size(), image.size());
    }
    say("Programmed 100 percent (out of %zu bytes)\n", image.size());
    return 0;
}

}

int common_nvm_read_nvram(uint32_t offset, std::span<uint32_t> words) {
    image_bytes data(words.size_bytes());
    if (read_bytes(offset, data) != 0) return -1;

    formats::reader in(data);
    for (uint32_t& word : words) word = in.be32();
    return 0;
}

int common_nvm_write_nvram(uint32_t offset, std::span<const uint32_t> words) {
    image_bytes data;
    for (const uint32_t word : words) formats::put(data, formats::swapped(word));
    return write_bytes(offset, data);
}

int common_nvm_check_crc(uint32_t offset, uint32_t length, uint32_t& computed, uint32_t& stored) {
    if (length == 0 || length % 4 != 0) return -1;
    image_bytes region(length);
    if (read_bytes(offset, region) != 0) return -1;

    stored = formats::swapped(formats::get<uint32_t>(region, length - 4));
    computed = formats::swapped(formats::crc32(std::span(region).first(length - 4)));
    return 0;
}

int common_nvm_nvm_write(formats::bytes image, uint32_t offset, uint32_t options, uint32_t* written) {
    if (written) *written = 0;
    image_bytes data = working_copy(image, options);
    bool seal_a = false, seal_b = false;
    if (offset == 0) {
        if (keep_identity(data, options) != 0) return -1;
        seal_b = options & nvm_seal_regions;
        seal_a = !seal_regions_in(data) && (seal_b || !(options & nvm_leave_region_a));
    }
    if (options & nvm_append_crc) formats::put(data, formats::crc32(data));

    const host::hold_ctrl_c whole_image;
    if (write_with_progress(offset, data) != 0) return -1;
    if ((seal_a && seal_in_nvram(regions_a) != 0) || (seal_b && seal_in_nvram(regions_b) != 0)) return -1;
    if (written) *written = static_cast<uint32_t>(data.size());
    return 0;
}

int common_nvm_nvm_get_dir_info(uint32_t index, nvm_legacy_entry_t& entry) {
    constexpr uint32_t directory = 20;
    constexpr int invalid_index = -6;
    constexpr uint32_t length_bits = 0x007FFFFC, type_bits = 0xF0800003, area_bits = 0x0F000000;
    if (index >= legacy_entries) return invalid_index;

    uint32_t words[3];
    if (common_nvm_read_nvram(directory + index * uint32_t{sizeof words}, words) != 0) return -1;
    entry = {words[0], words[2], words[1] & length_bits, words[1] & type_bits, words[1] & area_bits};
    return 0;
}

int nvram::user_block_length(uint32_t& length) {
    constexpr uint32_t area = 0x01000000, type = 0xB0000003; // USR_BLK
    length = 0;
    for (uint32_t index = 0; index < legacy_entries && length == 0; ++index) {
        nvm_legacy_entry_t entry;
        if (common_nvm_nvm_get_dir_info(index, entry) != 0) return -1;
        if (entry.area == area && entry.type == type) length = entry.length;
    }
    return 0;
}

int common_nvm_get_offset(uint32_t bit_offset, uint32_t& offset) {
    const uint32_t byte = bit_offset / 8, path = dg_get_port_num();
    offset = 0;
    for (const option_range& range : option_ranges) {
        if (byte < range.first || byte > range.last) continue;
        if (range.port_distance == 0)
            say("Please note that is you change this value in NVM, you must change the other path location in NVM as "
                "well !\n");
        offset = range.on_path[path] + range.port_distance * path + byte - range.first;
        return 0;
    }
    say("%s", why_no_offset(byte));
    return -1;
}

uint32_t dg_get_func_num() {
    Tcl_Interp* const interp = shell::interpreter();
    if (current_number(interp, "IS_SPECIAL_NVM_MODE") != 0) return current_number(interp, "SPECIAL_NVM_MODE_FUNC_NUM");
    const lm_device* const device = device::selected();
    return !device ? 0 : device->is_vf ? device->pf_num : device->func_num;
}

uint32_t dg_get_port_num() { return dg_get_func_num() & 1; }

int um_nvram_read(lm_device& device, uint32_t offset, std::span<uint8_t> data) {
    const int status = fw_raw_dump(device, offset, data);
    if (status != 0) chip::trace(device, trace_error, "lm_nvram_read failed with error code: %d\n", status);
    return status == 0 ? 0 : -1;
}

int um_nvram_write(lm_device& device, uint32_t offset, formats::bytes data) {
    const int status = fw_raw_write(device, offset, data);
    if (status != 0) chip::trace(device, trace_error, "lm_nvram_write failed with error code: %d\n", status);
    return status == 0 ? 0 : -1;
}
