// The records in the firmware's memory that describe the device, its ports and its PCI functions.
#include "adapter/parts/addresses.h"
#include "adapter/parts/module.h"
#include "adapter/parts/scratchpad.h"
#include "formats/firmware/device.h"
#include "formats/firmware/header.h"
#include "formats/firmware/management.h"
#include "formats/maker.h"
#include "formats/nvram/config.h"
#include "formats/nvram/version.h"

namespace adapter {

namespace {

using namespace firmware;

constexpr uint32_t device = place::crt + place::device, management = place::crt_management;
constexpr uint32_t vf_records = device + hw_device_info.size, logs = vf_records + 128 * vf_info.size;
constexpr uint32_t further_ports = logs + history_logs.size;
constexpr uint32_t mac_count = 2, management_macs = management + mgmt_shmem.size;
constexpr uint32_t managed_ports = mgmt_shmem["port_data"].holds.count;
constexpr uint32_t management_ports = management_macs + mac_count * mgmt_mac_shmem.size;
static_assert(further_ports + 2 * port_info.size <= management);
static_assert(management_ports + managed_ports * mgmt_port_info.size <= place::crt + place::thermal);

// Returns the address of a port's record. The device's record contains the records of the first two ports. The records
// of the third and the fourth port are separate, and only the management record points to them.
constexpr uint32_t port_record(uint32_t port) {
    constexpr const member& inside = hw_device_info["port_data"];
    return port < inside.holds.count ? device + inside.at(port)
                                     : further_ports + (port - inside.holds.count) * port_info.size;
}
constexpr uint32_t pf_record(uint32_t pf) { return device + hw_device_info["pf_data"].at(pf); }
constexpr uint32_t management_port(uint32_t port) { return management_ports + port * mgmt_port_info.size; }

void set_bits(Scratchpad& memory, uint32_t record, const member& field, uint32_t bits, bool on) {
    memory.set(record, field, (memory.get(record, field) & ~bits) | (on ? bits : 0));
}

// Keeps SIZE bytes of the firmware's memory up to date. Before the host reads these bytes, READ returns the present
// value that they show. If this value has changed, PUBLISH writes it into the memory.
template <class Read, class Publish>
void keep_current(Scratchpad& memory, uint32_t address, uint32_t size, Read read, Publish publish) {
    memory.watch(address, size, [=, known = decltype(read())()]() mutable {
        if (const auto now = read(); now != known) publish(known = now);
    });
}

void keep_address_current(Chip& chip, uint8_t function, uint32_t address) {
    auto& memory = chip.own<Scratchpad>();
    keep_current(
        memory, address & ~3u, 8, [&addresses = chip.own<Addresses>(), function] { return addresses.of(function); },
        [&memory, address](const MacAddress& mac) { memory.put(address, mac); });
}

void keep_link_current(Chip& chip, uint8_t port) {
    constexpr uint32_t link_up = 1 << 2;
    auto& memory = chip.own<Scratchpad>();
    const auto speed = [&line = chip.ports[port]] { return line.line_speed(); };
    keep_current(memory, port_record(port), 8, speed, [&memory, record = port_record(port)](uint32_t mbps) {
        set_bits(memory, record, port_info["flags"], link_up, mbps != 0);
        memory.set(record, port_info["link_speed"], mbps / 100);
    });
}

// Keeps a field of the device's record up to date. The field shows a column of the last line in the package log, the
// NVRAM's list of installed packages.
void keep_package_current(Chip& chip, const member& field, size_t column) {
    auto& memory = chip.own<Scratchpad>();
    const auto logged = [&nvram = chip.nvram, column] {
        std::string text;
        if (const auto* log = nvram.find_item(NVM_TYPE_PKG_LOG, 0)) pkg_text_column(column, nvram.data(*log), text);
        return text;
    };
    const uint32_t start = (device + field.offset) & ~3u, end = (device + field.offset + field.size() + 3) & ~3u;
    keep_current(memory, start, end - start, logged,
                 [&memory, field](const std::string& text) { memory.set(device, field, text); });
}

void publish_port(Chip& chip, uint8_t port) {
    constexpr uint32_t configured_and_initialised = 3, single_function = 1;
    auto& memory = chip.own<Scratchpad>();
    const uint32_t record = port_record(port), phy = record + port_info["pm_info"].offset;
    memory.set(record, port_info["actual_size"], port_info.size);
    memory.set(record, port_info["flags"], configured_and_initialised);
    memory.set(record, port_info["first_pf"], port);
    memory.set(record, port_info["npar_mode"], single_function);
    memory.set(phy, pm_phy_cfg["port_idx"], port);
    memory.set(phy, pm_phy_cfg["pm_port_num"], port);
    keep_link_current(chip, port);
    keep_address_current(chip, port, phy + pm_phy_cfg["mac_addr"].offset);
    memory.set(management, mgmt_shmem["port_info"], record, port);
}

void publish_managed_port(Chip& chip, uint8_t port) {
    auto& memory = chip.own<Scratchpad>();
    const uint32_t managed = management_port(port);
    memory.set(managed, mgmt_port_info["size"], mgmt_port_info.size);
    memory.set(managed, mgmt_port_info["vendor_id"], maker::vendor_id);
    memory.set(managed, mgmt_port_info["device_id"], chip.model.device_id);
    keep_address_current(chip, port, managed + mgmt_port_info["host_mac_addr"].offset);
    memory.set(management, mgmt_shmem["port_data"], managed, port);
}

// The page that identifies an optical module, and the page with its measurements and limits. If the cage is empty, both
// contain only zeros.
using ModulePages = std::array<Module::Page, 2>;

ModulePages read_module(const Module& module) {
    ModulePages pages{};
    if (module.read(Module::diagnostics_address, 0, pages[1])) {
        module.read(Module::identity_address, 0, pages[0]);
    } else {
        module.read(Module::identity_address, 128, pages[0]);
        module.read(Module::identity_address, 0, pages[1], Module::limits_page);
    }
    return pages;
}

void publish_module(Scratchpad& memory, uint32_t record, const ModulePages& pages) {
    constexpr uint32_t detected = 1 << 4, qsfp_cage = 1 << 8;
    constexpr uint8_t qsfp28 = 0x11, types_with_cmis[] = {0x18, 0x19, 0x1E, 0x1F, 0x20};
    const auto& [identity, measured] = pages;
    const bool is_qsfp = identity[0] == qsfp28;
    const auto reading = [&page = measured, is_qsfp](size_t in_sfp, size_t in_qsfp) {
        return formats::reader(formats::bytes(page).subspan(is_qsfp ? in_qsfp : in_sfp)).be16();
    };
    set_bits(memory, record, omdmi_port_data["config"], qsfp_cage, is_qsfp);
    set_bits(memory, record, omdmi_port_data["status"], detected, pages != ModulePages{});
    memory.set(record, omdmi_port_data["module_type"], identity[0]);
    memory.set(record, omdmi_port_data["sff_format"], std::ranges::binary_search(types_with_cmis, identity[0]));
    memory.put(record + omdmi_port_data["sfp_data"].offset, identity);
    memory.set(record, omdmi_port_data["cur_temp"], reading(96, 22));
    memory.set(record, omdmi_port_data["cur_volt"], reading(98, 26));
    memory.set(record, omdmi_port_data["htemp_alarm_thres"], reading(0, 128));
    memory.set(record, omdmi_port_data["htemp_warn_thres"], reading(4, 132));
}

// Keeps the pages of the optical module in the firmware's memory up to date. The board has one cage for a module, and
// the cage belongs to the first port.
void keep_module_current(Chip& chip) {
    constexpr uint32_t record = management_port(0) + mgmt_port_info["omdmi_data"].offset;
    auto& memory = chip.own<Scratchpad>();
    keep_current(
        memory, record, omdmi_port_data.size, [&chip] { return read_module(chip.own<Module>()); },
        [&memory](const ModulePages& pages) { publish_module(memory, record, pages); });
}

void publish_function(Scratchpad& memory, uint32_t record, uint32_t id, uint32_t port) {
    constexpr uint32_t ethernet = 2;
    memory.set(record, func_info["fid"], id);
    memory.set(record, func_info["type"], ethernet);
    memory.set(record, func_info["port_idx"], port);
}

void publish_pf(Chip& chip, uint8_t pf) {
    constexpr uint32_t configured = 1 << 1, valid = 1 << 0;
    auto& memory = chip.own<Scratchpad>();
    const uint32_t record = pf_record(pf), first = chip.model.first_vf(pf);
    publish_function(memory, record + pf_info["func"].offset, pf, pf);
    memory.set(record, pf_info["actual_size"], pf_info.size);
    memory.set(record, pf_info["flags"], configured);
    memory.set(record, pf_info["dev_id"], chip.model.device_id);
    memory.set(record, pf_info["starting_vf_fid"], first);
    memory.set(record, pf_info["vf_cnt"], chip.model.vfs);
    memory.set(record + pf_info["pfvf_buf"].offset, pf_vf_buf_info["num_pages"], 1);
    keep_address_current(chip, pf, record + pf_info["permanent_mac_addr"].offset);
    memory.set(management, mgmt_shmem["pf_info"], record, pf);

    for (uint32_t vf = 0; vf < chip.model.vfs; ++vf) {
        const uint32_t child = vf_records + (pf * chip.model.vfs + vf) * vf_info.size;
        publish_function(memory, child + vf_info["func"].offset, first + vf, pf);
        memory.set(child, vf_info["flags"], valid);
        memory.set(child, vf_info["parent"], pf);
    }
}

void publish_device(const Model& model, Scratchpad& memory) {
    constexpr uint32_t factory_precedence = 0x1B;
    for (const member& field : hw_device_info.members) // ones mean that no ring is in use
        if (field.with.elements == filter::used_ring || field.with.elements == filter::used_completion_ring)
            std::ranges::fill(memory.at(device + field.offset, field.size()), 0xFF);

    memory.set(device, hw_device_info["actual_size"], hw_device_info.size);
    memory.set(device, hw_device_info["dflt_cos_prec_order"], factory_precedence);
    memory.set(device, hw_device_info["chip_metal"], model.metal);
    memory.set(device, hw_device_info["phy_port_cnt"], model.functions);
    memory.set(device, hw_device_info["network_port_cnt"], model.functions);
    memory.set(device, hw_device_info["pfs_cnt"], model.functions);
    memory.set(device, hw_device_info["vf_data"], vf_records);
    memory.set(device, hw_device_info["dbg_data"], logs);
    memory.set(device + hw_device_info["bc_nvm_access_ctrl"].offset, nvm_access_ctrl["nvm_size"], nvram_size);
    memory.set(place::crt_header, cfw_shmem["bc_global_data_offset"], device);
}

void publish_management(const Model& model, Scratchpad& memory) {
    constexpr uint32_t no_pin = 255;
    memory.set(management, mgmt_shmem["signature"], mgmt_shmem.signature());
    memory.set(management, mgmt_shmem["size"], mgmt_shmem.size);
    memory.set(management, mgmt_shmem["phy_port_cnt"], model.functions);
    memory.set(management, mgmt_shmem["pf_cnt"], model.functions);
    memory.set(management, mgmt_shmem["temperature_fan_gpio"], no_pin);
    memory.set(management, mgmt_shmem["temperature_shut_gpio"], no_pin);
    memory.set(place::crt_header, cfw_shmem["mgmt_shmem_ptr"], management);

    for (uint32_t mac = 0; model.has_dazorez() && mac < std::min<uint32_t>(model.functions, mac_count); ++mac) {
        const uint32_t block = management_macs + mac * mgmt_mac_shmem.size;
        memory.set(block, mgmt_mac_shmem["signature"], mgmt_mac_shmem.signature());
        memory.set(management, mgmt_shmem["mac_data"], block, mac);
        memory.guard(block, mgmt_mac_shmem.size);
    }
}

// Copies the configuration blocks of the NVRAM into the firmware's memory, without their headers. The firmware uses
// these copies, so a changed block takes effect only when the firmware starts again.
void copy_configuration(Chip& chip) {
    auto& memory = chip.own<Scratchpad>();
    uint32_t next = place::crt + place::options;
    const auto copy = [&](xcfg_kind kind, uint16_t ordinal, const member& pointer) {
        const formats::xcfg_layout& layout = formats::layout_of(kind);
        const nvm_dir_entry_t* const item = chip.nvram.find_item(layout.type, ordinal);
        const bool whole = item && item->data_length == layout.size;
        memory.set(device, pointer, whole ? next : 0, ordinal);
        if (!whole) return;

        const formats::bytes options =
            chip.nvram.data(*item).first(layout.size - sizeof(uint32_t)).subspan(xcfg_header_size);
        std::ranges::copy(options, memory.at(next, static_cast<uint32_t>(options.size())).begin());
        next += static_cast<uint32_t>(options.size());
    };

    copy(xcfg_kind::shared, 0, hw_device_info["cfg_ptr"]);
    copy(xcfg_kind::hcapi_rm, 0, hw_device_info["hcapi_rm_cfg"]);
    copy(xcfg_kind::security, 0, hw_device_info["security_cfg_ptr"]);
    for (uint8_t function = 0; function < chip.model.functions; ++function) {
        copy(xcfg_kind::function, function, hw_device_info["func_cfgs"]);
        if (function < hw_device_info["port_cfgs"].holds.count)
            copy(xcfg_kind::port, function, hw_device_info["port_cfgs"]);
    }
}

void note_driver(const Call& call) {
    constexpr uint32_t registered = 1 << 0;
    const bool comes = call.type() == HWRM_FUNC_DRV_RGTR;
    if (!comes && call.type() != HWRM_FUNC_DRV_UNRGTR && call.type() != HWRM_FUNC_RESET) return;
    if (call.from_vf() || call.error()) return;

    const uint32_t record = pf_record(call.function) + pf_info["func"].offset;
    set_bits(call.chip.own<Scratchpad>(), record, func_info["flags"], registered, comes);
}

}

void add_records(Chip& chip) {
    constexpr size_t date_column = 0, version_column = 2;
    publish_device(chip.model, chip.own<Scratchpad>());
    keep_package_current(chip, hw_device_info["nvm_pkg_ts"], date_column);
    keep_package_current(chip, hw_device_info["nvm_pkg_ver"], version_column);
    publish_management(chip.model, chip.own<Scratchpad>());
    for (uint8_t function = 0; function < chip.model.functions; ++function) {
        publish_port(chip, function);
        if (function < managed_ports) publish_managed_port(chip, function);
        publish_pf(chip, function);
    }
    keep_module_current(chip);
    chip.firmware.at_start([&chip](const std::string&) { copy_configuration(chip); });
    chip.firmware.observe(note_driver);
}

}
