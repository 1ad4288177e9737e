// The layout of the NVRAM, the board's flash memory: its master block, its directory, and the types of its items.
#pragma once
#include "formats/bytes.h"
#include <string>

enum nvm_type : uint16_t {
    NVM_TYPE_UNUSED = 0, // an unused entry of the directory
    NVM_TYPE_PKG_LOG = 1,
    NVM_TYPE_UPDATE = 2,
    NVM_TYPE_CFWP = 3,
    NVM_TYPE_CFW = 4,
    NVM_TYPE_VPD = 5,
    NVM_TYPE_QBA = 6,
    NVM_TYPE_AVS = 7,
    NVM_TYPE_PCIE = 8,
    NVM_TYPE_PMACRO = 9,
    NVM_TYPE_AFW = 10,
    NVM_TYPE_AFWP = 11,
    NVM_TYPE_KFW = 12,
    NVM_TYPE_KFWP = 13,
    NVM_TYPE_BFW = 14,
    NVM_TYPE_BFWP = 15,
    NVM_TYPE_TFW = 16,
    NVM_TYPE_TFWP = 17,
    NVM_TYPE_CFW2 = 18,
    NVM_TYPE_QCM = 19,
    NVM_TYPE_PCICFG = 20,
    NVM_TYPE_QSCF = 21,
    NVM_TYPE_IBOOT = 22,
    NVM_TYPE_IB_CFG = 26,
    NVM_TYPE_EXT_PHY = 27,
    NVM_TYPE_M_PN = 28,
    NVM_TYPE_SCFG = 40,
    NVM_TYPE_PCFG = 41,
    NVM_TYPE_FCFG = 42,
    NVM_TYPE_CFG_TBL = 43,
    NVM_TYPE_QOS_CFG = 44,
    NVM_TYPE_JOURNAL = 45,
    NVM_TYPE_SYS_CFG = 46,
    NVM_TYPE_FACT_CFG = 47,
    NVM_TYPE_MCFG = 48,
    NVM_TYPE_MDATA = 49,
    NVM_TYPE_MWDATA = 50,
    NVM_TYPE_MWMETA = 51,
    NVM_TYPE_MELOG = 52,
    NVM_TYPE_MALOG = 53,
    NVM_TYPE_SNA_CFG = 54,
    NVM_TYPE_DCBX = 55,
    NVM_TYPE_ASN = 57,
    NVM_TYPE_OOBM = 58,
    NVM_TYPE_MCUP = 59,
    NVM_TYPE_QOS_PRF = 60,
    NVM_TYPE_SBI = 61,
    NVM_TYPE_SRT = 62,
    NVM_TYPE_CRT = 63,
    NVM_TYPE_OOB_MGMT_SSH_CFG = 64,
    NVM_TYPE_OOB_MGMT_CFG = 65,
    NVM_TYPE_CHDMPFW = 66,
    NVM_TYPE_CHDMP_D = 67,
    NVM_TYPE_CFG_PATCH = 70,
    NVM_TYPE_ELFCORE = 75,
    NVM_TYPE_HCRM = 76,
    NVM_TYPE_SEC_CFG = 77,
    NVM_TYPE_CERT_CHN = 80,
    NVM_TYPE_FRU = 81,
};

struct nvm_dir_entry_t {
    uint16_t type, ordinal, ext, attr;
    uint32_t offset, length;        // LENGTH is the space that is reserved for the item
    uint32_t data_length, checksum; // DATA_LENGTH is the part in use, and CHECKSUM its CRC-32

    bool operator==(const nvm_dir_entry_t&) const = default;
};
inline constexpr uint16_t nvm_attr_no_checksum = 0x01, nvm_attr_trailer = 0x10;

struct nvm_dir_header_t {
    uint32_t magic, header_length, entries, entry_length;
    uint32_t unused[4];
};
inline constexpr uint32_t nvm_dir_magic = 0x30726944; // "Dir0"
inline constexpr uint32_t nvm_dir_offset = 0x2000, nvm_dir_most_entries = 128;
inline constexpr uint32_t nvm_first_item = 0x4000;

struct nvm_master_block_t { // the first bytes of the NVRAM
    uint32_t magic, length, block_size;
    uint32_t dir_offset, redirection_offset;
    uint32_t reserved_size, total_size, unused;
};
inline constexpr uint32_t nvm_master_magic = 0x34574454;

std::string nvm_dir_type_name(uint32_t type); // returns, for example, "CFW", or "UNK-0x38" if the type has no name
const char* pkg_dir_type_name(uint32_t type); // returns, for example, "rododBoot", or null if the type has no name

namespace formats {

// All entries of an NVRAM directory. Unused entries are included, so an entry's index is its number on the board.
using directory = std::vector<nvm_dir_entry_t>;

constexpr nvm_dir_header_t directory_header(uint32_t entries) {
    return {nvm_dir_magic, sizeof(nvm_dir_header_t), entries, sizeof(nvm_dir_entry_t), {}};
}

// Returns the size of a directory in bytes. Returns 0 if no real directory has so many entries, or entries of such a
// length.
size_t directory_size(uint32_t count, uint32_t entry_length);
directory parse_directory(bytes records, uint32_t entry_length);

// Returns the first entry with this type and this ordinal, or null if there is none.
const nvm_dir_entry_t* find_entry(const directory& entries, uint16_t type, uint16_t ordinal);
// Returns the index of ENTRY, which must be an element of ENTRIES.
uint16_t slot_of(const directory& entries, const nvm_dir_entry_t& entry);

std::string item_name(const nvm_dir_entry_t& entry); // returns, for example, "FCFG 1"
// Whether the item's data fits into its reserved space, and this space is inside the largest possible NVRAM.
bool is_sound(const nvm_dir_entry_t& entry);
// Whether the checksum in ENTRY is that of DATA. This is also true if the entry says that it has no checksum, or if the
// item is empty and was never written.
bool has_checksum(const nvm_dir_entry_t& entry, bytes data);

bool is_processor_image(uint16_t type);
bool is_configuration(uint16_t type);
// Whether the firmware itself writes items of this type. Their checksum in the directory may be out of date.
bool is_firmware_log(uint16_t type);
bool ends_with_crc(uint16_t type); // the last four bytes are the CRC-32 of the bytes before them

}
