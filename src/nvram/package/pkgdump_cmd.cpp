// nvm pkgdump: writes all items of the NVRAM into a package file.
#include "device/access.h"
#include "device/current.h"
#include "formats/crc.h"
#include "formats/maker.h"
#include "nvram/items.h"
#include "nvram/nvm/subcommands.h"
#include "nvram/package.h"
#include "nvram/vpd.h"
#include "shell/print.h"
#include "shell/small_commands.h"
#include "shell/util.h"

namespace {

using shell::args;

constexpr uint32_t subsystem_ids = 0x2C; // the registers begin with the PCI configuration header

struct dump {
    Tcl_Interp* interp;
    bool force = false, has_vpd = false;
    formats::directory entries; // without the empty slots
    std::array<uint8_t, pkg_stream_size> stream{};

    bool add(pkg_property type, formats::bytes value, const char* what) {
        if (pkg_tlv_set(stream, type, value) >= 0) return true;
        shell::fail(interp, format("Could not add %s to property stream", what));
        return false;
    }
    bool add(pkg_property type, std::string_view text, const char* what) {
        return add(type, formats::bytes_in(text), what);
    }
    bool refuse(const char* reason) const {
        shell::fail(interp, reason);
        return false;
    }
};

void print_directory(const formats::directory& entries) {
    constexpr uint16_t not_a = 1, is_b = 2; // extension flags
    say("\n                **Current Directory information from NVRAM**               \n"
        "#    Type   Ordinal Extension Attribute Offset   Version     Image Len     Chksum\n"
        "== ======== ======= ========= ========= ====== =========== ============== ========\n");
    int number = 0;
    for (const nvm_dir_entry_t& entry : entries) {
        const auto version = formats::read_version(entry.type, nvram::reader_of(entry)).value_or(formats::version{});
        say("%2d %-8s %04x\t  %04x %c%c   %04x     %06x %s %06x(%06x) %08x\n", ++number,
            nvm_dir_type_name(entry.type).c_str(), entry.ordinal, entry.ext, entry.ext & not_a ? ' ' : 'A',
            entry.ext & is_b ? 'B' : ' ', entry.attr, entry.offset, formats::version_text(version).c_str(),
            entry.data_length, entry.length, entry.checksum);
    }
}

std::string vpd_field(Tcl_Interp* interp, const char* name) { // or an empty string if it can't be read
    return shell::run(interp, {"vpd", "read", name}) == TCL_OK ? Tcl_GetStringResult(interp) : "";
}

// Returns the customer whom the board was made for, or null if that is the maker itself or isn't known.
const maker::customer* nvm_get_customer_id(const dump& dump, uint32_t id) {
    uint32_t named;
    if (id == maker::vendor_id && dump.has_vpd && formats::hex_number(vpd_field(dump.interp, "MN"), named)) {
        id = named;
        say("from MN: 0x%x.\n", id);
    }
    const auto found = std::ranges::find(maker::customers, id, &maker::customer::id);
    if (found != std::end(maker::customers)) return found;

    if (id != maker::vendor_id) say("Got an unknown customer ID: 0x%x.\n", id);
    return nullptr;
}

bool add_description(dump& dump) {
    const std::string name = vpd_field(dump.interp, "PRODUCT_NAME");
    if (!name.empty() && name.find("does not exist") == std::string::npos)
        return dump.add(pkg_property::description, name, "package description");

    if (!dump.force) return dump.refuse("Invalid package description (VPD). Can't add to property stream");
    say("-force: Product description not included into package.\n");
    return true;
}

bool add_version(dump& dump, const maker::customer& customer, uint32_t subsystem) {
    if (customer.va_subsystem != 0) msg_printf(no_colour, print_inform, "Got a SSID: 0x%x.\n", subsystem);
    const bool in_va = customer.va_subsystem != 0 && customer.va_subsystem == subsystem;
    const std::string version = vpd_field(dump.interp, in_va ? "VA" : customer.version_keyword);

    const auto digits = std::ranges::count_if(version, [](char c) { return c >= '0' && c <= '9'; });
    if (digits < 5 || digits > 12 || std::ranges::count(version, '.') < 2) {
        if (!dump.force) return dump.refuse("Invalid package version (VPD). Can't add to property stream");
        say("-force: Version string (%s) included into package.\n", formats::printable(version).c_str());
    }
    return dump.add(pkg_property::version, formats::without_version_prefix(version), "package version");
}

bool add_customer_properties(dump& dump) {
    uint32_t ids = 0;
    if (dg_reg_read(subsystem_ids, &ids) != 0) return dump.refuse("Bad device or address");
    const maker::customer* const customer = nvm_get_customer_id(dump, ids & 0xFFFF);
    if (!customer) return true;

    if (!dump.has_vpd && !dump.force)
        return dump.refuse("No VPD block. Can't add product name and pkg version to property stream");
    return add_description(dump) && add_version(dump, *customer, ids >> 16);
}

std::string local_time() {
    const std::time_t now = time_of_day();
    std::tm parts{};
    localtime_r(&now, &parts);
    char text[32];
    return {text, std::strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &parts)};
}

bool add_properties(dump& dump) {
    const auto id = [&](const char* entry) { return static_cast<uint16_t>(current_number(dump.interp, entry)); };
    const uint16_t device = id("DID"), vendor = id("SVID"), subsystem = id("SDID");
    const formats::bytes devices =
        std::ranges::count(maker::twins, device) ? formats::bytes_of(maker::twins) : formats::bytes_of(device);
    const std::string system = shell::get(dump.interp, "::tcl_platform", "os");

    return add_customer_properties(dump) && dump.add(pkg_property::created_on, local_time(), "creation date") &&
           dump.add(pkg_property::tool, format("tdwxmt v%s (%s)", tool_version, system.c_str()), "creating tool") &&
           dump.add(pkg_property::device_ids, devices, "user") &&
           dump.add(pkg_property::subsystem_vendor, formats::bytes_of(vendor), "SVID") &&
           dump.add(pkg_property::subsystem, formats::bytes_of(subsystem), "SDID");
}

bool build(const dump& dump, std::vector<uint8_t>& file) {
    std::vector<std::vector<uint8_t>> data(dump.entries.size());
    std::vector<formats::package_item> items;
    for (nvm_dir_entry_t entry : dump.entries) {
        std::vector<uint8_t>& own = data[items.size()];
        if (nvram::read_item(entry, own) != 0) return dump.refuse("Reading the dir entry data failed.");
        // The firmware changes its own logs without updating their checksums. A package with a wrong checksum can't be
        // programmed.
        if (formats::is_firmware_log(entry.type)) entry.checksum = formats::crc32(own);
        if (!formats::has_checksum(entry, own))
            say("Warning: item %zu doesn't match its checksum. This package can't be programmed.\n", items.size() + 1);
        items.push_back({formats::dump_directive(entry.type), entry, own});
    }
    file = formats::build_package(dump.stream, items);
    return true;
}

// Writes the package into the file. Returns the name of the part that couldn't be written, or null.
const char* write_parts(Tcl_Channel file, formats::bytes package, size_t items) {
    const size_t listing = items * sizeof(pkg_manifest_item_t);
    const size_t data_start = sizeof(pkg_header_t) + pkg_stream_size + sizeof(pkg_manifest_hdr_t) + listing;
    const std::pair<size_t, const char*> parts[] = {
        {sizeof(pkg_header_t), "the file header"},
        {pkg_stream_size, "property stream"},
        {sizeof(pkg_manifest_hdr_t), "the manifest header"},
        {listing, "the directory entry"},
        {package.size() - data_start - sizeof(uint32_t), "the entry data to package file."},
        {sizeof(uint32_t), "the trailer"},
    };
    formats::reader rest(package);
    for (const auto& [size, name] : parts) {
        const int count = static_cast<int>(size);
        if (Tcl_Write(file, formats::text_in(rest.take(size)).data(), count) != count || Tcl_Flush(file) != TCL_OK)
            return name;
    }
    return nullptr;
}

}

// The file is opened last. So an older dump of the same name isn't lost if the board can't be read.
int tcl_al_nvm_pkgdump_cmd(Tcl_Interp* interp, args words) {
    dump dump{interp, shell::view(words[0]).starts_with("-force")};
    if (dump.force && words.size() < 2)
        return shell::fail_args(interp, "nvm pkgdump [-force] <output package filename>");
    Tcl_Obj* const name = words[dump.force ? 1 : 0];

    if (!nvram::board_mark().empty()) return shell::fail(interp, "Not dumped. " + nvram::unfinished_package());
    if (!nvram::fetch(interp, dump.entries)) return TCL_ERROR;
    std::erase_if(dump.entries, [](const nvm_dir_entry_t& entry) { return entry.type == NVM_TYPE_UNUSED; });
    print_directory(dump.entries);
    dump.has_vpd = nvram::has_vpd(dump.entries);
    if (dump.has_vpd) nvram::set_vpd_present(interp, true);
    if (!add_properties(dump)) return TCL_ERROR;

    say("\nPreparing the package file, this take up ~15 sec...\n");
    std::vector<uint8_t> package;
    if (!build(dump, package)) return TCL_ERROR;

    const Tcl_Channel file = Tcl_FSOpenFileChannel(nullptr, name, "wb", 0666);
    if (!file) return shell::fail(interp, "Could not open the package file");
    const char* const unwritten = write_parts(file, package, dump.entries.size());
    if (Tcl_Close(nullptr, file) != TCL_OK || unwritten)
        return shell::fail(interp, format("Could not write %s", unwritten ? unwritten : "the trailer"));

    say("\nPackage file %s is prepared!!\n", Tcl_GetString(name));
    return shell::answer(interp, "");
}
