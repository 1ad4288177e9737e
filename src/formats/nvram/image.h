// Firmware images and option ROMs: what marks them, and where they keep their version.
#pragma once
#include "formats/nvram/nvram.h"
#include <array>
#include <functional>
#include <optional>

struct fw_image_hdr_t {
    uint32_t magic;
    uint8_t flags, code[3]; // the first code byte tells the kind of image
    char name[12];
    uint32_t extended_header;
    uint32_t version; // the major number in the highest byte
};
inline constexpr uint32_t fw_image_magic = 0x1A4E5643, fw_boot_image_magic = 0x1A425542;

struct image_trailer_t { // the last bytes of an image
    uint16_t unused;
    uint8_t version_format, version_length, version[16];
    uint16_t unused_1, block_length;
    uint32_t magic, unused_2;
};
inline constexpr uint32_t image_trailer_magic = 0x726C7254; // "Trlr"

// An option ROM is a chain of images, each with a PCI data structure.
struct rom_header_t {
    uint16_t signature;
    uint8_t blocks, entry[4], checksum; // blocks of 512 bytes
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

// A wrapper that older tools put before an image.
struct append_header_t {
    uint32_t magic, unused, tag, unused_1[2];
};
inline constexpr uint32_t append_header_magic = 0x669955AA;

namespace formats {

using version = std::array<uint8_t, 4>;           // major, minor, build, patch: compares as it should
std::string version_text(const version& numbers); // " 1. 2. 3. 4"

version rom_revision(const rom_pci_data_t& image);
bytes version_data(const image_trailer_t& trailer); // no more than it has room for

bool version_is_compared(uint16_t type); // before an upgrade
version compared_version(bytes image, uint16_t type);

inline constexpr uint16_t unknown_type = 0xFFFF;
uint16_t type_of_tag(uint32_t tag); // of an append header

// Fills DATA from an offset of an item, with zeros behind its end. False: it can't be read.
using item_reader = std::function<bool(uint32_t offset, std::span<uint8_t> data)>;
item_reader reader_of(bytes image);

std::optional<version> read_version(uint16_t type, const item_reader& read); // zeros for a type without one
image_trailer_t read_trailer(uint32_t data_length, const item_reader& read); // zeros when there is none
std::optional<std::string> listed_version(const nvm_dir_entry_t& entry, const item_reader& read); // may be two lines

}

bool validate_image_type(formats::bytes image, uint16_t type);
void Strip8bytes(std::vector<uint8_t>& image); // takes the block markers out of a raw NVRAM image

// False, and nothing changed, when the structures that it names lie outside the image.
bool nvm_fix_option_rom_ids(std::span<uint8_t> image, uint16_t vendor_id, uint16_t device_id);

// Of an image's first bytes; of an option ROM, those of its version header. Nothing for a type without a version.
std::optional<formats::version> nvm_get_image_version_bytes(formats::bytes header, uint16_t type);

// That of a package's last item of this type, or of an option ROM. Every other file counts as version 0.
formats::version nvm_get_image_version(formats::bytes file, uint16_t type);

// Empty without a trailer.
std::string nvm_format_trailer_version(const image_trailer_t& trailer);
std::string nvm_format_rom_trailer_version(const image_trailer_t& trailer);
bool nvm_version_text_valid(std::string_view text);
