// nvm upgrade writes one item from a file, or the items of a package. nvm chk_pkgcfg returns whether a package contains
// items with configuration.
#include "chip/lm_device.h"
#include "formats/crc.h"
#include "formats/nvram/modules.h"
#include "formats/nvram/package.h"
#include "host/console.h"
#include "nvram/config.h"
#include "nvram/items.h"
#include "nvram/nvm/subcommands.h"
#include "nvram/package.h"
#include "nvram/vpd.h"
#include "shell/print.h"
#include <set>

using formats::bytes, shell::args;

namespace {

constexpr char upgrade_words[] = "nvm upgrade [-F] -cfw <filename> | -qba <filename> | -vpd <filename> | "
                                 "-tfw <filename> | -afw <filename> | "
                                 "-kfw <filename> | -bfw <filename> | "
                                 "-afwp <ordinal> <filename> | -tfwp <ordinal> <filename> | "
                                 "-kfwp <ordinal> <filename> | -bfwp <ordinal> <filename> | "
                                 "-cfwp <ordinal> <filename> | "
                                 "-avs <filename> | -pcie <filename> | "
                                 "-pmac <filename> | -qcm <filename> | "
                                 "-scfg <filename> | -pcfg <filename> | "
                                 "-fcfg <filename> | -ib [-ibcfg] <filename> | "
                                 "-sys_cfg <filename> | -fac_cfg <filename> | "
                                 "-ext_phy <filename> | -m_pn <filename> | "
                                 "-sbi <filename> | -srt <filename>";
constexpr char program_failed[] = "FW program failed.", invalid_image[] = "image validation fail.";
constexpr char no_items[] = "Could not get items from package file";

struct type_option {
    std::string_view name;
    nvm_type type;
    bool takes_ordinal = false;
};

// clang-format off
constexpr type_option type_options[] = {
    {"-cfw", NVM_TYPE_CFW},   {"-cfwp", NVM_TYPE_CFWP, true}, {"-cfw1", NVM_TYPE_CFW}, {"-cfw2", NVM_TYPE_CFW2},
    {"-afw", NVM_TYPE_AFW},   {"-afwp", NVM_TYPE_AFWP, true},
    {"-tfw", NVM_TYPE_TFW},   {"-tfwp", NVM_TYPE_TFWP, true},
    {"-kfw", NVM_TYPE_KFW},   {"-kfwp", NVM_TYPE_KFWP, true},
    {"-bfw", NVM_TYPE_BFW},   {"-bfwp", NVM_TYPE_BFWP, true},
    {"-srt", NVM_TYPE_SRT},   {"-crt", NVM_TYPE_CRT},         {"-sbi", NVM_TYPE_SBI},
    {"-qba", NVM_TYPE_QBA},   {"-qcm", NVM_TYPE_QCM},         {"-ib", NVM_TYPE_IBOOT},
    {"-scfg", NVM_TYPE_SCFG}, {"-pcfg", NVM_TYPE_PCFG},       {"-fcfg", NVM_TYPE_FCFG},
    {"-hcrm", NVM_TYPE_HCRM}, {"-secu", NVM_TYPE_SEC_CFG},    {"-fac_cfg", NVM_TYPE_FACT_CFG}, {"-sys_cfg", NVM_TYPE_SYS_CFG},
    {"-avs", NVM_TYPE_AVS},   {"-pcie", NVM_TYPE_PCIE},       {"-pmac", NVM_TYPE_PMACRO},      {"-qscf", NVM_TYPE_QSCF},
    {"-vpd", NVM_TYPE_VPD},   {"-ext_phy", NVM_TYPE_EXT_PHY}, {"-m_pn", NVM_TYPE_M_PN},
};
// clang-format on

struct upgrade {
    uint16_t type = NVM_TYPE_UNUSED, ordinal = 0;
    std::string name;
    bool force = false, restart = false, replace_iscsi_config = false;
    std::vector<uint8_t> file;
};

// Reads an option and its values, and removes them from WORDS.
bool parse_option(args& words, upgrade& asked) {
    const auto option = std::ranges::find(type_options, shell::view(words[0]), &type_option::name);
    if (option == std::end(type_options) || words.size() < 2) return false;

    uint32_t ordinal = 0;
    if (option->takes_ordinal && !shell::number(nullptr, words[1], ordinal, 0, UINT16_MAX)) return false;
    asked.replace_iscsi_config = option->type == NVM_TYPE_IBOOT && shell::view(words[1]) == "-ibcfg";
    const size_t file_at = option->takes_ordinal || asked.replace_iscsi_config ? 2 : 1;
    if (words.size() <= file_at) return false;

    asked.type = option->type;
    asked.ordinal = static_cast<uint16_t>(ordinal);
    asked.name = shell::view(words[file_at]);
    asked.restart |= option->name == "-cfw";
    words = words.subspan(file_at + 1);
    return true;
}

bool parse(args words, upgrade& asked) {
    while (!words.empty()) {
        if (shell::view(words[0]) == "-F") {
            asked.force = true;
            words = words.subspan(1);
        } else if (!parse_option(words, asked)) {
            return false;
        }
    }
    return asked.type != NVM_TYPE_UNUSED;
}

bool is_package(bytes file) { return formats::get<uint32_t>(file) == pkg_magic; }
bool has_append_header(bytes file) { return formats::get<uint32_t>(file) == append_header_magic; }

int load(Tcl_Interp* interp, upgrade& asked) {
    if (nvm_read_file(interp, asked.name, asked.file) != TCL_OK) return TCL_ERROR;
    if (asked.type != NVM_TYPE_VPD && asked.type != NVM_TYPE_M_PN) return TCL_OK;

    std::string complaints;
    const auto convert = asked.type == NVM_TYPE_VPD ? vpd_file_to_image : tcl_al_read_fmodules;
    asked.file = convert(shell::decoded(formats::text_in(asked.file)), complaints);
    msg_printf(asked.type == NVM_TYPE_VPD ? no_colour : colour::error, print_error, "%s", complaints.c_str());
    return asked.file.empty() ? shell::fail(interp, "File not found or Improper file format\n") : TCL_OK;
}

int check_package(Tcl_Interp* interp, bytes file, std::vector<pkg_manifest_item_t>& items) {
    if (pkg_get_items(file, items) != pkg_ok) return shell::fail(interp, no_items);

    for (size_t i = 0; i < items.size(); ++i) {
        if (formats::item_is_sound(file, items[i])) continue;
        say("Detected CRC mismatch in Item #%zu image\n", i + 1);
        return shell::fail(interp, program_failed);
    }
    if (formats::file_is_sound(file)) return TCL_OK;
    say("Detected CRC mismatch in the package file\n");
    return shell::fail(interp, program_failed);
}

// Returns the ports of the board that get a new iSCSI configuration: those without one or, with -ibcfg, all ports.
std::set<uint16_t> ports_to_configure(const formats::directory& entries, const upgrade& asked) {
    constexpr uint16_t most_ports = 2;
    std::set<uint16_t> ports;
    for (uint16_t port = 0; port < most_ports && formats::find_entry(entries, NVM_TYPE_PCFG, port); ++port) {
        if (asked.replace_iscsi_config || !formats::find_entry(entries, NVM_TYPE_IB_CFG, port)) ports.insert(port);
    }
    return ports;
}

void append_crc(nvm_dir_entry_t& entry, std::vector<uint8_t>& data) {
    formats::put(data, formats::crc32(data));
    entry.length += sizeof(uint32_t);
    entry.checksum = formats::crc32(data);
}

// Builds the package for `nvm upgrade -ib`. It contains the iSCSI boot image and, for each port that needs one, the
// iSCSI configuration from the given package. If the given package has exactly four items, its configuration lacks a
// CRC, which is appended here. With any other package, port 0 gets the configuration even if it already has one.
int nvm_pkg_merge_iboot(Tcl_Interp* interp, upgrade& asked) {
    bytes properties;
    std::vector<pkg_manifest_item_t> items;
    formats::directory entries;
    if (pkg_get_prop_stream(asked.file, properties) != pkg_ok) return shell::fail(interp, "Can't read file.");
    if (check_package(interp, asked.file, items) != TCL_OK || !nvram::fetch(interp, entries)) return TCL_ERROR;

    const bool unsealed = items.size() == 4;
    std::set<uint16_t> ports = ports_to_configure(entries, asked);
    if (!unsealed) ports.insert(0);

    std::vector<formats::package_item> kept;
    std::vector<std::vector<uint8_t>> configurations; // KEPT points to these data
    for (pkg_manifest_item_t item : items) {
        const bytes data = formats::item_data(asked.file, item);
        if (item.entry.type == NVM_TYPE_IBOOT) kept.push_back({item.directive, item.entry, data});
        if (item.entry.type != NVM_TYPE_IB_CFG) continue;

        std::vector<uint8_t>& configuration = configurations.emplace_back(data.begin(), data.end());
        if (unsealed) append_crc(item.entry, configuration);
        if (asked.replace_iscsi_config) item.directive = pkg_action::install;
        for (const uint16_t port : ports) {
            item.entry.ordinal = port;
            kept.push_back({item.directive, item.entry, configuration});
        }
    }
    asked.file = formats::build_package(properties, kept);
    return TCL_OK;
}

// Refuses an image that isn't newer than the board's item, unless -F is given. If a failed write has damaged the
// board's item, the item has no version, and the image isn't refused. So the same command can repair the item.
int check_version(Tcl_Interp* interp, const upgrade& asked) {
    formats::directory entries;
    if (nvm_fetch_dir_entries(entries) != 0) return nvram::unlock(interp) ? TCL_OK : TCL_ERROR;

    const nvm_dir_entry_t* const entry = formats::find_entry(entries, asked.type, 0);
    if (asked.force || !entry || !formats::is_sound(*entry) || !formats::version_is_compared(asked.type)) return TCL_OK;

    std::vector<uint8_t> item;
    if (nvram::read_item(*entry, item) != 0) return shell::fail(interp, nvram::unreadable_item);
    if (!formats::has_checksum(*entry, item)) return TCL_OK;

    if (has_append_header(asked.file))
        say("Incorrect file format detected...unable to parse version.\nPlease use packaging(.pkg) file format.\n");
    const formats::version now = formats::compared_version(item, asked.type);
    const formats::version given = nvm_get_image_version(asked.file, asked.type);
    if (now < given) return TCL_OK;

    say("WARNING: Upgrade aborted...\nNVRAM version (%d.%d.%d.%d) is newer or same as Given version (%d.%d.%d.%d).\n"
        "Please use \"-F\" option to force upgrade.\n",
        now[0], now[1], now[2], now[3], given[0], given[1], given[2], given[3]);
    if (given == formats::version{})
        say("The tool can't read a version in this file. Use \"-F\" only if it is the right file.\n");
    return shell::fail(interp, "");
}

bool validate(bytes image, uint16_t type) {
    if (!validate_image_type(image, type)) return false;
    msg_printf(no_colour, print_inform, "INFO: validate_image_type 0x%x succeeded\n", type);
    return true;
}

int refuse_append_header(Tcl_Interp* interp, bytes file) {
    constexpr char handler[] = "tcl_al_nvm_upgrade_cmd";

    formats::reader in(file);
    const uint32_t tag = in.get<append_header_t>().tag;
    const uint16_t type = formats::type_of_tag(tag);
    msg_printf(no_colour, print_inform, "%s: append hdr: %p, img_sz=%zu, dir_type=%d.\n", handler,
               static_cast<const void*>(file.data()), sizeof(append_header_t), type);
    if (!validate(in.take(in.left()), type))
        return shell::fail(interp, "image (outside of append header) validation failed.");
    if (type != formats::unknown_type)
        return shell::fail(interp, "Incorrect file format detected.  Please use packaging(.pkg) file format.");

    say("%s: Unknown image header type found: %08x.\n", handler, tag);
    return shell::fail(interp, "Unknown image header type.");
}

int install_image(Tcl_Interp* interp, upgrade& asked) {
    const lm_device* const device = device::selected();
    if (!device) return shell::fail(interp, program_failed);
    // The images for secure boot aren't checked.
    const bool secure_boot = asked.type >= NVM_TYPE_SBI && asked.type <= NVM_TYPE_CRT;
    if (asked.file.empty() || !(secure_boot || validate(asked.file, asked.type)))
        return shell::fail(interp, invalid_image);
    if (asked.type == NVM_TYPE_QBA && !nvm_fix_option_rom_ids(asked.file, device->vendor_id, device->device_id))
        return shell::fail(interp, invalid_image);

    say("Programming %s size:%zu.  It may take up to 15-%d sec\n", asked.name.c_str(), asked.file.size(),
        nvram::longest_write_seconds);
    formats::directory entries;
    nvm_fetch_dir_entries(entries); // if it can't be read, no flags are kept
    if (nvm_write_item(nvram::renewed(entries, asked.type, asked.ordinal), asked.file) != 0)
        return shell::fail(interp, program_failed);
    if (asked.type == NVM_TYPE_VPD) nvram::set_vpd_present(interp, true);
    return TCL_OK;
}

bool install_item(bytes file, size_t number, const pkg_manifest_item_t& item) {
    nvram::item_task task;
    nvram::print_package_item(number, item);
    // An unfinished board keeps its package log, because the log has the unfinished mark.
    if (nvram::is_package_log(item.entry) && !nvram::unfinished_package().empty()) return true;
    if (!nvram::read_directive(item, task).empty()) return false;
    if (task.erased_slot) return nvm_erase_dir_entry(*task.erased_slot) == 0;
    if (!task.program) return true;

    say("\n[Programming Item #%zu.  It may take up to 15-%d sec!!]\n\n", number, nvram::longest_write_seconds);
    return nvm_write_item(item.entry, formats::item_data(file, item)) == 0;
}

int install_package(Tcl_Interp* interp, const upgrade& asked) {
    std::vector<pkg_manifest_item_t> items;
    if (pkg_get_items(asked.file, items) == pkg_ok) nvram::print_package_summary(asked.name, asked.file, items);
    if (check_package(interp, asked.file, items) != TCL_OK) return TCL_ERROR;

    std::string missing;
    for (size_t i = 0; i < items.size(); ++i) {
        if (!install_item(asked.file, i + 1, items[i])) missing += format(" #%zu", i + 1);
    }
    if (missing.empty()) return TCL_OK;

    say("Not installed: item%s.\n", missing.c_str());
    std::string reason; // found out only now, because install_item() doesn't return it
    for (nvram::item_task unused; const pkg_manifest_item_t& item : items) {
        if (reason.empty()) reason = nvram::read_directive(item, unused);
    }
    if (!reason.empty()) say("%s\n", reason.c_str());
    say("Run the command again with -F.\n");
    return shell::fail(interp, program_failed);
}

int restart_firmware(Tcl_Interp* interp) {
    if (initialize_nvm_xcfgs_metadata(interp) == TCL_OK) return nvm_reset_rodod(interp);

    say("The image is programmed, but the configuration blocks aren't updated. Run the command again with -F.\n");
    return TCL_ERROR;
}

// A boot image that is installed alone contains both stages. So an older second stage on the board is removed, because
// it must not run.
int remove_second_stage(Tcl_Interp* interp) {
    uint16_t slot = 0;
    const int status = nvm_find_dir_index(NVM_TYPE_CFW2, 0, slot);
    if (status == nvram::no_such_item || (status == 0 && nvm_erase_dir_entry(slot) == 0)) return TCL_OK;
    return shell::fail(interp, "Can't delete CFW2.");
}

}

int tcl_al_nvm_upgrade_cmd(Tcl_Interp* interp, args words) {
    upgrade asked;
    if (!parse(words, asked)) return shell::fail_args(interp, upgrade_words);
    if (load(interp, asked) != TCL_OK) return TCL_ERROR;
    if (asked.type == NVM_TYPE_IBOOT && nvm_pkg_merge_iboot(interp, asked) != TCL_OK) return TCL_ERROR;
    if (check_version(interp, asked) != TCL_OK) return TCL_ERROR;
    if (has_append_header(asked.file)) return refuse_append_header(interp, asked.file);

    const host::hold_ctrl_c until_consistent;
    const bool package = is_package(asked.file);
    if ((package ? install_package(interp, asked) : install_image(interp, asked)) != TCL_OK) return TCL_ERROR;
    if (asked.restart && restart_firmware(interp) != TCL_OK) return TCL_ERROR;
    if (asked.restart && !package && asked.type == NVM_TYPE_CFW && remove_second_stage(interp) != TCL_OK)
        return TCL_ERROR;
    return shell::answer(interp, "");
}

int tcl_al_nvm_chk_pkgcfg_cmd(Tcl_Interp* interp, args words) {
    std::vector<uint8_t> file;
    std::vector<pkg_manifest_item_t> items;
    if (nvm_read_file(interp, shell::view(words[0]), file) != TCL_OK) return TCL_ERROR;
    if (pkg_get_items(file, items) != pkg_ok) return shell::fail(interp, no_items);

    const bool carries = std::ranges::any_of(items, [](const pkg_manifest_item_t& item) {
        const uint16_t type = item.entry.type;
        return type == NVM_TYPE_SYS_CFG || (formats::is_configuration(type) && type != NVM_TYPE_OOB_MGMT_CFG);
    });
    return shell::answer(interp, carries ? "1" : "0");
}
