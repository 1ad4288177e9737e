#include "driver/bring_up.h"
#include "chip/chip_id.h"
#include "chip/firmware/iov.h"
#include "driver/direct.h"
#include "driver/state.h"
#include "formats/requests/hwrm_driver.h"
#include "port/bring_up.h"
#include <algorithm>
#include <bit>

namespace {

constexpr uint32_t MAX_STAT_CTX_PER_FUNC = 256, MAX_RING_GRP_PER_FUNC = 340;

template <class Request>
bool send(lm_device& device, hwrm_type type, Request request, std::span<uint8_t> response = {}) {
    return chip::request(device, type, formats::bytes_of(request), response) == chip::ok;
}

template <class Request> bool allocate(lm_device& device, hwrm_type type, const Request& request, uint16_t& id) {
    hwrm_alloc_output got;
    if (!send(device, type, request, chip::up_to(got, got.id))) return false;

    id = got.id;
    return true;
}

bool release(lm_device& device, hwrm_type type, uint64_t id) { return send(device, type, hwrm_free_input{.id = id}); }

// Stores REASON for the error message, and returns false. Call this if a step fails although the firmware hasn't
// refused a request.
bool refuse(lm_device& device, const char* reason) {
    device.hwrm.failure = reason;
    return false;
}

bool hwrm_get_version(lm_device& device) {
    hwrm_ver_get_output got;
    if (!send_hwrm_ver_get(device, chip::up_to(got, got.hwrm_intf_build))) {
        chip::warn(device, "HWRM ver get failed\n");
        return false;
    }
    if (got.hwrm_intf_major == 1) return true;

    chip::warn(device, "HWRM ver mismatch %d.%d.%d (expect 1.10.2.65)\n", got.hwrm_intf_major, got.hwrm_intf_minor,
               got.hwrm_intf_build);
    return refuse(device, "the firmware uses a version of HWRM that this tool doesn't support");
}

bool register_driver(lm_device& device) {
    constexpr uint32_t os_version_time_and_events = 0x17;
    constexpr uint16_t other_os = 1;
    return send(device, HWRM_FUNC_DRV_RGTR,
                hwrm_func_drv_rgtr_input{
                    .enables = os_version_time_and_events, .os_type = other_os, .ver_maj = 221, .ver_upd = 117});
}

bool unregister_driver(lm_device& device) {
    constexpr uint32_t prepare_for_shutdown = 1;
    return send(device, HWRM_FUNC_DRV_UNRGTR, hwrm_func_drv_unrgtr_input{.flags = prepare_for_shutdown});
}

bool reset_function(lm_device& device) {
    return send(device, HWRM_FUNC_RESET, hwrm_func_reset_input{.func_reset_level = 1});
}

// Gives the firmware a buffer, to which it forwards the requests of virtual functions. Nobody reads these requests, so
// one page of memory is enough for all of them.
bool func_buf_rgtr(lm_device& device) {
    constexpr uint32_t has_vf_id = 1;
    constexpr uint16_t page = 0x1000;
    const uint64_t address = device.hwrm.vf_req_buf->address();
    hwrm_func_buf_rgtr_input request = {.enables = has_vf_id, .req_buf_num_pages = 1};
    request.req_buf_page_size = request.req_buf_len = request.resp_buf_len = page;
    request.error_buf_addr = request.resp_buf_addr = address;
    std::ranges::fill(request.req_buf_page_addr, address);
    return send(device, HWRM_FUNC_BUF_RGTR, request);
}

bool read_capabilities(lm_device& device) {
    constexpr uint16_t no_vfs = 0xFF;
    hwrm_func_qcaps_output got;
    if (!send_hwrm_func_qcaps(device, chip::up_to(got, got.max_stat_ctx))) return false;

    const uint32_t ports = chip::sizes_of(device.chip_cfg_id).ports; // 0 for a Quillet, because its number isn't known
    const bool possible = (ports == 0 || got.port_id <= ports) && got.first_vf_id != hwrm_none && got.max_vfs != no_vfs;
    if (!device.is_vf && !possible)
        return refuse(device, "the firmware reports a port or virtual functions that this chip doesn't have");
    if (device.stats.collecting && got.max_stat_ctx > MAX_STAT_CTX_PER_FUNC)
        return refuse(device, "the firmware reports more statistics contexts than the driver supports");

    driver::state_of(device).fid = got.fid;
    device.port_num = static_cast<uint8_t>(got.port_id);
    // A virtual function has had its address since it was enabled. The firmware reports another one for it, to which no
    // frames are delivered.
    if (!device.is_vf) device.mac_addr = std::to_array(got.mac_address);
    device.first_vf_id = got.first_vf_id != hwrm_none ? got.first_vf_id : 0;
    device.max_vfs = got.max_vfs != no_vfs ? got.max_vfs : 0;
    if (device.num_vfs > device.max_vfs)
        chip::trace(device, trace_error, "vfs_num %d > max_vfs %d\n", device.num_vfs, device.max_vfs);
    return true;
}

bool func_init(lm_device& device) {
    if (!read_capabilities(device)) return false;

    driver::state& own = driver::state_of(device);
    if (device.is_vf) {
        const int vf = device.vf_num + device.first_vf_id;
        device.svif = static_cast<uint8_t>(vf + driver::first_vf_interface);
        chip::trace(device, trace_error, "VF svif %d fid %d FID %d\n", device.svif, own.fid,
                    device.pf_num | (vf | 0x100) << 4);
        if (lm_is_quillet(device)) return refuse(device, "this tool can't start the virtual functions of a Quillet");
        return refuse(device, "the firmware can't start virtual functions: type \"lmdev hwrm off\", and then "
                              "\"load_drv\" for the device itself and for the virtual function");
    }
    device.svif = device.pf_num + driver::first_pf_interface;
    chip::warn(device, "PF svif %d fid %d FID %d\n", device.svif, own.fid, device.pf_num);

    hwrm_func_qcfg_output got;
    if (!reset_function(device) ||
        !send(device, HWRM_FUNC_QCFG, hwrm_func_qcaps_input{.fid = hwrm_self}, chip::up_to(got, got.dflt_vnic_id)))
        return false;
    own.dflt_vnic_id = got.dflt_vnic_id;
    return true;
}

hwrm_ring_alloc_input describe(hwrm_ring_type type, const lm_bd_chain_t& chain, size_t logical_id) {
    const bool paged = chain.pa_table_phy != 0;
    return {.ring_type = type,
            .page_tbl_addr = paged ? chain.pa_table_phy : chain.bd_chain_phy,
            .page_size = static_cast<uint8_t>(paged ? std::countr_zero(chain.page_size) : 0),
            .page_tbl_depth = paged,
            .length = chain.capacity,
            .logical_id = static_cast<uint16_t>(logical_id)};
}

uint16_t queue_of(const lm_device& device) { return static_cast<uint16_t>(10 * device.port_num); }

// Allocates the completion rings. The transmit and the receive completion slot with the same index share one ring.
bool alloc_completion_rings(lm_device& device) {
    auto &of_tx = device.rings.cag_ring_hw_id[chip::tx_cmp], &of_rx = device.rings.cag_ring_hw_id[chip::rx_cmp];
    for (uint32_t i = 0; i < std::max(of_tx.size(), of_rx.size()); ++i) {
        hwrm_ring_alloc_input request = describe(hwrm_ring_l2_cmpl, device.rings.cmp[i], i);
        request.queue_id = queue_of(device);
        request.int_mode = hwrm_int_mode_msix;
        hwrm_alloc_output got;
        if (!send(device, HWRM_RING_ALLOC, request, chip::up_to(got, got.logical_ring_id))) {
            chip::warn(device, "Cmpl ring alloc failed\n");
            return false;
        }
        if (i < of_tx.size()) of_tx[i] = got.id;
        if (i < of_rx.size()) of_rx[i] = got.id;
        if (got.logical_ring_id != i)
            chip::trace(device, trace_error, "Cmpl ring map mismatch logical %d != %u\n", got.logical_ring_id, i);
    }
    return true;
}

bool alloc_transmit_rings(lm_device& device) {
    chip::rings& rings = device.rings;
    for (size_t i = 0; i < rings.tx.size(); ++i) {
        hwrm_ring_alloc_input request = describe(hwrm_ring_tx, rings.tx[i], i);
        request.cmpl_ring_id = rings.cag_ring_hw_id[chip::tx_cmp][device.settings.tx_ring_client[i]];
        request.queue_id = queue_of(device);
        if (allocate(device, HWRM_RING_ALLOC, request, rings.tx_ring_hw_id[i])) continue;

        chip::warn(device, "Tx ring alloc failed\n");
        return false;
    }
    return true;
}

bool alloc_receive_rings(lm_device& device, std::span<const lm_bd_chain_t> chains, uint32_t first_logical_id,
                         std::span<uint16_t> ids, const char* name) {
    for (size_t i = 0; i < chains.size(); ++i) {
        if (allocate(device, HWRM_RING_ALLOC, describe(hwrm_ring_rx, chains[i], first_logical_id + i), ids[i]))
            continue;

        chip::warn(device, "%s ring alloc failed\n", name);
        return false;
    }
    return true;
}

uint16_t completion_ring_of_receive_ring(const lm_device& device, size_t ring) {
    return device.rings.cag_ring_hw_id[chip::rx_cmp][device.settings.rx_ring_client[ring]];
}

// Allocates a ring group for each receive completion slot. If there are more groups than receive rings, several groups
// use the same ring.
bool alloc_ring_groups(lm_device& device) {
    const chip::rings& rings = device.rings;
    auto& groups = driver::state_of(device).ring_group_ids;
    groups.assign(rings.cag_ring_hw_id[chip::rx_cmp].size(), hwrm_none);
    if (groups.size() > MAX_RING_GRP_PER_FUNC) return refuse(device, "a function has at most 340 ring groups");
    if (!groups.empty() && (rings.rx.empty() || rings.agg.empty()))
        return refuse(device, "a ring group needs a receive and an aggregation ring");

    for (size_t group = 0; group < groups.size(); ++group) {
        const size_t ring = group % rings.rx.size();
        const hwrm_ring_grp_alloc_input request = {.cr = completion_ring_of_receive_ring(device, ring),
                                                   .rr = rings.rx_ring_hw_id[ring],
                                                   .ar = rings.agg_ring_hw_id[group % rings.agg.size()],
                                                   .sc = rings.rx_ring_hw_id[ring]};
        if (!allocate(device, HWRM_RING_GRP_ALLOC, request, groups[group])) return false;
    }
    return true;
}

bool ring_alloc(lm_device& device) {
    chip::rings& rings = device.rings;
    return alloc_completion_rings(device) && alloc_transmit_rings(device) &&
           alloc_receive_rings(device, rings.rx, 0, rings.rx_ring_hw_id, "Rx") &&
           alloc_receive_rings(device, rings.agg, device.settings.agg_ring_base, rings.agg_ring_hw_id, "Aggr Rx") &&
           alloc_ring_groups(device);
}

bool alloc_vnic(lm_device& device) {
    return allocate(device, HWRM_VNIC_ALLOC, hwrm_vnic_alloc_input{}, device.vnic_id) &&
           allocate(device, HWRM_VNIC_RSS_COS_LB_CTX_ALLOC, hwrm_req_hdr_t{}, driver::state_of(device).rss_ctx_id);
}

bool set_vnic_cfg(lm_device& device) {
    const chip::settings& settings = device.settings;
    hwrm_vnic_cfg_input request = {.vnic_id = device.vnic_id, .mru = static_cast<uint16_t>(settings.mtu[0])};
    request.dflt_ring_grp = request.rss_rule = request.cos_rule = request.lb_rule = hwrm_none;
    if (settings.rss.on) {
        request.enables = request.has_rss_rule;
        request.rss_rule = driver::state_of(device).rss_ctx_id;
    } else if (settings.cos.on) {
        request.enables = request.has_cos_rule;
        request.cos_rule = settings.cos.context;
    } else if (settings.lb.on) {
        request.enables = request.has_lb_rule;
        request.lb_rule = 0;
    } else {
        request.enables = request.has_dflt_ring_grp;
        if (!device.rings.rx.empty()) request.dflt_ring_grp = completion_ring_of_receive_ring(device, 0);
    }
    request.enables |= request.has_mru;
    return send(device, HWRM_VNIC_CFG, request);
}

bool set_vnic_rss_cfg(lm_device& device) {
    constexpr uint32_t ip_and_tcp = 0x1B; // the hash types for IPv4 and IPv6, each with and without TCP
    if (!device.settings.rss.on) return true;

    const driver::state& own = driver::state_of(device);
    if (own.ring_group_ids.empty()) return refuse(device, "RSS needs a receive ring");

    const chip::dma_block &table = *device.hwrm.rss_tbl_buf, &key = *device.hwrm.rss_key_buf;
    for (size_t i = 0; i < hwrm_rss_entries; ++i)
        table.bytes()[i] = static_cast<uint8_t>(i % own.ring_group_ids.size());
    std::ranges::copy(device.settings.rss.key, key.bytes().begin());
    return send(device, HWRM_VNIC_RSS_CFG,
                hwrm_vnic_rss_cfg_input{.hash_type = ip_and_tcp,
                                        .ring_grp_tbl_addr = table.address(),
                                        .hash_key_tbl_addr = key.address(),
                                        .rss_ctx_idx = own.rss_ctx_id});
}

bool set_vnic_tpa_cfg(lm_device& device) {
    hwrm_vnic_tpa_cfg_input request = {.vnic_id = device.vnic_id, .max_agg_segs = 31, .max_aggs = 7};
    if (device.driver_flag & chip::tpa_enabled) request.flags |= request.tpa;
    if (device.settings.tpa_gro) request.flags |= request.gro;
    return request.flags == 0 || send(device, HWRM_VNIC_TPA_CFG, request);
}

bool query_queues(lm_device& device) {
    return send(device, HWRM_QUEUE_QCFG, hwrm_queue_qcfg_input{.flags = 0}) &&
           send(device, HWRM_QUEUE_QCFG, hwrm_queue_qcfg_input{.flags = 1});
}

bool alloc_l2_filter(lm_device& device) {
    constexpr uint32_t receive_path = 1;
    constexpr uint8_t vxlan = 1;
    hwrm_cfa_l2_filter_alloc_input request = {
        .flags = receive_path, .src_id = device.port_num, .tunnel_type = vxlan, .dst_id = device.vnic_id};
    request.enables = request.has_l2_addr | request.has_l2_addr_mask | request.has_dst_id;
    for (uint8_t* const address : {request.l2_addr, request.t_l2_addr}) std::ranges::copy(device.mac_addr, address);
    for (uint8_t* const mask : {request.l2_addr_mask, request.t_l2_addr_mask}) std::fill_n(mask, 6, 0xFF);

    hwrm_cfa_l2_filter_alloc_output got;
    if (!send(device, HWRM_CFA_L2_FILTER_ALLOC, request, chip::up_to(got, got.l2_filter_id))) return false;
    driver::state_of(device).l2_filter_id = got.l2_filter_id;
    return true;
}

bool take_broadcasts(lm_device& device) {
    using request = hwrm_cfa_l2_set_rx_mask_input;
    return send(device, HWRM_CFA_L2_SET_RX_MASK,
                request{.vnic_id = driver::state_of(device).dflt_vnic_id, .mask = request::bcast});
}

bool configure_vfs(lm_device& device) { return func_cfg_vfs(device) == 0; }

// Returns the number by which a request to the firmware names a speed: the speed in units of 100 Mbit/s, but 1 for 1
// Gbit/s. CODE is a speed_code. For a code that isn't listed here, the result stands for 10 Gbit/s.
uint16_t link_speed(uint8_t code) {
    switch (code) {
    case chip::speed_1g: return 1;
    case chip::speed_20g: return 200;
    case chip::speed_25g: return 250;
    case chip::speed_40g: return 400;
    case chip::speed_50g: return 500;
    default: return 100;
    }
}

uint16_t speed_mask(uint8_t advertised) {
    constexpr uint16_t always = 0x0002, by_bit[] = {0x0008, 0x0070, 0x0180, 0x0200, 0x0400};
    uint16_t mask = always;
    for (size_t bit = 0; bit < std::size(by_bit); ++bit) {
        if (advertised >> bit & 1) mask |= by_bit[bit];
    }
    return mask;
}

bool is_local_loopback(uint8_t medium) {
    return (medium >= chip::xmac_loopback && medium <= chip::pa_loopback) ||
           (medium >= chip::external_loopback && medium <= chip::mac_loopback && medium != chip::emac_loopback);
}

bool port_cfg(lm_device& device, uint8_t medium) {
    constexpr uint8_t both_duplexes = 2, both_ways = 3;
    const chip::settings& settings = device.settings;
    hwrm_port_phy_cfg_input request = {.port_id = device.port_num, .force_pause = both_ways};
    request.enables = request.has_force_pause | request.has_lpbk; // has_lpbk also ends an earlier loopback
    if (settings.forced_speed) {
        request.flags = request.reset_phy | request.force;
        request.force_link_speed = link_speed(settings.req_line_speed);
    } else {
        request.enables |= request.has_auto_fields;
        request.auto_duplex = both_duplexes;
        request.auto_link_speed = link_speed(settings.req_line_speed);
        request.auto_link_speed_mask = speed_mask(settings.advertised_speeds);
    }
    if (is_local_loopback(medium)) {
        request.flags |= request.reset_phy;
        request.lpbk = hwrm_lpbk_local;
    }
    return send(device, HWRM_PORT_PHY_CFG, request);
}

bool mac_cfg(lm_device& device, uint8_t medium) {
    hwrm_port_mac_cfg_input request = {.enables = request.has_lpbk, .port_id = device.port_num};
    if (medium == chip::phy_loopback) request.lpbk = hwrm_lpbk_local;
    return send(device, HWRM_PORT_MAC_CFG, request);
}

// Sets up the port's PHY and MAC. The firmware may support only one loopback for each port, and then obeys the last
// request. So the request for the loopback that the settings ask for is sent last.
bool configure_port(lm_device& device, uint8_t medium) {
    if (is_local_loopback(medium) && medium != chip::phy_loopback)
        return mac_cfg(device, medium) && port_cfg(device, medium);
    return port_cfg(device, medium) && mac_cfg(device, medium);
}

// Switches off the port's loopback, because it would affect the PCI function that uses the port next. After a failed
// load, the loopback stays in the settings, so the next load tries it again.
bool open_loop(lm_device& device) {
    constexpr uint8_t hardware_default = 0;
    const bool has_loop = is_local_loopback(device.settings.req_medium) && !chip_cfg::is_platform(device.chip_cfg_id);
    return !has_loop || configure_port(device, hardware_default);
}

bool start_port(lm_device& device) {
    if (!chip_cfg::is_platform(device.chip_cfg_id)) { // the firmware of an FPGA or emulator doesn't know ports
        port::leave_to_firmware(device);
        return configure_port(device, device.settings.req_medium) &&
               send(device, HWRM_PORT_PHY_QCFG, hwrm_port_phy_qcfg_input{.port_id = device.port_num});
    }

    lm_init_port(device);
    lm_reg_rd(device, 0); // when this read returns, the writes have arrived
    return true;
}

// The steps in which the firmware starts a PCI function. If a step fails, the steps after it aren't carried out.
constexpr bool (*steps[])(lm_device&) = {
    func_buf_rgtr,    func_init,    ring_alloc,      alloc_vnic,      set_vnic_cfg,  set_vnic_rss_cfg,
    set_vnic_tpa_cfg, query_queues, alloc_l2_filter, take_broadcasts, configure_vfs, start_port,
};

bool free_rings(lm_device& device, hwrm_ring_type type, std::span<const uint16_t> ids) {
    return std::ranges::all_of(ids, [&](uint16_t id) {
        return send(device, HWRM_RING_FREE, hwrm_ring_free_input{.ring_type = type, .ring_id = id});
    });
}

bool ring_free(lm_device& device) {
    const chip::rings& rings = device.rings;
    const auto &of_tx = rings.cag_ring_hw_id[chip::tx_cmp], &of_rx = rings.cag_ring_hw_id[chip::rx_cmp];
    return free_rings(device, hwrm_ring_tx, rings.tx_ring_hw_id) &&
           free_rings(device, hwrm_ring_rx, rings.rx_ring_hw_id) &&
           free_rings(device, hwrm_ring_rx, rings.agg_ring_hw_id) &&
           free_rings(device, hwrm_ring_l2_cmpl, of_tx.size() < of_rx.size() ? of_rx : of_tx) &&
           std::ranges::all_of(driver::state_of(device).ring_group_ids,
                               [&](uint16_t id) { return release(device, HWRM_RING_GRP_FREE, id); });
}

// Resets the PCI function after a failure. The reset also frees rings and ids that the firmware has given to the
// function, but whose numbers the tool doesn't know because the response got lost. Always returns 1.
int give_up(lm_device& device, bool may_have_rings) {
    device.vfs_configured = false;
    if (reset_function(device)) {
        unregister_driver(device);
    } else {
        chip::trace(
            device, trace_error,
            "The firmware didn't reset the function, so the function's rings stay reserved until the next load\n");
        if (may_have_rings) chip::leave_lent(device, reset_function);
    }
    return 1;
}

}

int hwrm_init(lm_device& device) {
    device.port_num = device.pf_num;
    if (!hwrm_get_version(device) || !register_driver(device)) return 1;
    driver::learn_chip(device);

    bool asked_for_rings = false;
    for (const auto step : steps) {
        asked_for_rings |= step == ring_alloc;
        if (step(device)) continue;
        if (step == start_port) open_loop(device);
        return give_up(device, asked_for_rings);
    }
    device.hwrm.brought_up = true;
    return 0;
}

int hwrm_fini(lm_device& device) {
    const driver::state& own = driver::state_of(device);
    device.hwrm.brought_up = false;
    hwrm_iov_disable(device);

    const bool freed = open_loop(device) && release(device, HWRM_CFA_L2_FILTER_FREE, own.l2_filter_id) &&
                       release(device, HWRM_VNIC_RSS_COS_LB_CTX_FREE, own.rss_ctx_id) &&
                       release(device, HWRM_VNIC_FREE, device.vnic_id) && ring_free(device);
    if (!freed) return give_up(device, true);
    return unregister_driver(device) ? 0 : 1;
}
