// What people want to know of a function: texts and numbers for the device list and for scripts.
#pragma once
#include "chip/lm_device.h"
#include <string>

struct um_dev_info_t {
    uint16_t device_id = 0, vendor_id = 0, subsys_id = 0, subsys_vendor_id = 0;
    uint32_t irq = 0;
    uint32_t nvram_size = 0;       // known of a hidden device only
    std::array<uint64_t, 3> bar{}; // 0: not present
    std::string fw_version;        // "1.2.3", with a fourth number when it isn't 0
    std::string bus_type;          // "PCIE-8"
    std::string part_name;
    std::string revision;   // "A0"
    std::string mac;        // "027D5A000001"
    std::string link_speed; // as configured: "auto", "10G"
    std::string pcie_speed; // "8.0"
    bool flag_w = false, flag_m = false, flag_mf = false;
    char m_letter = 0;               // the protocol that goes with flag M; 0: none
    std::string phy_type = "SERDES"; // or "COPPER", "UNKNOWN"
    uint16_t max_net_speed = 0;      // Gbit/s; 0: unknown
    uint8_t pci_devfn = 0;
    bool vpd_present = false;
    uint32_t chip_id = 0, chip_cfg_id = 0;
    uint32_t port_map = 0xFFFFFFFF; // the physical port of each logical one, four bits each; 0xF: none
};

um_dev_info_t um_get_dev_info(const lm_device& device);
