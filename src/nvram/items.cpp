#include "nvram/items.h"
#include "chip/firmware/requests.h"
#include "device/access.h"
#include "device/current.h"
#include "device/device.h"
#include "formats/bits.h"
#include "formats/firmware/anchors.h"
#include "host/console.h"
#include "nvram/flash.h"
#include "nvram/vpd.h"
#include "shell/held.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include <sys/stat.h>

namespace {

constexpr size_t read_piece = 0x8000, write_piece = 0x40000;
constexpr size_t largest_file = 256 << 20;

template <class Request> int ask_firmware(Request request) {
    lm_device* const device = device::selected();
    return device ? request(*device) : -1;
}

template <class Byte> std::span<Byte> piece_of(std::span<Byte> data, size_t at, size_t most) {
    return data.subspan(at, std::min(most, data.size() - at));
}

int read_file(Tcl_Interp* interp, Tcl_Obj* path, std::vector<uint8_t>& data) {
    Tcl_StatBuf status;
    if (Tcl_FSStat(path, &status) != 0) return shell::fail(interp, "File does not exist.");
    if (static_cast<size_t>(status.st_size) > largest_file) return shell::fail(interp, "No more host memory.");

    const Tcl_Channel file = S_ISREG(status.st_mode) ? Tcl_FSOpenFileChannel(nullptr, path, "rb", 0) : nullptr;
    if (!file) return shell::fail(interp, "Can't read file.");

    data.resize(static_cast<size_t>(status.st_size));
    const int wanted = static_cast<int>(data.size());
    const bool whole = wanted == 0 || Tcl_Read(file, reinterpret_cast<char*>(data.data()), wanted) == wanted;
    Tcl_Close(nullptr, file);
    return whole ? TCL_OK : shell::fail(interp, "Can't read file.");
}

}

int nvm_get_dir_info(uint32_t& count, uint32_t& entry_length) {
    if (dg_get_no_pci_mode()) return uart_flash_dir_info(count, entry_length);
    return ask_firmware([&](lm_device& device) { return nvm_get_dir_header(device, count, entry_length); });
}

int nvm_read_dir_raw(std::span<uint8_t> records) {
    if (dg_get_no_pci_mode()) return uart_flash_dir_list(records);
    return ask_firmware([&](lm_device& device) { return nvm_get_dir_entries(device, records); });
}

int nvm_fetch_dir_entries(formats::directory& entries) {
    uint32_t count = 0, entry_length = 0;
    entries.clear();
    if (const int status = nvm_get_dir_info(count, entry_length); status != 0 || count == 0) return status;

    std::vector<uint8_t> records(formats::directory_size(count, entry_length));
    if (records.empty()) return -1;
    if (const int status = nvm_read_dir_raw(records)) return status;

    entries = formats::parse_directory(records, entry_length);
    return 0;
}

int nvm_find_dir_index(uint16_t type, uint16_t ordinal, uint16_t& slot) {
    formats::directory entries;
    if (const int status = nvm_fetch_dir_entries(entries)) {
        say("tcl_status: %d\n", status);
        return -1;
    }
    const nvm_dir_entry_t* const found = formats::find_entry(entries, type, ordinal);
    if (!found) return nvram::no_such_item;

    slot = formats::slot_of(entries, *found);
    return 0;
}

int nvm_erase_dir_entry(uint16_t slot) {
    const host::hold_ctrl_c entry;
    if (dg_get_no_pci_mode()) return uart_flash_dir_delete(slot);
    return ask_firmware([&](lm_device& device) { return nvm_dir_erase(device, slot); });
}

int nvm_write_item(const nvm_dir_entry_t& item, formats::bytes data) {
    const host::hold_ctrl_c whole_item;
    const uint32_t room = std::max(item.length, static_cast<uint32_t>(data.size()));
    const chip::nvm_item request = {item.type, item.ordinal, item.ext, item.attr, 0, 0, room};
    const int status = dg_get_no_pci_mode()
                           ? uart_flash_write_item(item.type, item.ordinal, data)
                           : ask_firmware([&](lm_device& device) { return fw_raw_pg(device, request, data); });
    if (status != 0)
        say("NVRAM item %s may be incomplete until it is written again.\n", formats::item_name(item).c_str());
    return status;
}

int nvm_raw_read(uint32_t offset, std::span<uint8_t> data) {
    if (data.empty()) return 0;
    if (dg_get_no_pci_mode()) return uart_flash_read(offset, data);
    return ask_firmware([&](lm_device& device) { return fw_raw_dump(device, offset, data); });
}

int nvm_read_region(uint32_t offset, std::span<uint8_t> data) {
    for (uint32_t at = 0; at < data.size(); at += read_piece) {
        if (const int status = nvm_raw_read(offset + at, piece_of(data, at, read_piece))) return status;
    }
    return 0;
}

int nvm_read_with_progress(uint32_t offset, std::span<uint8_t> data) {
    const uint32_t per_dot = dg_get_no_pci_mode() ? 0x2000 : 0x20000;
    int status = 0;
    uint32_t dots = 0;
    for (uint32_t at = 0; status == 0 && at < data.size(); at += per_dot) {
        status = nvm_read_region(offset + at, piece_of(data, at, per_dot));
        if (status != 0 || data.size() - at < per_dot) continue;
        shell::print(".");
        ++dots;
    }
    if (dots > 0) shell::print("\n");
    return status;
}

int nvm_raw_program(Tcl_Interp* interp, uint32_t offset, formats::bytes data) {
    if (!nvram::unlock(interp)) return TCL_ERROR;
    shell::run(interp, {"rodod", "hwrm", "filter", "0"});
    Tcl_ResetResult(interp);

    const host::hold_ctrl_c whole_image;
    say("Programming NVM ...\n");
    for (uint32_t at = 0; at < data.size(); at += write_piece) {
        if (nvram::write_raw(offset + at, piece_of(data, at, write_piece)) != 0) {
            say("\nNVRAM 0x%08x to 0x%08zx is not programmed. Run the command again.\n", offset + at,
                offset + data.size());
            return TCL_ERROR;
        }
        shell::print(".");
    }
    shell::print("\n");
    return TCL_OK;
}

int nvm_reset_rodod(Tcl_Interp* interp) {
    say("Reseting RodOD/Dazorez, core, etc...\n");
    if (shell::get(interp, "::current", "DRV_STATE") == std::string_view("RUNNING")) {
        say("Unloading the driver, because its rings don't work after the reset.\n");
        // Even if `driver unload` returns an error, it has unloaded the driver, and it has printed the reason.
        shell::run(interp, {"driver", "unload"});
    }
    if (!dg_get_no_pci_mode()) {
        say("Reseting all...\n");
        if (shell::run(interp, {"reset", "all"}) != TCL_OK) return TCL_ERROR;
    }
    if (shell::run(interp, {"reset", "rodod"}) != TCL_OK) return TCL_ERROR;
    if (dg_get_no_pci_mode() || is_chip_nimbra_or_skarrow(interp)) say("RodOD FW is up and running\n");
    return TCL_OK;
}

int nvm_read_file(Tcl_Interp* interp, std::string_view name, std::vector<uint8_t>& data) {
    return read_file(interp, shell::held(shell::text(name)), data);
}

namespace nvram {

int size(uint32_t& bytes) {
    if (!dg_get_no_pci_mode()) return ask_firmware([&](lm_device& device) { return nvm_get_nvm_size(device, bytes); });

    bytes = uart_flash_size();
    return bytes == 0 ? -1 : 0;
}

int read_item(const nvm_dir_entry_t& entry, std::vector<uint8_t>& data) {
    if (!formats::is_sound(entry)) return -1;

    data.resize(entry.data_length);
    return nvm_read_region(entry.offset, data);
}

formats::item_reader reader_of(const nvm_dir_entry_t& entry) {
    return [entry](uint32_t offset, std::span<uint8_t> data) {
        std::ranges::fill(data, 0);
        if (!formats::is_sound(entry) || offset >= entry.data_length) return true;
        return nvm_raw_read(entry.offset + offset, piece_of(data, 0, entry.data_length - offset)) == 0;
    };
}

int write_raw(uint32_t offset, formats::bytes data) {
    if (dg_get_no_pci_mode()) return uart_flash_write(offset, data);
    return ask_firmware([&](lm_device& device) { return fw_raw_write(device, offset, data); });
}

bool may_write(Tcl_Interp* interp) {
    if (dg_get_no_pci_mode() || cmd_has_full_access(interp)) return true;
    shell::fail(interp, "Error !! Other driver is loaded please remove and try again.");
    return false;
}

bool unlock(Tcl_Interp* interp) {
    if (shell::run(interp, {"fwutil", "nocfg"}) == TCL_OK) return true;
    shell::fail(interp, format("Fwutil nocfg failed. %s. ", Tcl_GetStringResult(interp)));
    return false;
}

bool fetch(Tcl_Interp* interp, formats::directory& entries) {
    if (nvm_fetch_dir_entries(entries) == 0) return true;
    shell::fail(interp, unreadable_directory);
    return false;
}

std::string damage_of(const formats::directory& entries, const nvm_dir_entry_t& entry) {
    if (entry.type == NVM_TYPE_VPD) return damaged_vpd;

    const auto before = std::span(entries).first(formats::slot_of(entries, entry));
    const auto number = 1 + before.size() - static_cast<size_t>(std::ranges::count(before, 0, &nvm_dir_entry_t::type));
    std::string text = "NVRAM item " + formats::item_name(entry) + " is damaged. ";
    text += formats::is_configuration(entry.type)
                ? "Program the whole board, with tdwxmt -fnvm, -mac, -sn, -devnrev and -vpd."
                : "Install a package that has this item, with \"nvm pkginstall\" or -fnvm_pkginstall.";
    if (formats::ends_with_crc(entry.type) && formats::is_sound(entry) && entry.data_length > 0)
        text += format(" Only if its contents are right, give it a new checksum with \"nvm crc -fix %zu\".", number);
    return text + format(" Only if the board doesn't need this item, remove it with \"nvm erase %zu\".", number);
}

std::string read_whole(const formats::directory& entries, const nvm_dir_entry_t& entry, std::vector<uint8_t>& data) {
    if (!formats::is_sound(entry)) return damage_of(entries, entry);
    if (read_item(entry, data) != 0) return unreadable_item;
    return formats::has_checksum(entry, data) ? "" : damage_of(entries, entry);
}

}
