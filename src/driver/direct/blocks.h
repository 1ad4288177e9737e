// Helpers for the steps in which the tool starts a PCI function without the firmware: the sizes of the chip's blocks,
// the PCI function's rings, and the numbers by which the chip knows the function.
#pragma once
#include "chip/chip_id.h"
#include <initializer_list>

namespace direct {

inline constexpr uint32_t queues_of_port = 10;
inline constexpr chip::patience patience = {999, 100}; // up to a thousand polls, 100 us apart

inline const chip::sizes& sizes_of(const lm_device& device) { return chip::sizes_of(device.chip_cfg_id); }

// The PCI function that owns a ring. The chip's blocks expect its number in different forms, which the members return.
struct identity {
    uint32_t pf;
    bool is_vf;
    uint32_t vf; // its number among all virtual functions of the chip

    uint32_t owner() const { return is_vf ? vf | 0x100 : pf; }
    // For a virtual function, this number also contains the number of its physical function.
    uint32_t owner_word() const { return pf << 8 | (is_vf ? 0x10000 | vf : 0); }
    uint32_t fid() const { return is_vf ? owner() << 4 | pf : pf; }
};
identity identity_of(lm_device& device);

// One ring of the PCI function. The functions below return lists of rings. They leave out the rings that have no id, as
// after `driver chip_init`, and those whose id is too high for the chip's registers.
struct ring {
    uint32_t index, id;
    uint32_t completion; // the id of the completion ring that reports what this ring has finished
    const lm_bd_chain_t* chain;
};
std::vector<ring> rings_of(const lm_device& device, chip::ring_kind kind);
std::vector<ring> rings_of(const lm_device& device, chip::completion_kind kind);
std::vector<ring> buffer_rings(const lm_device& device); // the receive rings, then the aggregation rings

// The address of a register. If there is one such register for each ring, queue or port, this is the address of the
// first one.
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
// Waits until all of BITS are set in the register WHERE. Returns false, after a message, if they aren't set in time.
[[nodiscard]] bool await_ready(lm_device& device, reg where, uint32_t bits, uint32_t looks = 1000);

// The registers of an engine that reads or writes rings in host memory. The chip has three such engines, with the same
// registers at different addresses.
struct ring_engine {
    static constexpr uint32_t ids = 1024;

    uint32_t base;

    constexpr reg page_table(uint32_t id) const { return {base + 8 * id}; }
    constexpr reg first_page(uint32_t id) const { return {base + 0x2000 + 8 * id}; }
    constexpr reg first_offset(uint32_t id) const { return reg{base + 0x6000}[id]; }
    constexpr reg control(uint32_t id) const { return reg{base + 0x9000}[id]; }
    constexpr reg status(uint32_t id) const { return reg{base + 0xA000}[id]; }
    constexpr reg paging(uint32_t id) const { return reg{base + 0xB000}[id]; }

    enum : uint32_t { enabled = 1, reset = 2 }; // bits of control
    enum : uint32_t { busy = 1, ready = 4 };    // bits of status
};
inline constexpr ring_engine tbd{0x84000}, rbd{0x404000}, cag{0x30E000};

// The registers of a parser, which finds the headers of a frame. The transmit engine (te), the receive engine (re) and
// the receive processor (rxp) each have a parser.
struct parser {
    uint32_t base;
    reg vxlan{base}, l2_enables{base + 4}, l2_root_shift{base + 8}, vlan_tpid{base + 0x28}, tag_style{base + 0x2C};
    reg nge_type{base + 0xC4}, tunnels{base + 0xC8}, ptp_port{base + 0xCC}, svif_table{base + 0xD0};
    reg errors{base + 0xDC};
};
inline constexpr parser te{0x242F000}, re{0x14AF000}, rxp{0x21F000};
inline constexpr uint32_t usual_vxlan = 0x112B5, usual_nge = 0xFA87A; // the tunnels that the parsers know

inline constexpr reg vlan_qos{0x210080}; // the class of each priority, with eight priorities for each port

// Registers that are needed both to start and to stop a PCI function.
inline constexpr reg tbd_status{0x80010}, rbd_status{0x400010};
inline constexpr reg tdi_ring_queue{0x102000}, tdi_ring_control{0x103000};
inline constexpr reg db_tx_ring_map{0x281000}, db_rx_ring_map{0x282000};
inline constexpr uint32_t doorbell_valid = 0x80000;
inline constexpr reg plc_ring_control{0x14C7000}, tpa_vnic_config{0x150C000};
inline constexpr uint32_t tpa_on = 1 << 19;

constexpr reg of_txp(uint32_t instance, uint32_t offset) { return {0x1C0000 + 0x10000 * instance + offset}; }

}
