// Changes to the settings of a device that is set up. Those that can be refused answer 0, or -1 and change nothing;
// what a loaded driver has built its rings or its link on can't be changed under it.
#pragma once
#include "chip/lm_device.h"
#include <optional>
#include <string>

namespace driver {

// Until its load a function has no VNIC, and vnic_id names the first; after a bare chip init it names none. What is set
// up then must not reach another's.
bool vnic_is_anothers(const lm_device& device);
void write_placement(lm_device& device); // to its VNIC

inline constexpr int invalid = -4; // of the BD geometry: no chain can be like that

struct bd_info {
    uint32_t depth, num_bd, page_size, page_cnt;
};

inline constexpr const char* device_modes[] = {"auto", "sf", "npar"};

}

// Rings. A count is of "tx", "rx", "rss", "cos" or "lb"; a list of "tx", "rx" or "agg", each also with "_cmp".
int um_set_lmdev_ring_num(lm_device& device, std::string_view kind, uint32_t count);
std::optional<std::vector<uint16_t>> um_get_lmdev_ring_list(const lm_device& device, std::string_view kind);
int um_set_lmdev_ring_grp(lm_device& device, std::span<const uint32_t> tx, std::span<const uint32_t> rx, uint32_t slot);
std::optional<std::string> um_get_lmdev_ring_grp(const lm_device& device, uint32_t slot); // "{ 0 1 } { 0 }"

int um_set_bd_depth(lm_device& device, const std::array<uint8_t, 4>& depths); // by chip::ring_kind, each 0 or 1
int um_set_num_bd(lm_device& device, chip::ring_kind kind, uint32_t count);
int um_set_bd_pagesize(lm_device& device, chip::ring_kind kind, uint32_t size);
driver::bd_info um_get_bd_info(const lm_device& device, chip::ring_kind kind, uint32_t ring);

// Packet descriptors of a transmit or receive ring.
int um_get_num_desc(const lm_device& device, chip::ring_kind kind, uint32_t ring, uint32_t& count);
int um_set_num_desc(lm_device& device, chip::ring_kind kind, uint32_t ring, uint32_t count);

// Receiving.
int um_set_mtu(lm_device& device, uint32_t mtu, uint8_t client);
int um_set_lmdev_rx(lm_device& device, std::string_view name, uint32_t ring, uint32_t value); // "len", "desc_cnt"
int um_set_lmdev_agg(lm_device& device, std::string_view name, uint32_t value);               // "len"
int um_set_lmdev_plc(lm_device& device, std::string_view mode, uint32_t offset); // "normal", "jumbo", "hds"
int um_set_rx_padding(lm_device& device, std::string_view where, bool on);       // "sop", "eop"
int um_enable_vlan_removal(lm_device& device);
int um_disable_vlan_removal(lm_device& device);
void um_enable_tpa(lm_device& device, bool gro);
void um_disable_tpa(lm_device& device);

// The link, by places in the lists of `lmdev set_medium` and `lmdev set_speed`.
int um_set_req_medium(lm_device& device, uint32_t medium_idx);
int um_set_speed(lm_device& device, uint32_t speed_idx);
uint32_t um_get_lmdev_phy_core_cfg(const lm_device& device);

int um_set_dev_mode(lm_device& device, std::string_view mode);

// At an unload, after the set-up's settings are back. Switches TPA off in the chip, so vnic_id must still be valid.
void lm_reset_lmdev_config(lm_device& device);
