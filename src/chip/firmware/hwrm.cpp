#include "chip/firmware/hwrm.h"
#include "chip/chip_id.h"
#include "host/memory.h"
#include "host/random.h"
#include "host/time.h"
#include <algorithm>
#include <atomic>
#include <cstring>

namespace {

uint16_t seq_id = 0; // the last sequence number, of all devices

// Returns the number of the next request. The first number depends on the clock, so that a late response to an earlier
// run of the tool isn't taken for a response to this run.
uint16_t next_seq_id() {
    if (seq_id != 0) return ++seq_id;

    // The random number comes from a generator that is used only here. If the tool's own generator were used, the
    // random frames of a run with a fixed seed would change.
    static host::random_numbers own;
    const uint64_t seconds = os_if_read_cycles() / 1'000'000'000;
    return seq_id = static_cast<uint16_t>(seconds * own.next() * 32767 | 1);
}

// Makes sure that there is a buffer for the response, filled with zeros, so that no part of an earlier response is
// taken for the next one. Returns false if there is no memory.
bool has_response_buffer(chip::hwrm_channel& channel) {
    if (channel.response) {
        std::ranges::fill(channel.response->bytes(), 0);
        return true;
    }
    auto block = std::make_unique<chip::dma_block>(hwrm_response_size);
    if (block->bytes().empty()) return false;

    channel.response = std::move(block);
    return true;
}

hwrm_resp_hdr_t header_of(const chip::hwrm_channel& channel) {
    return formats::get<hwrm_resp_hdr_t>(channel.response->bytes());
}

bool wait_for_answer(const lm_device& device, chip::patience wait) {
    const uint32_t us = chip::is_real(device.chip_id) ? wait.us : wait.us * chip::platform_delay;
    for (uint32_t look = 0; look < wait.polls * wait.looks; ++look) {
        os_if_udelay(us / wait.looks);
        if (chip::has_ended(device.hwrm.response->bytes())) return true;
    }
    return false;
}

}

chip::dma_block::dma_block(size_t size, size_t align) {
    if (void* const block = os_if_alloc_pcontig(size, align, "Diag")) memory = {static_cast<uint8_t*>(block), size};
}

chip::dma_block::~dma_block() {
    if (!memory.empty()) os_if_free_pcontig(memory.data());
}

bool chip::has_ended(formats::bytes response) {
    const size_t length = formats::get<hwrm_resp_hdr_t>(response).resp_len;
    const bool ended = length != 0 && (!is_possible(length) || response[length - 1] == 1);
    std::atomic_thread_fence(std::memory_order_acquire); // the response is read only after its last byte
    return ended;
}

chip::status chip::ask(lm_device& device, uint16_t type, std::span<uint8_t> request, std::span<uint8_t> response,
                       patience wait) {
    hwrm_channel& channel = device.hwrm;
    channel.answer = {};
    std::ranges::fill(response, 0);
    if (!has_response_buffer(channel)) return no_memory;

    const uint16_t cmpl_ring = type == HWRM_NVM_GET_VARIABLE || type == HWRM_NVM_SET_VARIABLE ? 0 : 0xFFFF;
    const hwrm_req_hdr_t header = {type, cmpl_ring, next_seq_id(), 0xFFFF, channel.response->address()};
    formats::put(request, 0, header);
    if (write_hwrm_req(device, request) != 0) return bar_write;
    if (!wait_for_answer(device, wait)) {
        channel.awaited.push_back(std::move(*channel.response));
        channel.response.reset();
        return no_answer;
    }

    channel.awaited.clear();
    channel.answer = header_of(channel);
    const hwrm_resp_hdr_t& got = channel.answer;
    if (!is_possible(got.resp_len)) return refused;

    // The last byte of the response only marks the response as complete. This byte isn't copied, because an older
    // firmware may have it where the caller expects the last field.
    const size_t length = std::min<size_t>(got.resp_len - 1, response.size());
    std::copy_n(channel.response->bytes().begin(), length, response.begin());
    const bool ours = got.req_type == type && got.seq_id == header.seq_id;
    return ours && got.error_code == 0 && got.resp_len >= response.size() ? ok : refused;
}

uint16_t chip::last_seq_id() { return seq_id; }

// Fills the whole window, so that no part of an earlier, longer request stays in it.
int write_hwrm_req(lm_device& device, std::span<const uint8_t> request) {
    std::array<uint32_t, hwrm_window_size / 4> window = {};
    std::memcpy(window.data(), request.data(), std::min(request.size(), sizeof window));

    uint32_t offset = hwrm_window;
    for (const uint32_t dword : window) {
        if (device.pci_io.bar_write(0, offset, 4, dword) != 0) return -1;
        offset += 4;
    }
    return device.pci_io.bar_write(0, hwrm_doorbell, 4, 1);
}
