#include "formats/nvram/nvram.h"
#include "formats/crc.h"
#include "formats/names.h"
#include "formats/text.h"

namespace {

constexpr uint32_t largest_nvram = 32 << 20;

struct type_names {
    uint16_t type;
    const char *brief, *full;
};

// clang-format off
constexpr type_names names[] = {
    {0,  nullptr,            "unused"},
    {1,  "PKG_LOG",          "pkgLog"},
    {2,  "UPDATE",           "update"},
    {3,  "CFWP",             "rododPatch"},
    {4,  "CFW",              "rododBoot"},
    {5,  "VPD",              "VPD"},
    {6,  "QBA",              "QBA"},
    {7,  "AVS",              "AVS"},
    {8,  "PCIE",             "PCIEucode"},
    {9,  "PMACRO",           "portMacro"},
    {10, "AFW",              "apeFW"},
    {11, "AFWP",             "apePatch"},
    {12, "KFW",              "kongFW"},
    {13, "KFWP",             "kongPatch"},
    {14, "BFW",              "bonoFW"},
    {15, "BFWP",             "bonoPatch"},
    {16, "TFW",              "tangFW"},
    {17, "TFWP",             "tangPatch"},
    {18, "CFW2",             "rododHWRM"},
    {19, "QCM",              "QCM"},
    {20, "PCICFG",           "PCIcfg"},
    {21, "QSCF",             "PHYucode"},
    {22, "IBOOT",            "iSCSIboot"},
    {26, "IB_CFG",           "iSCSIcfg"},
    {27, "EXT_PHY",          "extPHYfw"},
    {28, "M_PN",             "modPartNums"},
    {40, "SCFG",             "sharedCfg"},
    {41, "PCFG",             "portCfg"},
    {42, "FCFG",             "funcCfg"},
    {43, "CFG_TBL",          "cfgTable"},
    {44, "QOS_CFG",          "QOScfg"},
    {45, "JOURNAL",          "cfgJournal"},
    {46, "SYS_CFG",          "systemCfg"},
    {47, "FACT_CFG",         "factoryCfg"},
    {48, "MCFG",             "mgmtCfg"},
    {49, "MDATA",            "mgmtData"},
    {50, "MWDATA",           "webData"},
    {51, "MWMETA",           "webMeta"},
    {52, "MELOG",            "eventLog"},
    {53, "MALOG",            "auditLog"},
    {54, "SNA_CFG",          "SNAcfg"},
    {55, "DCBX",             "LLDPcfg"},
    {57, "ASN",              "ASNdata"},
    {58, "OOBM",             "OOBM-Mgmt"},
    {59, "MCUP",             "MCUPatch"},
    {60, "QOS_PRF",          "QoSProfiles"},
    {61, "SBI",              "SBIImage"},
    {62, "SRT",              "SRTImage"},
    {63, "CRT",              "CRTImage"},
    {64, "OOB_MGMT_SSH_CFG", "oobmSshCfg"},
    {65, "OOB_MGMT_CFG",     "oobmCfg"},
    {66, "CHDMPFW",          "CrashDmpFW"},
    {67, "CHDMP_D",          "CrashDmpData"},
    {68, nullptr,            "predefPfx"},
    {69, nullptr,            "HuffmanPfx"},
    {70, "CFG_PATCH",        "CfgPatch"},
    {71, nullptr,            "PfxFeature"},
    {72, nullptr,            "PfxRecim"},
    {73, nullptr,            "PfxRecsat"},
    {74, nullptr,            "PfxRecct"},
    {75, "ELFCORE",          "ElfCoredump"},
    {76, "HCRM",             "HcapiRmCfg"},
    {77, "SEC_CFG",          "SecurityCfg"},
    {78, nullptr,            "SRTLivePatch"},
    {79, nullptr,            "CRTLivePatch"},
    {80, "CERT_CHN",         "CertChain"},
    {81, "FRU",              "FRU"},
};
static_assert(formats::in_order(names, &type_names::type));
// clang-format on

const type_names* names_of(uint32_t type) {
    const auto found = std::ranges::find(names, type, &type_names::type);
    return found == std::end(names) ? nullptr : found;
}

}

std::string nvm_dir_type_name(uint32_t type) {
    const type_names* const row = names_of(type);
    return row && row->brief ? row->brief : format("UNK-0x%02x", type);
}

const char* pkg_dir_type_name(uint32_t type) {
    const type_names* const row = names_of(type);
    return row ? row->full : nullptr;
}

namespace formats {

size_t directory_size(uint32_t count, uint32_t entry_length) {
    constexpr uint32_t most_entries = 4096, longest_entry = 256;
    const bool plausible =
        count <= most_entries && entry_length >= sizeof(nvm_dir_entry_t) && entry_length <= longest_entry;
    return plausible ? size_t{count} * entry_length : 0;
}

directory parse_directory(bytes records, uint32_t entry_length) {
    directory entries;
    for (reader in(records); entry_length >= sizeof(nvm_dir_entry_t) && in.left() >= entry_length;)
        entries.push_back(get<nvm_dir_entry_t>(in.take(entry_length)));
    return entries;
}

const nvm_dir_entry_t* find_entry(const directory& entries, uint16_t type, uint16_t ordinal) {
    const auto found = std::ranges::find_if(
        entries, [&](const nvm_dir_entry_t& entry) { return entry.type == type && entry.ordinal == ordinal; });
    return found == entries.end() ? nullptr : &*found;
}

uint16_t slot_of(const directory& entries, const nvm_dir_entry_t& entry) {
    return static_cast<uint16_t>(&entry - entries.data());
}

std::string item_name(const nvm_dir_entry_t& entry) {
    return format("%s %u", nvm_dir_type_name(entry.type).c_str(), entry.ordinal);
}

bool is_sound(const nvm_dir_entry_t& entry) {
    return entry.data_length <= entry.length && uint64_t{entry.offset} + entry.length <= largest_nvram;
}

bool has_checksum(const nvm_dir_entry_t& entry, bytes data) {
    constexpr uint32_t erased = 0xFFFFFFFF; // the checksum of an item that was never written
    if (data.empty() && entry.checksum == erased) return true;
    return entry.attr & nvm_attr_no_checksum || crc32(data) == entry.checksum;
}

bool is_processor_image(uint16_t type) {
    return type == NVM_TYPE_CFWP || type == NVM_TYPE_CFW || (type >= NVM_TYPE_AFW && type <= NVM_TYPE_CFW2);
}

bool is_configuration(uint16_t type) {
    return (type >= NVM_TYPE_SCFG && type <= NVM_TYPE_FCFG) || type == NVM_TYPE_OOB_MGMT_CFG || type == NVM_TYPE_HCRM ||
           type == NVM_TYPE_SEC_CFG;
}

bool is_firmware_log(uint16_t type) {
    return type == NVM_TYPE_JOURNAL || (type >= NVM_TYPE_MDATA && type <= NVM_TYPE_MALOG) || type == NVM_TYPE_CHDMP_D ||
           type == NVM_TYPE_ELFCORE;
}

bool ends_with_crc(uint16_t type) {
    return is_processor_image(type) || is_configuration(type) || type == NVM_TYPE_IBOOT || type == NVM_TYPE_IB_CFG ||
           type == NVM_TYPE_OOB_MGMT_SSH_CFG;
}

}
