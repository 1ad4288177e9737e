#include "chip/instance/rings.h"
#include "shell/print.h"
#include <algorithm>

namespace {

bool receive_taken[1280], aggregation_taken[2560], completion_taken[4096];

// The ids for each type of ring: which are taken, and where they end.
// clang-format off
const struct {
    std::span<bool> taken;
    uint32_t chip::sizes::*end;
    bool behind_clients; // the ids begin after those of the clients' receive rings
} types[] = {
    {completion_taken,  &chip::sizes::completion,  false}, // L2_CMPL
    {completion_taken,  &chip::sizes::completion,  false}, // TX
    {receive_taken,     &chip::sizes::clients,     false}, // RX
    {aggregation_taken, &chip::sizes::aggregation, false}, // ROCE_CMPL
    {aggregation_taken, &chip::sizes::aggregation, true},  // RX_AGG
    {completion_taken,  &chip::sizes::completion,  false}, // NQ
};
// clang-format on

enum class tx_ring_type { fixed, round_robin, by_packet } tx_type;
uint32_t tx_fixed_ring, tx_next_ring;

}

int lm_hw_alloc_resource_id(const lm_device& device, uint8_t type, uint32_t& id) {
    if (type >= std::size(types)) return 1;

    const auto& [taken, end, behind_clients] = types[type];
    const chip::sizes& has = chip::sizes_of(device.chip_cfg_id);
    for (uint32_t i = behind_clients ? has.clients : 0; i < has.*end; ++i) {
        if (taken[i]) continue;
        taken[i] = true;
        id = i;
        return 0;
    }
    return 1;
}

int lm_hw_free_resource_id(uint8_t type, uint32_t id) {
    if (type >= std::size(types) || id >= types[type].taken.size() || !types[type].taken[id]) return 1;

    types[type].taken[id] = false;
    return 0;
}

int lm_hwrm_set_tx_ring_type(std::string_view type, uint32_t fixed_ring) {
    constexpr std::string_view names[] = {"FIX", "RR", "PKT"};
    const auto found = std::ranges::find(names, type);
    if (found == std::end(names)) {
        say("lm_hwrm_set_tx_ring_type: Type error Only can be (FIX,RR,PKT)\n");
        return 1;
    }
    tx_type = static_cast<tx_ring_type>(found - names);
    if (tx_type == tx_ring_type::fixed) tx_fixed_ring = fixed_ring;
    return 0;
}

uint32_t lm_hwrm_get_tx_ring_id(const lm_device& device) {
    if (tx_type == tx_ring_type::fixed) return tx_fixed_ring;
    if (tx_type == tx_ring_type::by_packet) return chip::ring_by_packet;

    if (tx_next_ring >= device.settings.tx_ring_cnt) tx_next_ring = 0; // devices have different numbers of rings
    return tx_next_ring++;
}
