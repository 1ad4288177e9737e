#include "chip/dev_info.h"
#include "chip/chip_id.h"
#include "chip/firmware/manuf.h"
#include "formats/maker.h"
#include "formats/text.h"

namespace {

constexpr const char* link_speeds[] = {"auto",   "10FD", "10HD", "100HD", "100FD", "1GFD",
                                       "2.5GFD", "10G",  "20G",  "25G",   "40G",   "50G"};
constexpr const char* pcie_speeds[] = {"(unknown)", "2.5", "5.0", "8.0", "16.0"};
constexpr uint16_t net_speeds[] = {1, 10, 25, 40, 50, 100, 200}; // in Gbit/s, by the bit of the speed
constexpr uint32_t port_maps[] = {0xFFFFFF10, 0xFFFFFF01, 0xFFFF3210, 0xFFFF2301, 0xFFFF1032, 0xFFFF0123};

std::string version_text(uint32_t version) {
    const std::string text = formats::dotted_bytes(version);
    return version & 0xFF ? text : text.substr(0, text.rfind('.'));
}

const char* phy_type(const chip::manuf_block& port_cfg) {
    const uint8_t medium = port_cfg[chip::medium_byte], external_phy = port_cfg[chip::phy_type_and_address];
    if (medium == 4 && external_phy == 1) return "COPPER";
    return medium == 5 && external_phy == 0 ? "SERDES" : "UNKNOWN";
}

uint16_t max_net_speed(const lm_device& device) {
    if (!(device.manuf_valid & chip::port_valid)) return 0;

    const uint32_t speeds = chip::word(device.port_cfg, chip::speed_mask);
    for (size_t bit = std::size(net_speeds); bit-- > 0;) {
        if (speeds >> bit & 1) return net_speeds[bit];
    }
    return 0;
}

}

um_dev_info_t um_get_dev_info(const lm_device& device) {
    um_dev_info_t info;
    info.device_id = device.device_id;
    info.vendor_id = device.vendor_id;
    info.subsys_id = device.subsys_id;
    info.subsys_vendor_id = device.subsys_vendor_id;
    info.irq = device.irq;
    info.bar = device.bar_addr;

    info.fw_version = version_text(device.fw_version);
    info.bus_type = "PCIE-" + std::to_string(device.pcie_lane_width);
    // All virtual functions have the same device id, so the part is found by the number of the chip.
    const uint16_t part_id = device.is_vf ? static_cast<uint16_t>(device.chip_id >> 16) : device.device_id;
    const maker::part* const part = maker::find_part(part_id);
    if (part) info.part_name = part->name;
    info.revision = static_cast<char>('A' + chip::revision(device.chip_id));
    info.revision += std::to_string(device.chip_id >> 4 & 0xFF);
    info.mac = formats::hex_text(formats::text_in(device.mac_addr));
    const uint32_t link = device.link_cfg >> 16 & 0xF;
    info.link_speed = link < std::size(link_speeds) ? link_speeds[link] : "unknown";
    info.pcie_speed = pcie_speeds[device.pcie_lane_speed < std::size(pcie_speeds) ? device.pcie_lane_speed : 0];

    info.flag_w = (device.features & 1) != 0;
    info.flag_m = (device.features & 2) != 0;
    info.flag_mf = (device.features & 4) != 0;
    constexpr char protocols[] = {'p', 'r', 'b', 'i', 'f', 0, 0, 'n'};
    if (info.flag_m && device.protocol < std::size(protocols)) info.m_letter = protocols[device.protocol];

    info.phy_type = phy_type(device.port_cfg);
    info.max_net_speed = max_net_speed(device);
    info.pci_devfn = static_cast<uint8_t>(device.func_num);
    info.vpd_present = device.vpd_present;
    info.chip_id = device.chip_id;
    info.chip_cfg_id = device.chip_cfg_id;
    const uint32_t port_order = chip::word(device.shared_cfg, chip::board_word) >> 21 & 0xF;
    if (port_order < std::size(port_maps)) info.port_map = port_maps[port_order];
    return info;
}
