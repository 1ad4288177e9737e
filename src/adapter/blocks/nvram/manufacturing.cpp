// The firmware requests that only the production line needs: one-time programmable values, and a test of host DMA.
#include "adapter/chip.h"

namespace adapter {

namespace {

const Fault bad_dma{"dma", "one bit is wrong in the data that the firmware copies in its test of host DMA"};

constexpr uint16_t sync_images = 0x00C3; // nothing to do, because the simulated board has only one copy of each image

constexpr uint32_t has_crid = 1, has_srt_rev_id = 2, has_crt_rev_id = 4; // bits of `enables` in both requests

// Writes one-time programmable values. Their bits can be set, but never cleared again.
hwrm_error set_otp(Call& call) {
    const auto in = call.in<hwrm_mfg_otp_cfg_input>();
    Nvram::Otp& otp = call.chip.nvram.otp();
    if (in.enables & has_crid) otp.crid |= in.crid_cfg_value;
    if (in.enables & has_srt_rev_id) otp.srt_rev_id |= in.srt_rev_id_cfg_value;
    if (in.enables & has_crt_rev_id) otp.crt_rev_id |= in.crt_rev_id_cfg_value;
    call.chip.nvram.save(formats::bytes_of(otp));
    return HWRM_ERR_SUCCESS;
}

// Returns the type of the device, and those one-time programmable values that the request asks for.
hwrm_error get_otp(Call& call) {
    const uint32_t asked = call.in<hwrm_mfg_otp_qcfg_input>().enables;
    const Nvram::Otp& otp = call.chip.nvram.otp();
    hwrm_mfg_otp_qcfg_output out = {};
    out.enc_device_type = call.chip.model.device_id;
    if (asked & has_crid) out.crid = otp.crid;
    if (asked & has_srt_rev_id) out.srt_rev_id = otp.srt_rev_id;
    if (asked & has_crt_rev_id) out.crt_rev_id = otp.crt_rev_id;
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

hwrm_error copy_host_memory(Call& call) {
    const auto in = call.in<hwrm_mfg_hdma_test_input>();
    const auto source = call.host(in.host_src_data_addr, in.data_len);
    if (source.size() != in.data_len) return HWRM_ERR_INVALID_PARAMS;

    std::vector<uint8_t> copy(source.begin(), source.end());
    if (call.chip.faults.find(bad_dma) && !copy.empty()) copy[copy.size() / 2] ^= 1;
    return call.send(in.host_dst_data_addr, copy, in.data_len);
}

}

void add_manufacturing(Chip& chip) {
    chip.firmware.on(sync_images, accept);
    chip.firmware.on(HWRM_MFG_FRU_WRITE_CONTROL, accept); // the board has no FRU memory
    chip.firmware.on(HWRM_MFG_OTP_CFG, set_otp);
    chip.firmware.on(HWRM_MFG_OTP_QCFG, get_otp);
    chip.firmware.on(HWRM_MFG_HDMA_TEST, copy_host_memory);
}

}
