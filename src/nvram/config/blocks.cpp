#include "chip/firmware/requests.h"
#include "formats/bits.h"
#include "nvram/config.h"
#include "nvram/items.h"
#include "shell/print.h"
#include "shell/tcl.h"

using formats::slot_of;

namespace {

constexpr const char* names[] = {"SCFG", "PCFG", "FCFG", "OOBM CFG", "VCFG", "VCFG"}; // by kind

// A field of a configuration block: the number of its 32-bit word, and its bits in that word.
struct place {
    size_t dword;
    formats::field bits;
};
constexpr place one_port{33, {17, 4}}, maps_ports{39, {7, 4}}, mapped_port{44, {15, 3}};

uint32_t get(const nvram::config_block& block, place where) {
    return formats::get(formats::get<uint32_t>(block, 4 * where.dword), where.bits);
}

const char* name_of(xcfg_kind kind) { return names[static_cast<size_t>(kind)]; }

// Returns an error message, or an empty string.
std::string read_block(const formats::directory& entries, const nvm_dir_entry_t& entry, xcfg_kind kind,
                       nvram::config_block& block) {
    const std::string failed = format("Failed to read %s.", name_of(kind));
    lm_device* const device = device::selected();
    if (!device || fw_dump(*device, slot_of(entries, entry), 0, block) != chip::ok) return failed;

    if (entry.data_length > block.size() || formats::has_checksum(entry, std::span(block).first(entry.data_length)))
        return {};
    return failed + " " + nvram::damage_of(entries, entry);
}

std::string refresh(const formats::directory& entries, const nvm_dir_entry_t& entry, xcfg_kind kind) {
    nvram::config_block buffer;
    if (std::string complaint = read_block(entries, entry, kind, buffer); !complaint.empty()) return complaint;

    const auto block = std::span(buffer).first(formats::layout_of(kind).size);
    const auto before = formats::get<uint32_t>(block.last(4));
    initialize_nvm_xcfg_metadata_block(block, kind);
    if (formats::get<uint32_t>(block.last(4)) == before) return {};

    if (fw_nvm_modify(*device::selected(), slot_of(entries, entry), 0, block) == 0) return {};
    return format("Failed to write %s.", name_of(kind));
}

// Whether the firmware uses the block. It uses two port blocks, sixteen function blocks, and the last block of each
// other kind.
bool is_in_use(const formats::directory& entries, const nvm_dir_entry_t& entry) {
    if (entry.type == NVM_TYPE_PCFG) return entry.ordinal < 2;
    if (entry.type == NVM_TYPE_FCFG) return entry.ordinal < 16;
    const auto later = std::span(entries).subspan(slot_of(entries, entry) + 1u);
    return std::ranges::count(later, entry.type, &nvm_dir_entry_t::type) == 0;
}

}

int initialize_nvm_xcfgs_metadata(Tcl_Interp* interp) {
    formats::directory entries;
    if (!nvram::fetch(interp, entries)) return TCL_ERROR;

    std::string complaints;
    for (const formats::xcfg_layout& layout : formats::xcfg_layouts) {
        for (const nvm_dir_entry_t& entry : entries) {
            if (entry.type == layout.type && is_in_use(entries, entry))
                complaints += refresh(entries, entry, layout.kind);
        }
    }
    return complaints.empty() ? TCL_OK : shell::fail(interp, complaints);
}

int getPortNumMapping(Tcl_Interp* interp, const formats::directory& entries, uint16_t function, uint16_t& port) {
    const auto has = [&](nvm_type type, uint16_t ordinal) { return formats::find_entry(entries, type, ordinal); };
    port = function;
    const bool has_own = has(NVM_TYPE_PCFG, function) || has(NVM_TYPE_FCFG, function) ||
                         has(NVM_TYPE_OOB_MGMT_CFG, function) || has(NVM_TYPE_HCRM, 0);
    if (!has(NVM_TYPE_SCFG, 0) || !has_own) return TCL_OK;

    nvram::config_block block;
    if (nvram::read_config(interp, entries, xcfg_kind::shared, 0, block) != TCL_OK) return TCL_ERROR;
    const uint16_t ports = get(block, one_port) != 0 ? 1 : 2;
    for (uint16_t ordinal = 0; ordinal < ports; ++ordinal) {
        if (nvram::read_config(interp, entries, xcfg_kind::port, ordinal, block) != TCL_OK) return TCL_ERROR;
        if (get(block, maps_ports) == 0) continue;

        if (nvram::read_config(interp, entries, xcfg_kind::function, function, block) != TCL_OK) return TCL_ERROR;
        port = static_cast<uint16_t>(get(block, mapped_port));
        break;
    }
    return TCL_OK;
}

int nvram::read_config(Tcl_Interp* interp, const formats::directory& entries, xcfg_kind kind, uint16_t ordinal,
                       config_block& block) {
    const formats::xcfg_layout& layout = formats::layout_of(kind);
    block = {};
    if (const nvm_dir_entry_t* const entry = formats::find_entry(entries, layout.type, ordinal)) {
        const std::string complaint = read_block(entries, *entry, kind, block);
        if (!complaint.empty()) return shell::fail(interp, complaint);
    }
    initialize_nvm_xcfg_metadata_block(std::span(block).first(layout.size), kind);
    return TCL_OK;
}
