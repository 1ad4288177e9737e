// The registers and firmware requests by which the host learns what the chip and its PCI functions are.
#include "adapter/parts/addresses.h"
#include <algorithm>

namespace adapter {

namespace {

constexpr uint32_t release_id = 0x260040, chip_number = 0x260048, chip_revision = 0x26004C, chip_metal = 0x260050;

hwrm_error get_capabilities(Call& call) {
    const Model& model = call.chip.model;
    hwrm_func_qcaps_output out = {};
    out.fid = call.function;
    out.port_id = call.port();
    std::ranges::copy(call.chip.own<Addresses>().of(call.function), out.mac_address);
    out.max_rsscos_ctx = out.max_l2_ctxs = out.max_vnics = 64;
    out.max_cmpl_rings = out.max_tx_rings = out.max_rx_rings = out.max_stat_ctx = 256;
    out.first_vf_id = call.from_vf() ? 0xFFFF : model.first_vf(call.function);
    out.max_vfs = call.from_vf() ? 0 : model.vfs;
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

hwrm_error get_configuration(Call& call) {
    hwrm_func_qcfg_output out = {};
    out.fid = call.function;
    out.port_id = call.port();
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

// Handles the request by which a physical function assigns queues to one of its virtual functions. The request succeeds
// if that virtual function exists.
hwrm_error configure_function(Call& call) {
    const Model& model = call.chip.model;
    const uint32_t vf = call.in<hwrm_func_cfg_input>().fid - uint32_t{model.first_vf(call.function)};
    return !call.from_vf() && vf < model.vfs ? HWRM_ERR_SUCCESS : HWRM_ERR_INVALID_PARAMS;
}

}

void add_identity(Chip& chip) {
    chip.registers.stored(release_id) = chip.model.release_id;
    chip.registers.stored(chip_number) = chip.model.device_id;
    chip.registers.stored(chip_revision) = chip.model.revision;
    chip.registers.stored(chip_metal) = chip.model.metal;

    chip.firmware.on(HWRM_FUNC_QCAPS, get_capabilities);
    chip.firmware.on(HWRM_FUNC_QCFG, get_configuration);
    chip.firmware.on(HWRM_FUNC_CFG, configure_function);
}

}
