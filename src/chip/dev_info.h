// Texts and numbers that describe a PCI function, for the list of devices and for scripts.
#pragma once
#include "chip/lm_device.h"
#include <string>

struct um_dev_info_t {
    uint16_t device_id = 0, vendor_id = 0, subsys_id = 0, subsys_vendor_id = 0;
    uint32_t irq = 0;
    uint32_t nvram_size = 0;       // in bytes; filled in only if the device is hidden
    std::array<uint64_t, 3> bar{}; // 0 if the PCI function doesn't have this BAR
    std::string fw_version;        // "1.2.3", or "1.2.3.4" if the fourth number isn't 0
    std::string bus_type;          // "PCIE-8"
    std::string part_name;
    std::string revision;   // "A0"
    std::string mac;        // "027D5A000001"
    std::string link_speed; // the configured speed: "auto", "10G"
    std::string pcie_speed; // in GT/s: "8.0"
    bool flag_w = false, flag_m = false, flag_mf = false;
    char m_letter = 0;               // the letter of the protocol that is shown with flag M, or 0
    std::string phy_type = "SERDES"; // or "COPPER", "UNKNOWN"
    uint16_t max_net_speed = 0;      // in Gbit/s, or 0 if it isn't known
    uint8_t pci_devfn = 0;
    bool vpd_present = false;
    uint32_t chip_id = 0, chip_cfg_id = 0;
    // The physical port of each logical port: four bits for each, the first port in bits 0-3. 0xF means that there is
    // no such port.
    uint32_t port_map = 0xFFFFFFFF;
};

um_dev_info_t um_get_dev_info(const lm_device& device);
