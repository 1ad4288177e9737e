// Changes the settings of a device whose driver is at least in the state SETUP. A function that returns int returns 0,
// or a negative number if it refuses the change. In that case nothing was changed. While the driver is loaded, these
// functions can't change its rings or its link.
#pragma once
#include "chip/lm_device.h"
#include <optional>
#include <string>

namespace driver {

// Returns true if device.vnic_id may be the number of another function's VNIC. The tool must then not change this VNIC
// in the chip. Before the driver is loaded, vnic_id is 0, which another function may be using. After `driver chip_init`
// without the firmware, it is no_vnic.
bool vnic_is_anothers(const lm_device& device);
// Writes to the chip how the PCI function's VNIC places received frames in the buffers.
void write_placement(lm_device& device);

inline constexpr int invalid = -4; // the status for a number or a size that the rings can't have

struct bd_info {
    uint32_t depth, num_bd, page_size, page_cnt;
};

inline constexpr const char* device_modes[] = {"auto", "sf", "npar"};

}

// Read and change the number of rings. um_set_lmdev_ring_num takes the kind "tx", "rx", "rss", "cos" or "lb".
// um_get_lmdev_ring_list takes "tx", "rx" or "agg", or one of these with "_cmp" for the completion rings.
int um_set_lmdev_ring_num(lm_device& device, std::string_view kind, uint32_t count);
std::optional<std::vector<uint16_t>> um_get_lmdev_ring_list(const lm_device& device, std::string_view kind);
int um_set_lmdev_ring_grp(lm_device& device, std::span<const uint32_t> tx, std::span<const uint32_t> rx, uint32_t slot);
// Returns the transmit and the receive rings of a completion slot, such as "{ 0 1 } { 0 }".
std::optional<std::string> um_get_lmdev_ring_grp(const lm_device& device, uint32_t slot);

int um_set_bd_depth(lm_device& device, const std::array<uint8_t, 4>& depths); // each 0 or 1, by chip::ring_kind
int um_set_num_bd(lm_device& device, chip::ring_kind kind, uint32_t count);
int um_set_bd_pagesize(lm_device& device, chip::ring_kind kind, uint32_t size);
driver::bd_info um_get_bd_info(const lm_device& device, chip::ring_kind kind, uint32_t ring);

// Read and set the number of packets that fit into a transmit or receive ring.
int um_get_num_desc(const lm_device& device, chip::ring_kind kind, uint32_t ring, uint32_t& count);
int um_set_num_desc(lm_device& device, chip::ring_kind kind, uint32_t ring, uint32_t count);

// Settings for received frames: their length, their placement in the buffers, VLAN tags, and aggregation (TPA).
int um_set_mtu(lm_device& device, uint32_t mtu, uint8_t client);
int um_set_lmdev_rx(lm_device& device, std::string_view name, uint32_t ring, uint32_t value); // "len", "desc_cnt"
int um_set_lmdev_agg(lm_device& device, std::string_view name, uint32_t value);               // "len"
int um_set_lmdev_plc(lm_device& device, std::string_view mode, uint32_t offset); // "normal", "jumbo", "hds"
int um_set_rx_padding(lm_device& device, std::string_view where, bool on);       // "sop", "eop"
int um_enable_vlan_removal(lm_device& device);
int um_disable_vlan_removal(lm_device& device);
void um_enable_tpa(lm_device& device, bool gro);
void um_disable_tpa(lm_device& device);

// Settings of the link. MEDIUM_IDX and SPEED_IDX are indices in the lists of names that `lmdev set_medium` and `lmdev
// set_speed` accept.
int um_set_req_medium(lm_device& device, uint32_t medium_idx);
int um_set_speed(lm_device& device, uint32_t speed_idx);
uint32_t um_get_lmdev_phy_core_cfg(const lm_device& device);

int um_set_dev_mode(lm_device& device, std::string_view mode);

// Sets some settings, such as the MTU, to fixed values, and switches off TPA in the chip. Call this when the driver is
// unloaded, after the old settings were restored, but while vnic_id is still valid.
void lm_reset_lmdev_config(lm_device& device);
