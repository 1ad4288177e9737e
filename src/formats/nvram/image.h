// Firmware images and option ROMs: the headers by which they are recognised, and their versions.
#pragma once
#include "formats/nvram/nvram.h"
#include <array>
#include <functional>
#include <optional>

struct fw_image_hdr_t {
    uint32_t magic;
    uint8_t flags, code[3]; // the first byte of CODE is the kind of the image
    char name[12];
    uint32_t extended_header;
    uint32_t version; // the highest byte is the major number
};
inline constexpr uint32_t fw_image_magic = 0x1A4E5643, fw_boot_image_magic = 0x1A425542;

struct image_trailer_t { // The last bytes of some images. They contain the version.
    uint16_t unused;
    uint8_t version_format, version_length, version[16];
    uint16_t unused_1, block_length;
    uint32_t magic, unused_2;
};
inline constexpr uint32_t image_trailer_magic = 0x726C7254; // "Trlr"

// An option ROM consists of images, one after the other. Each has a header and a PCI data structure.
struct rom_header_t {
    uint16_t signature;
    uint8_t blocks, entry[4], checksum; // BLOCKS is the length in units of 512 bytes
    uint16_t version_header;
    uint8_t unused[14];
    uint16_t pci_data;
};
struct rom_pci_data_t {
    uint32_t signature;
    uint16_t vendor_id, device_id, device_list, length;
    uint8_t revision, class_code[3];
    uint16_t blocks, code_revision;
    uint8_t code_type, indicator;
    uint16_t unused[2], clp_entry;
};
inline constexpr uint16_t rom_signature = 0xAA55;
inline constexpr uint32_t rom_pci_data_signature = 0x52494350, rom_block = 512; // "PCIR"
inline constexpr uint8_t rom_legacy_code = 0, rom_fcode = 1, rom_efi_code = 3, rom_last_image = 0x80;

// A header that older tools have added before an image.
struct append_header_t {
    uint32_t magic, unused, tag, unused_1[2];
};
inline constexpr uint32_t append_header_magic = 0x669955AA;

namespace formats {

// The major, minor, build and patch number of a version. The newer of two versions compares as the greater one.
using version = std::array<uint8_t, 4>;
std::string version_text(const version& numbers); // " 1. 2. 3. 4"

version rom_revision(const rom_pci_data_t& image);
bytes version_data(const image_trailer_t& trailer); // never more than the trailer can contain

bool version_is_compared(uint16_t type); // whether an upgrade compares the versions of this type
version compared_version(bytes image, uint16_t type);

inline constexpr uint16_t unknown_type = 0xFFFF;
uint16_t type_of_tag(uint32_t tag); // returns the NVRAM type for the tag of an append header, or unknown_type

// Fills DATA with the bytes of an item, beginning at OFFSET. After the end of the item, the bytes are zeros. Returns
// false if the item can't be read.
using item_reader = std::function<bool(uint32_t offset, std::span<uint8_t> data)>;
item_reader reader_of(bytes image);

// Returns the version of an item, zeros if items of this type have no version, or nothing if the item can't be read.
std::optional<version> read_version(uint16_t type, const item_reader& read);
// Returns the trailer of an item, or zeros if it has none.
image_trailer_t read_trailer(uint32_t data_length, const item_reader& read);
// Returns the version as the list of items prints it, which may be two lines. Returns nothing if the item can't be
// read.
std::optional<std::string> listed_version(const nvm_dir_entry_t& entry, const item_reader& read);

}

bool validate_image_type(formats::bytes image, uint16_t type);
// Removes the markers that a copy of the complete NVRAM can have after each block of 256 bytes.
void Strip8bytes(std::vector<uint8_t>& image);

// Writes these PCI ids to the first image of an option ROM, and updates the checksum of a legacy image. A file that
// isn't an option ROM stays as it is. Returns false and changes nothing if the ROM's header points outside the file.
bool nvm_fix_option_rom_ids(std::span<uint8_t> image, uint16_t vendor_id, uint16_t device_id);

// Returns the version that HEADER contains, or nothing if images of this type have no version. HEADER has the first
// bytes of the image; for an option ROM, it has those of the ROM's version header.
std::optional<formats::version> nvm_get_image_version_bytes(formats::bytes header, uint16_t type);

// Returns the version of an item in a file, for comparison. The file may be a package, which contains items, or an
// option ROM. If a package has several items of this type, the last one counts. All other files have version 0.
formats::version nvm_get_image_version(formats::bytes file, uint16_t type);

// Return the version in an image's trailer as a text, or an empty string if the image has no trailer.
std::string nvm_format_trailer_version(const image_trailer_t& trailer);
std::string nvm_format_rom_trailer_version(const image_trailer_t& trailer);
bool nvm_version_text_valid(std::string_view text);
