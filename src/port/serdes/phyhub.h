// The SerDes driver layer, as the port macro sees it. Each call checks its arguments, runs the operation of the
// handle's driver under the bus's lock, and answers 0 or a PHYHUB_E code. The other operations are in driver.h.
#pragma once
#include "port/serdes/records.h"

// Asks each driver in turn. TYPE stays as it is when none knows the core.
int phyhub_core_probe(const phyhub_access_t& access, uint32_t& type, uint32_t& identified);
int phyhub_core_info_get(const phyhub_phy_access_t& core, phyhub_core_info_t& info);
// OWN_CODE gets what the driver itself gave as the reason of a failure, before the layer made it one of its few.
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
int phyhub_phy_reg_write(const phyhub_phy_access_t& port, uint32_t address, uint32_t value); // or mask << 16 | data

int phyhub_osr_mode_to_os(int32_t mode, uint32_t& whole, uint32_t& thousandths); // the oversampling ratio
std::string phyhub_core_version_name(const char* name, uint32_t serdes_id);      // "Qscf16A7"
