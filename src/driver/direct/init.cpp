// Starts a PCI function without the firmware, step by step.
#include "classify/init.h"
#include "driver/direct.h"
#include "driver/direct/steps.h"
#include "driver/state.h"
#include "driver/steering.h"
#include "port/bring_up.h"

namespace {

using namespace direct;

uint32_t flags_of_silicon(lm_device& device) {
    const bool first_revision = chip::revision(device.chip_id) == 1;
    uint32_t flags = chip::real_silicon | chip::p3;
    if (lm_is_nimbra_a(device) && lm_reg_rd(device, GRC_CHIP_REV) == 0) flags |= chip::a0;
    if (lm_is_nimbra_b(device)) flags |= chip::p4 | (first_revision ? chip::nimbra_rev1 : 0u);
    if (lm_is_skarrow(device)) flags |= chip::p4 | chip::p45 | (first_revision ? chip::skarrow_rev1 : 0u);
    return flags;
}

uint32_t flags_of_release(uint32_t major, uint32_t minor) {
    uint32_t flags = 0;
    if (major < 4 && minor < 3) flags |= chip::a0;
    if (major > 3 || (major == 3 && minor != 0)) flags |= chip::p3;
    if (major == 3 && (minor == 3 || minor >= 5)) flags |= chip::p35;
    if (major != 4) return flags;

    if (minor == 4) flags |= chip::nimbra_rev1;
    if (minor == 5) flags |= chip::p45;
    if (minor == 7) flags |= chip::p45 | chip::skarrow_rev1;
    return flags | chip::p4;
}

void lm_init_cfc_control(lm_device& device) {
    constexpr reg context_caches[] = {{0x5C00634}, {0x5D00624}, {0x5E00624}, {0x5F0061C}};
    constexpr uint32_t write_back_threshold = 6;
    if ((device.driver_flag & (chip::p4 | chip::real_silicon)) != chip::p4) return;
    for (const reg control : context_caches) write(device, control, write_back_threshold);
}

void prepare_chip(lm_device& device) {
    constexpr reg tdi_control{0x100008};
    constexpr uint32_t no_jumbo_override = 1 << 26;
    driver::learn_chip(device);
    if (device.driver_flag & (chip::nimbra_rev1 | chip::skarrow_rev1)) set_bits(device, tdi_control, no_jumbo_override);
    close_unused_queues(device);
    lm_init_cfc_control(device);
}

void take_identity(lm_device& device) {
    driver::state& own = driver::state_of(device);
    own.fid = static_cast<uint16_t>(identity_of(device).fid());
    device.port_num = device.settings.device_mode == chip::device_mode::npar ? 0 : device.pf_num;
    device.svif =
        device.is_vf ? device.vf_index + driver::first_vf_interface : device.pf_num + driver::first_pf_interface;
}

void start_port(lm_device& device) {
    constexpr reg gpio_selection{0x4010324};
    constexpr uint32_t txp_control = 4, pads_frames = 1;
    set_bits(device, gpio_selection, 0xFFFF);
    if (device.driver_flag & chip::a0) clear_bits(device, of_txp(device.port_num, txp_control), pads_frames);
    if (!device.is_vf) lm_init_port(device);
    lm_reg_rd(device, 0); // when this read returns, the writes have arrived
}

// Whether the ids of all transmit, receive and completion rings are low enough for the chip's registers. Aggregation
// rings aren't checked, because the PCI function works without them.
bool all_have_registers(lm_device& device) {
    const chip::rings& rings = device.rings;
    const auto& completions = rings.cag_ring_hw_id;
    for (const auto* ids :
         {&rings.tx_ring_hw_id, &rings.rx_ring_hw_id, &completions[chip::tx_cmp], &completions[chip::rx_cmp]}) {
        for (const uint32_t id : *ids) {
            if (id < ring_engine::ids || id == chip::no_ring) continue;
            chip::trace(device, trace_error, "The chip has only %u rings of each kind, so ring %u can't be used\n",
                        ring_engine::ids, id);
            return false;
        }
    }
    return true;
}

bool program_blocks(lm_device& device) {
    constexpr reg vnic_tables{0x1400000};
    constexpr uint32_t tables_ready = 0xAAA;
    if (!all_have_registers(device) || !set_up_transmit_rings(device) || !set_up_buffer_rings(device)) return false;

    lm_init_tx_buffer_manager(device);
    set_up_receive_buffers(device);
    assign_transmit_queues(device);
    enable_receive_processor(device);
    if (!await_ready(device, vnic_tables, tables_ready) || !set_up_completion_rings(device)) return false;

    map_doorbells(device);
    set_up_transmit_ports(device);
    set_up_parsers(device);
    set_up_placement(device);
    if (lm_cfa_init(device) != 0) return false;

    lm_cfg_device_mode(device);
    driver::steer_as_set(device);
    set_up_vnic_modes(device);
    return set_up_aggregation(device);
}

}

void driver::learn_chip(lm_device& device) {
    const uint32_t release = lm_reg_rd(device, GRC_EMULATION_RELEASE_ID);
    const uint32_t major = release >> 16 & 0xF, minor = release & 0x3FF;
    if (chip::stand_in_of(release) == chip::stand_in::none) device.driver_flag |= chip::real_silicon;

    const bool real = device.driver_flag & chip::real_silicon;
    device.driver_flag |= real ? flags_of_silicon(device) : flags_of_release(major, minor);
    device.num_ports = !real && major == 3 && minor == 3 ? 4 : sizes_of(device).ports;
}

int lm_init_common_chip_part(lm_device& device) {
    if (sizes_of(device).ports == 0) {
        if (device.is_vf) {
            chip::trace(device, trace_error, "Not loaded: this tool can't start the virtual functions of this chip\n");
            return 1;
        }
        // With the firmware, PHY_LB would loop the frames at the MAC, and a faulty PHY would seem good.
        const bool at_phy = device.settings.req_medium == chip::phy_loopback;
        chip::trace(device, trace_error, "Not loaded: only the firmware can start this chip. Type %s\n",
                    at_phy ? "\"lmdev hwrm on; load_drv XMAC_LB\"" : "\"lmdev hwrm on\" first");
        return 1;
    }
    prepare_chip(device);
    take_identity(device);
    if (!program_blocks(device)) {
        switch_off_rings(device);
        return 1;
    }

    start_port(device);
    return 0;
}
