// The functions of the SerDes driver layer that bring up and control a port. Most of them check their arguments, run
// the operation of the core's driver while the bus is locked, and return 0 or a PHYHUB_E code. The drivers have more
// operations: phyhub_call (driver.h) runs any of them.
#pragma once
#include "port/serdes/records.h"

// Finds the type of a core by asking each driver whether it knows the core. If none does, IDENTIFIED is 0 and TYPE
// doesn't change. Returns 0, or PHYHUB_E_PARAM if the access is invalid.
int phyhub_core_probe(const phyhub_access_t& access, uint32_t& type, uint32_t& identified);
int phyhub_core_info_get(const phyhub_phy_access_t& core, phyhub_core_info_t& info);
// If OWN_CODE is given, it receives the driver's own error code, which says more than the PHYHUB_E code that is
// returned.
int phyhub_core_init(const phyhub_phy_access_t& core, const phyhub_core_init_config_t& config, uint32_t core_status,
                     int* own_code = nullptr);

int phyhub_phy_init(const phyhub_phy_access_t& port, const phyhub_phy_init_config_t& config);
int phyhub_phy_interface_config_set(const phyhub_phy_access_t& port, uint32_t flags,
                                    const phyhub_phy_inf_config_t& config);
int phyhub_phy_interface_config_get(const phyhub_phy_access_t& port, uint32_t ref_clock,
                                    phyhub_phy_inf_config_t& config);

int phyhub_phy_autoneg_oui_set(const phyhub_phy_access_t& port, const phyhub_autoneg_oui_t& oui);
int phyhub_phy_autoneg_ability_set(const phyhub_phy_access_t& port, const phyhub_autoneg_ability_t& ability);
int phyhub_phy_autoneg_set(const phyhub_phy_access_t& port, const phyhub_autoneg_control_t& control);

int phyhub_phy_lane_option_set(const phyhub_phy_access_t& port, uint32_t training);
int phyhub_phy_fec_enable_set(const phyhub_phy_access_t& port, uint32_t fec_word);
int phyhub_phy_power_set(const phyhub_phy_access_t& port, const phyhub_phy_power_t& power);
int phyhub_phy_link_status_get(const phyhub_phy_access_t& port, uint32_t& link);

int phyhub_phy_reg_read(const phyhub_phy_access_t& port, uint32_t address, uint32_t& value);
// If VALUE has a bit mask in its upper half, only the bits in this mask change. For example, 0x00030001 sets bit 0 and
// clears bit 1.
int phyhub_phy_reg_write(const phyhub_phy_access_t& port, uint32_t address, uint32_t value);

// Converts an oversampling mode to its ratio. Returns 0, or an error code if the mode is unknown.
int phyhub_osr_mode_to_os(int32_t mode, uint32_t& whole, uint32_t& thousandths);
std::string phyhub_core_version_name(const char* name, uint32_t serdes_id); // Returns a name such as "Qscf16A7".
