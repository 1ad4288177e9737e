#include "traffic/descriptors.h"
#include "device/env.h"
#include "traffic/rings/chain.h"
#include "traffic/service.h"
#include "traffic/state.h"
#include <algorithm>

namespace {

constexpr uint64_t cache_line = 64;

void make_descriptors(traffic::descriptors& pool, uint32_t ring, uint32_t count) {
    pool.all.assign(count, {.ring = ring});
    for (lm_packet_t& packet : pool.all) pool.free_descq.push_back(&packet);
}

uint64_t receive_buffer_size(const chip::settings& settings, uint32_t ring) {
    constexpr uint32_t headers = 90; // added to the MTU
    if (settings.placement != chip::placement::normal) return settings.rx_buf_len[ring];
    return (uint64_t{settings.rx_padding} + settings.mtu[ring] + headers + cache_line - 1) / cache_line * cache_line;
}

// Gives each descriptor a buffer. The buffers are allocated in a few large blocks. Each buffer begins on a cache line.
bool give_buffers(lm_device& device, std::span<lm_packet_t> packets, uint64_t size) {
    constexpr uint64_t least_block = 0xE000;
    const uint64_t stride = std::max((size + cache_line - 1) / cache_line, uint64_t{1}) * cache_line;

    while (!packets.empty()) {
        const size_t count = std::min<size_t>(packets.size(), (least_block + stride - 1) / stride);
        const std::span<uint8_t> block = mm_alloc_phys_mem_imp(device, count * stride);
        if (block.empty()) return false;

        for (size_t i = 0; i < count; ++i) packets[i].buffer = block.subspan(i * stride, size);
        packets = packets.subspan(count);
    }
    return true;
}

// Takes all descriptors back from a ring. The ring continues at its present position, because the chip isn't told to
// start again.
void reset_ring(traffic::descriptors& pool, lm_bd_chain_t& chain) {
    for (lm_packet_t* const descriptor : pool.active_descq) descriptor->record = nullptr;
    pool.free_descq.insert(pool.free_descq.end(), pool.active_descq.begin(), pool.active_descq.end());
    pool.active_descq.clear();
    lm_bd_chain_bds_consumed(chain, chain.capacity - chain.bd_left);
}

}

int um_init_resc(lm_device& device) {
    const chip::settings& settings = device.settings;
    traffic::state& own = traffic::state_of(device);
    chip::on_release(device, [&own] { own = {}; });
    own.tx.resize(device.rings.tx.size());
    own.rx.resize(device.rings.rx.size());
    own.agg.resize(device.rings.agg.size());

    for (uint32_t ring = 0; ring < own.tx.size(); ++ring)
        make_descriptors(own.tx[ring], ring, settings.tx_desc_cnt[ring]);

    for (uint32_t ring = 0; ring < own.rx.size(); ++ring) {
        make_descriptors(own.rx[ring], ring, settings.rx_desc_cnt[ring]);
        if (!give_buffers(device, own.rx[ring].all, receive_buffer_size(settings, ring))) return -1;
    }
    for (uint32_t ring = 0; ring < own.agg.size(); ++ring) {
        if (settings.agg_len < settings.hds_offset) {
            chip::trace(device, trace_error, "provided: %u, needed: %u! Buffer buf too small.\n", settings.agg_len,
                        settings.mtu[ring] + settings.rx_padding);
        }
        make_descriptors(own.agg[ring], ring, settings.rx_desc_cnt[ring]);
        if (!give_buffers(device, own.agg[ring].all, settings.agg_len)) return -1;
    }
    return 0;
}

int um_tx_avail(lm_device& device, uint32_t ring, uint32_t& avail) {
    if (ring >= device.settings.tx_ring_cnt) return device::invalid_parameters;

    const auto& pools = traffic::state_of(device).tx;
    avail = ring < pools.size() ? static_cast<uint32_t>(pools[ring].free_descq.size()) : 0;
    return 0;
}

int um_tx_bd_reset(lm_device& device, uint32_t ring) {
    if (ring != all_rings && ring >= device.settings.tx_ring_cnt) return -1;

    um_isr_handler(device); // first handles completed packets, because they couldn't be found afterwards
    auto& pools = traffic::state_of(device).tx;
    for (uint32_t i = 0; i < pools.size(); ++i) {
        if (ring == all_rings || ring == i) reset_ring(pools[i], device.rings.tx[i]);
    }
    return 0;
}
