#include "chip/firmware/iov.h"
#include <algorithm>

int hwrm_iov_enable(lm_device& pf, uint16_t count) {
    pf.num_vfs = count;
    return hwrm_get_mode() == 0 ? 0 : func_cfg_vfs(pf);
}

void hwrm_iov_disable(lm_device& pf) {
    pf.num_vfs = 0;
    pf.vfs_configured = false;
}

int func_cfg_vfs(lm_device& pf) {
    constexpr uint32_t mtu_to_stat_ctxs = 0x1FF;
    const uint16_t count = std::min(pf.num_vfs, pf.max_vfs);
    if (pf.vfs_configured || count == 0) return 0;

    for (uint16_t i = 0; i < count; ++i) {
        hwrm_func_cfg_input request = {};
        request.fid = static_cast<uint16_t>(pf.first_vf_id + i);
        request.enables = mtu_to_stat_ctxs;
        request.admin_mtu = request.mru = static_cast<uint16_t>(pf.settings.mtu[0]);
        request.num_rsscos_ctxs = request.num_cmpl_rings = request.num_tx_rings = request.num_rx_rings = 1;
        request.num_l2_ctxs = request.num_vnics = request.num_stat_ctxs = request.num_hw_ring_grps = 1;
        request.num_mcast_filters = 1;
        if (chip::request(pf, HWRM_FUNC_CFG, formats::bytes_of(request)) != chip::ok) return 1;
    }
    pf.vfs_configured = true;
    return 0;
}
