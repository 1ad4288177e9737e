// What the steps of the direct road share: the sizes of the chip's blocks, the function's rings, and its identity.
#pragma once
#include "chip/chip_id.h"
#include <initializer_list>

namespace direct {

inline constexpr uint32_t queues_of_port = 10;
inline constexpr chip::patience patience = {999, 100}; // a thousand looks

inline const chip::sizes& sizes_of(const lm_device& device) { return chip::sizes_of(device.chip_cfg_id); }

// Who owns a ring, as the blocks are told it.
struct identity {
    uint32_t pf;
    bool is_vf;
    uint32_t vf; // among all of the chip's

    uint32_t owner() const { return is_vf ? vf | 0x100 : pf; }
    uint32_t owner_word() const { return pf << 8 | (is_vf ? 0x10000 | vf : 0); } // names the parent too
    uint32_t fid() const { return is_vf ? owner() << 4 | pf : pf; }
};
identity identity_of(lm_device& device);

// In no list are rings without an id, as `driver chip_init` leaves them, and those whose id has no registers.
struct ring {
    uint32_t index, id;
    uint32_t completion; // the id of the ring that reports on it
    const lm_bd_chain_t* chain;
};
std::vector<ring> rings_of(const lm_device& device, chip::ring_kind kind);
std::vector<ring> rings_of(const lm_device& device, chip::completion_kind kind);
std::vector<ring> buffer_rings(const lm_device& device); // receive, then aggregation

// A register, or the first of a row that has one for each ring, queue or port.
struct reg {
    uint32_t address;

    constexpr reg operator[](uint32_t entry) const { return {address + 4 * entry}; }
};
struct setting {
    reg where;
    uint32_t value;
};

uint32_t read(lm_device& device, reg where);
void write(lm_device& device, reg where, uint32_t value);
void write(lm_device& device, std::initializer_list<setting> settings);
void set_bits(lm_device& device, reg where, uint32_t bits);
void clear_bits(lm_device& device, reg where, uint32_t bits);
[[nodiscard]] bool await_ready(lm_device& device, reg where, uint32_t bits, uint32_t looks = 1000); // false: it is said

// The three engines that walk rings in host memory have the same registers, a page for each.
struct ring_engine {
    static constexpr uint32_t ids = 1024;

    uint32_t base;

    constexpr reg page_table(uint32_t id) const { return {base + 8 * id}; }
    constexpr reg first_page(uint32_t id) const { return {base + 0x2000 + 8 * id}; }
    constexpr reg first_offset(uint32_t id) const { return reg{base + 0x6000}[id]; }
    constexpr reg control(uint32_t id) const { return reg{base + 0x9000}[id]; }
    constexpr reg status(uint32_t id) const { return reg{base + 0xA000}[id]; }
    constexpr reg paging(uint32_t id) const { return reg{base + 0xB000}[id]; }

    enum : uint32_t { enabled = 1, reset = 2 }; // control
    enum : uint32_t { busy = 1, ready = 4 };    // status
};
inline constexpr ring_engine tbd{0x84000}, rbd{0x404000}, cag{0x30E000};

// The transmit engine, the receive engine and the receive processor each have one.
struct parser {
    uint32_t base;
    reg vxlan{base}, l2_enables{base + 4}, l2_root_shift{base + 8}, vlan_tpid{base + 0x28}, tag_style{base + 0x2C};
    reg nge_type{base + 0xC4}, tunnels{base + 0xC8}, ptp_port{base + 0xCC}, svif_table{base + 0xD0};
    reg errors{base + 0xDC};
};
inline constexpr parser te{0x242F000}, re{0x14AF000}, rxp{0x21F000};
inline constexpr uint32_t usual_vxlan = 0x112B5, usual_nge = 0xFA87A; // how they know the two tunnels

inline constexpr reg vlan_qos{0x210080}; // the class of each priority, eight for a port

// Registers that both the bring-up and the stop use.
inline constexpr reg tbd_status{0x80010}, rbd_status{0x400010};
inline constexpr reg tdi_ring_queue{0x102000}, tdi_ring_control{0x103000};
inline constexpr reg db_tx_ring_map{0x281000}, db_rx_ring_map{0x282000};
inline constexpr uint32_t doorbell_valid = 0x80000;
inline constexpr reg plc_ring_control{0x14C7000}, tpa_vnic_config{0x150C000};
inline constexpr uint32_t tpa_on = 1 << 19;

constexpr reg of_txp(uint32_t instance, uint32_t offset) { return {0x1C0000 + 0x10000 * instance + offset}; }

}
