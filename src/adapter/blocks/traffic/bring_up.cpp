// The requests by which a driver gets its rings, its VNIC and its filters, and sets up its port. The firmware refuses a
// request if the host doesn't have the memory that the request names, or if the PCI function doesn't hold the id that
// it names.
#include "adapter/chip.h"
#include "adapter/parts/resources.h"
#include <algorithm>
#include <optional>

namespace adapter {

namespace {

constexpr size_t most_ids = 4096; // of each kind of resource
constexpr hwrm_error success = HWRM_ERR_SUCCESS, invalid = HWRM_ERR_INVALID_PARAMS;

Resources& granted(const Call& call) { return call.chip.own<Resources>(); }

// Returns the resource with this id, or null if the PCI function that sent the request doesn't hold it.
template <class Resource> Resource* held(const Call& call, Resources::ById<Resource>& table, uint64_t id) {
    Resource* const found = find(table, id);
    return found && found->function == call.function ? found : nullptr;
}

// Gives a new resource to the PCI function that has sent the request. The resource gets the lowest free id.
template <class Resource>
hwrm_error grant(Call& call, Resources::ById<Resource>& table, Resource resource, uint16_t logical_id = 0) {
    if (table.size() == most_ids) return HWRM_ERR_RESOURCE_ALLOC_ERROR;

    uint16_t id = 0;
    for (auto taken = table.begin(); taken != table.end() && taken->first == id; ++taken) ++id;
    resource.function = call.function;
    table.emplace(id, resource);
    call.out(hwrm_alloc_output{.id = id, .logical_ring_id = logical_id});
    return success;
}

template <class Resource> hwrm_error release(const Call& call, Resources::ById<Resource>& table, uint64_t id) {
    if (!held(call, table, id)) return invalid;

    table.erase(static_cast<uint16_t>(id));
    return success;
}

// Ends the firmware's control over the link of the port. If the port is looped back, it stays so until a driver changes
// this.
void leave_port(const Call& call) {
    if (!call.from_vf()) call.chip.ports[call.port()].firmware_speeds = 0;
}

hwrm_error reset_function(Call& call) {
    granted(call).take_back(call.function);
    leave_port(call);
    return success;
}

// Handles the request by which a driver says that it is being unloaded. The PCI function keeps its rings and other ids,
// so that a test notices if the driver has forgotten to free them.
hwrm_error unregister_driver(Call& call) {
    leave_port(call);
    return success;
}

hwrm_error register_buffers(Call& call) {
    const auto in = call.in<hwrm_func_buf_rgtr_input>();
    const bool exists = !call.host(in.req_buf_page_addr[0], in.req_buf_len).empty() &&
                        !call.host(in.resp_buf_addr, in.resp_buf_len).empty();
    return exists ? success : invalid;
}

bool lies_in_host_memory(const Call& call, const Ring& ring) {
    if (ring.page_size == 0) return !call.host(ring.address, uint64_t{ring.length} * Ring::entry_size).empty();

    for (uint32_t index = 0; index < ring.length; index += ring.page_size / Ring::entry_size) {
        if (ring.entry(call.chip, index).empty()) return false;
    }
    return !ring.entry(call.chip, ring.length - 1).empty();
}

hwrm_error allocate_ring(Call& call) {
    constexpr uint8_t smallest_page = 4, largest_page = 30;
    const auto in = call.in<hwrm_ring_alloc_input>();
    const bool paged = in.page_tbl_depth == 1;
    if (in.ring_type > hwrm_ring_rx || in.page_tbl_depth > 1 || in.length > UINT16_MAX) return invalid;
    if (paged && (in.page_size < smallest_page || in.page_size > largest_page)) return invalid;

    Ring ring = {.logical_id = in.logical_id,
                 .length = in.length,
                 .address = in.page_tbl_addr,
                 .page_size = paged ? 1u << in.page_size : 0,
                 .msix = in.int_mode == hwrm_int_mode_msix};
    if (!lies_in_host_memory(call, ring)) return invalid;

    auto& rings = granted(call).rings;
    if (in.ring_type == hwrm_ring_tx) {
        if (!held(call, rings[hwrm_ring_l2_cmpl], in.cmpl_ring_id)) return invalid;
        ring.completion_ring = in.cmpl_ring_id;
    }
    return grant(call, rings[in.ring_type], ring, in.logical_id);
}

hwrm_error free_ring(Call& call) {
    const auto in = call.in<hwrm_ring_free_input>();
    return in.ring_type <= hwrm_ring_rx ? release(call, granted(call).rings[in.ring_type], in.ring_id) : invalid;
}

hwrm_error allocate_group(Call& call) {
    const auto in = call.in<hwrm_ring_grp_alloc_input>();
    auto& rings = granted(call).rings;
    if (!held(call, rings[hwrm_ring_l2_cmpl], in.cr) || !held(call, rings[hwrm_ring_rx], in.rr) ||
        !held(call, rings[hwrm_ring_rx], in.ar))
        return invalid;
    return grant(call, granted(call).groups,
                 {.completion_ring = in.cr, .receive_ring = in.rr, .aggregation_ring = in.ar});
}

// Returns the id of the ring group that uses this completion ring, or nothing if the PCI function has no such group. If
// the driver has named no ring (hwrm_none), returns hwrm_none.
std::optional<uint16_t> group_of(const Call& call, uint16_t completion_ring) {
    if (completion_ring == hwrm_none) return hwrm_none;

    for (const auto& [id, group] : granted(call).groups) {
        if (group.function == call.function && group.completion_ring == completion_ring) return id;
    }
    return {};
}

hwrm_error configure_vnic(Call& call) {
    const auto in = call.in<hwrm_vnic_cfg_input>();
    Vnic* const vnic = held(call, granted(call).vnics, in.vnic_id);
    const auto group = group_of(call, in.enables & in.has_dflt_ring_grp ? in.dflt_ring_grp : hwrm_none);
    if (!vnic || !group) return invalid;
    if (in.enables & in.has_rss_rule && !held(call, granted(call).rss_contexts, in.rss_rule)) return invalid;

    if (in.enables & in.has_dflt_ring_grp) vnic->default_group = *group;
    if (in.enables & in.has_rss_rule) vnic->rss_context = in.rss_rule;
    if (in.enables & in.has_mru) vnic->mru = in.mru;
    return success;
}

hwrm_error configure_aggregation(Call& call) {
    const auto in = call.in<hwrm_vnic_tpa_cfg_input>();
    Vnic* const vnic = held(call, granted(call).vnics, in.vnic_id);
    if (!vnic) return invalid;

    vnic->joins_flows = in.flags & in.tpa;
    vnic->keeps_segments = in.flags & in.gro;
    return success;
}

hwrm_error configure_rss(Call& call) {
    const auto in = call.in<hwrm_vnic_rss_cfg_input>();
    RssContext* const context = held(call, granted(call).rss_contexts, in.rss_ctx_idx);
    const auto table = call.host(in.ring_grp_tbl_addr, hwrm_rss_entries);
    const auto key = call.host(in.hash_key_tbl_addr, hwrm_rss_key_size);
    if (!context || table.empty() || key.empty()) return invalid;

    const auto its_own = [&](const auto& entry) { return entry.second.function == call.function; };
    if (std::ranges::max(table) >= std::ranges::count_if(granted(call).groups, its_own)) return invalid;

    context->hash_type = in.hash_type;
    std::ranges::copy(table, context->table.begin());
    std::ranges::copy(key, context->key.begin());
    return success;
}

hwrm_error allocate_filter(Call& call) {
    const auto in = call.in<hwrm_cfa_l2_filter_alloc_input>();
    if (!(in.enables & in.has_dst_id) || !held(call, granted(call).vnics, in.dst_id)) return invalid;
    return grant(call, granted(call).filters, {.vnic = in.dst_id, .address = std::to_array(in.l2_addr)});
}

// Returns the speeds that the driver allows for the port. If the driver forces a speed that the board supports, only
// this speed is allowed. Otherwise the driver can exclude speeds from the autonegotiation. The highest speeds can't be
// excluded, because the request has no bits for them.
uint32_t speeds_for(const Model& model, const hwrm_port_phy_cfg_input& in) {
    constexpr uint16_t bits[] = {0x0008, 0x0040, 0x0100, 0x0200, 0x0400}; // of auto_link_speed_mask, for port_mbps
    const uint32_t asked = 1u << (std::ranges::find(port_mbps, in.force_link_speed * 100u) - port_mbps);
    if (in.flags & in.force && model.port_speeds & asked) return asked;

    uint32_t speeds = model.port_speeds;
    for (size_t i = 0; in.enables & in.has_auto_fields && i < std::size(bits); ++i) {
        if (!(in.auto_link_speed_mask & bits[i])) speeds &= ~(1u << i);
    }
    return speeds;
}

// Switches a port's loopback on or off. The firmware knows only one loopback for each port. So a request for a loopback
// at the MAC also ends a loopback at the PHY, and a request for one at the PHY ends the one at the MAC.
void set_loop(Port& port, bool Port::*its_own, uint8_t loop) {
    port.mac_looped = port.phy_looped = false;
    port.*its_own = loop == hwrm_lpbk_local;
}

hwrm_error configure_phy(Call& call) {
    const auto in = call.in<hwrm_port_phy_cfg_input>();
    if (in.port_id != call.port()) return invalid;
    if (call.from_vf()) return success;

    Port& port = call.chip.ports[in.port_id];
    if (in.enables & in.has_lpbk) set_loop(port, &Port::phy_looped, in.lpbk);
    port.firmware_speeds = speeds_for(call.chip.model, in);
    return success;
}

hwrm_error configure_mac(Call& call) {
    const auto in = call.in<hwrm_port_mac_cfg_input>();
    if (in.port_id != call.port()) return invalid;
    if (in.enables & in.has_lpbk && !call.from_vf()) set_loop(call.chip.ports[in.port_id], &Port::mac_looped, in.lpbk);
    return success;
}

hwrm_error query_phy(Call& call) {
    return call.in<hwrm_port_phy_qcfg_input>().port_id == call.port() ? success : invalid;
}

hwrm_error allocate_vnic(Call& call) { return grant(call, granted(call).vnics, {}); }
hwrm_error allocate_context(Call& call) { return grant(call, granted(call).rss_contexts, {}); }

// Returns the id from a request that frees a resource. The id is always at the same place, but its size depends on the
// kind of resource.
template <class Id> Id id_to_free(const Call& call) { return static_cast<Id>(call.in<hwrm_free_input>().id); }

hwrm_error free_context(Call& call) { return release(call, granted(call).rss_contexts, id_to_free<uint16_t>(call)); }
hwrm_error free_group(Call& call) { return release(call, granted(call).groups, id_to_free<uint32_t>(call)); }
hwrm_error free_vnic(Call& call) { return release(call, granted(call).vnics, id_to_free<uint32_t>(call)); }
hwrm_error free_filter(Call& call) { return release(call, granted(call).filters, id_to_free<uint64_t>(call)); }

// clang-format off
constexpr struct { hwrm_type type; hwrm_error (*answer)(Call&); } requests[] = {
    {HWRM_FUNC_RESET,                    reset_function},
    {HWRM_FUNC_DRV_RGTR,                 accept},
    {HWRM_FUNC_DRV_UNRGTR,               unregister_driver},
    {HWRM_FUNC_BUF_RGTR,                 register_buffers},
    {HWRM_QUEUE_QCFG,                    accept},
    {HWRM_RING_ALLOC,                    allocate_ring},
    {HWRM_RING_FREE,                     free_ring},
    {HWRM_RING_GRP_ALLOC,                allocate_group},
    {HWRM_RING_GRP_FREE,                 free_group},
    {HWRM_VNIC_ALLOC,                    allocate_vnic},
    {HWRM_VNIC_FREE,                     free_vnic},
    {HWRM_VNIC_CFG,                      configure_vnic},
    {HWRM_VNIC_TPA_CFG,                  configure_aggregation},
    {HWRM_VNIC_RSS_CFG,                  configure_rss},
    {HWRM_VNIC_RSS_COS_LB_CTX_ALLOC,     allocate_context},
    {HWRM_VNIC_RSS_COS_LB_CTX_FREE,      free_context},
    {HWRM_CFA_L2_FILTER_ALLOC,           allocate_filter},
    {HWRM_CFA_L2_FILTER_FREE,            free_filter},
    {HWRM_CFA_L2_SET_RX_MASK,            accept},
    {HWRM_PORT_PHY_CFG,                  configure_phy},
    {HWRM_PORT_MAC_CFG,                  configure_mac},
    {HWRM_PORT_PHY_QCFG,                 query_phy},
};
// clang-format on

}

void add_bring_up(Chip& chip) {
    for (const auto& [type, answer] : requests) chip.firmware.on(type, answer);
    chip.firmware.at_start([&chip](const std::string&) {
        chip.own<Resources>() = {};
        for (Port& port : chip.ports) {
            port.mac_looped = port.phy_looped = false;
            port.firmware_speeds = 0;
        }
    });
}

}
