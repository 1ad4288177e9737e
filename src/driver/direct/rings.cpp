// Sets up the PCI function's rings in the chip: where they are in host memory, which PCI function owns them, and which
// doorbell each of them has.
#include "driver/direct/steps.h"
#include <bit>

namespace direct {

namespace {

constexpr reg tbd_control{0x80000}, rbd_control{0x400000}, tbd_owner{0x82000}, rbd_owner{0x402000};
constexpr uint32_t engine_ready = 2;
constexpr chip::completion_kind completion_kinds[] = {chip::tx_cmp, chip::rx_cmp, chip::agg_cmp};

void write_address(lm_device& device, reg low, uint64_t address) {
    write(device, {{low, static_cast<uint32_t>(address)}, {low[1], static_cast<uint32_t>(address >> 32)}});
}

void locate(lm_device& device, const ring_engine& engine, const ring& r) {
    const bool paged = r.chain->pa_table_phy != 0;
    const auto page_bits = static_cast<uint32_t>(std::countr_zero(r.chain->page_size));
    write_address(device, engine.page_table(r.id), r.chain->pa_table_phy);
    if (!paged) write_address(device, engine.first_page(r.id), r.chain->bd_chain_phy);
    write(device, engine.paging(r.id), paged ? page_bits << 3 | 1 : 0);
}

bool enable(lm_device& device, const ring_engine& engine, const ring& r) {
    write(device, engine.control(r.id), r.chain->capacity * 4u + ring_engine::enabled);
    return await_ready(device, engine.status(r.id), ring_engine::ready);
}

bool set_up_descriptor_ring(lm_device& device, const ring_engine& engine, reg owners, const ring& r) {
    const identity who = identity_of(device);
    locate(device, engine, r);
    const uint32_t owner = who.is_vf ? 0x80000000 | who.vf << 8 | who.pf : who.pf;
    write(device, {{owners[r.id], owner}, {engine.first_offset(r.id), 0}});
    return enable(device, engine, r);
}

void start_engine(lm_device& device, reg control) {
    constexpr uint32_t control_2 = 2, pte_control = 5, rewinds = 0x4, block_on = 0x10;
    write(device, {{control[control_2], rewinds | block_on}, {control[pte_control], 1}});
}

// Makes the chip signal an interrupt for every completion, without delay.
void set_interrupt_pace(lm_device& device, uint32_t id) {
    constexpr reg most_buffers{0x307000}, timer{0x305000}, least_timer{0x308000};
    write(device, most_buffers[id], 0x10001);
    if (!lm_is_skarrow(device)) return write(device, timer[id], 0x10001);
    write(device, {{timer[id], 0x10000}, {least_timer[id], 1}});
}

void write_through(lm_device& device, reg where, uint32_t value) {
    write(device, where, value);
    read(device, where);
}

void map_interrupts(lm_device& device) {
    constexpr reg logical_ring{0x30B000}, vector_control{0x301000};
    constexpr uint32_t valid = 0x80000000, of_vf = 0x40000000;
    const identity who = identity_of(device);
    const uint32_t owner = valid | (who.is_vf ? of_vf | who.vf << 18 : 0) | (who.pf & 15) << 10;
    for (const auto kind : completion_kinds) {
        for (const ring& r : rings_of(device, kind)) {
            write_through(device, logical_ring[r.id], owner | (r.index & 0x1FF));
            if (kind == chip::tx_cmp) write_through(device, vector_control[r.id], valid);
        }
    }
}

}

bool set_up_transmit_rings(lm_device& device) {
    constexpr reg rxp_eco_reserved{0x217200};
    if (!await_ready(device, tbd_status, engine_ready)) return false;

    clear_bits(device, rxp_eco_reserved, 1);
    for (const ring& r : rings_of(device, chip::tx_ring)) {
        if (!set_up_descriptor_ring(device, tbd, tbd_owner, r)) return false;
        write(device, tdi_ring_control[r.id], 1);
    }
    start_engine(device, tbd_control);
    return true;
}

bool set_up_buffer_rings(lm_device& device) {
    if (!await_ready(device, rbd_status, engine_ready)) return false;

    for (const ring& r : buffer_rings(device)) {
        if (!set_up_descriptor_ring(device, rbd, rbd_owner, r)) return false;
        write(device, plc_ring_control[r.id], 4);
    }
    start_engine(device, rbd_control);
    if (device.chip_cfg_id == chip_cfg::nimbra_platform || device.chip_cfg_id == chip_cfg::skarrow_platform) {
        // These two chips are FPGAs or emulators with a smaller cache, so they fetch fewer descriptors at a time.
        write(device, {{rbd_control[0], 0x1B000D},
                       {rbd_control[1], 0x1B0010},
                       {rbd_control[16], 0x120009},
                       {rbd_control[17], 0x120010}});
    }
    return true;
}

bool set_up_completion_rings(lm_device& device) {
    for (const auto kind : completion_kinds) {
        for (const ring& r : rings_of(device, kind)) {
            locate(device, cag, r);
            if (!enable(device, cag, r)) return false;
            if (kind != chip::tx_cmp) set_interrupt_pace(device, r.id);
        }
    }
    return true;
}

void map_doorbells(lm_device& device) {
    constexpr reg db_control{0x280000}, db_cmp_ring_map{0x283000}, tdi_cmp_map{0x108000};
    constexpr uint32_t push_on = 0x10;
    const auto map = [&](reg table, const std::vector<ring>& rings, uint32_t first_doorbell = 0) {
        const uint32_t owner = identity_of(device).owner() << 10 | doorbell_valid;
        for (const ring& r : rings) write(device, table[r.id], (first_doorbell + r.index) | owner);
    };
    map(db_tx_ring_map, rings_of(device, chip::tx_ring));
    map(db_rx_ring_map, rings_of(device, chip::rx_ring));
    map(db_rx_ring_map, rings_of(device, chip::agg_ring), device.settings.agg_ring_base);
    for (const auto kind : completion_kinds) map(db_cmp_ring_map, rings_of(device, kind));
    set_bits(device, db_control, push_on);

    map_interrupts(device);
    for (const ring& r : rings_of(device, chip::tx_ring)) write(device, tdi_cmp_map[r.id], r.completion);
}

void switch_off_rings(lm_device& device) {
    std::vector<reg> controls;
    const auto add = [&](const ring_engine& engine, const std::vector<ring>& rings) {
        for (const ring& r : rings) controls.push_back(engine.control(r.id));
    };
    add(tbd, rings_of(device, chip::tx_ring));
    add(rbd, buffer_rings(device));
    for (const auto kind : completion_kinds) add(cag, rings_of(device, kind));

    const auto stop = [controls](lm_device& owner) {
        for (const reg control : controls) clear_bits(owner, control, ring_engine::enabled);
        return chip::answers(owner);
    };
    if (!stop(device)) chip::leave_lent(device, stop);
}

}
