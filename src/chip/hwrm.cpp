#include "chip/hwrm.h"
#include "chip/chip_id.h"
#include "host/host.h"
#include "host/time.h"
#include "shell/print.h"
#include <algorithm>
#include <cstring>

namespace {

constexpr size_t response_size = 704;
constexpr uint32_t firmware_time = 0x030400B0; // a register that counts while the firmware runs
constexpr uint16_t empty_entry = 0x4110, unanswered = 0xFFFE, response_entry = 0xBEEF;

uint32_t hwrm_mode = 0;

// Zeroed, so that nothing of an earlier response can pass for the next one.
bool has_response_buffer(chip::hwrm_channel& channel) {
    if (channel.response) {
        std::ranges::fill(channel.response->bytes(), 0);
        return true;
    }
    auto block = std::make_unique<chip::dma_block>(response_size);
    if (block->bytes().empty()) return false;

    channel.response = std::move(block);
    return true;
}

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

hwrm_resp_hdr_t header_of(const chip::hwrm_channel& channel) {
    return formats::get<hwrm_resp_hdr_t>(channel.response->bytes());
}

// The firmware writes the last byte last.
bool is_complete(const chip::hwrm_channel& channel) {
    const size_t length = header_of(channel).resp_len;
    return length > sizeof(hwrm_resp_hdr_t) && length <= response_size && channel.response->bytes()[length - 1] == 1;
}

bool wait_hwrm_resp(const lm_device& device, chip::patience wait) {
    const uint32_t us = chip::is_real(device.chip_id) ? wait.us : wait.us * 10;
    for (uint32_t poll = 0; poll < wait.polls; ++poll) {
        os_if_udelay(us);
        const uint16_t length = header_of(device.hwrm).resp_len;
        if (is_complete(device.hwrm) || (length != 0 && (length <= sizeof(hwrm_resp_hdr_t) || length > response_size)))
            return true;
    }
    return false;
}

uint16_t* hwrm_store_history(lm_device& device, uint16_t marker) {
    if (hwrm_mode == 2) return nullptr;

    chip::hwrm_channel& channel = device.hwrm;
    hwrm_hist_entry_t& entry = channel.hist[channel.hist_idx];
    channel.hist_idx = (channel.hist_idx + 1) % static_cast<uint32_t>(channel.hist.size());
    entry = {lm_reg_rd(device, firmware_time), marker};
    return &entry.marker;
}

}

chip::dma_block::dma_block(size_t size, size_t align) {
    if (void* const block = host::current().memory.take(size, align)) memory = {static_cast<uint8_t*>(block), size};
}

chip::dma_block::~dma_block() {
    if (!memory.empty()) host::current().memory.give(memory.data());
}

chip::status chip::ask(lm_device& device, uint16_t type, std::span<uint8_t> request, std::span<uint8_t> response,
                       patience wait) {
    hwrm_channel& channel = device.hwrm;
    channel.answer = {};
    std::ranges::fill(response, 0);
    if (!has_response_buffer(channel)) return no_memory;

    const uint16_t cmpl_ring = type == HWRM_NVM_GET_VARIABLE || type == HWRM_NVM_SET_VARIABLE ? 0 : 0xFFFF;
    const hwrm_req_hdr_t header = {type, cmpl_ring, channel.seq++, 0xFFFF, channel.response->address()};
    formats::put(request, 0, header);
    uint16_t* const history = hwrm_store_history(device, unanswered);
    if (write_hwrm_req(device, request) != 0) return bar_write;
    if (!wait_hwrm_resp(device, wait)) {
        channel.response->leave();
        channel.response.reset();
        return no_answer;
    }

    channel.answer = header_of(channel);
    const hwrm_resp_hdr_t& got = channel.answer;
    if (history) *history = got.error_code;
    hwrm_store_history(device, response_entry);
    if (!is_complete(channel)) return refused;

    // The valid byte is no part of the last field, which an older firmware may not send.
    const size_t length = std::min<size_t>(got.resp_len - 1, response.size());
    std::copy_n(channel.response->bytes().begin(), length, response.begin());
    const bool ours = got.req_type == type && got.seq_id == header.seq_id;
    return ours && got.error_code == 0 && got.resp_len >= response.size() ? ok : refused;
}

uint32_t hwrm_get_mode() { return hwrm_mode; }

void hwrm_set_mode(lm_device& device, uint32_t mode) {
    device.hwrm.hist.fill({});
    hwrm_mode = mode;
}

int hwrm_dump_history(const lm_device& device, int count) {
    if (hwrm_mode == 0) return 1;

    const chip::hwrm_channel& channel = device.hwrm;
    const uint32_t size = static_cast<uint32_t>(channel.hist.size());
    const uint32_t shown = count < 1 || static_cast<uint32_t>(count) > size ? size : static_cast<uint32_t>(count);
    for (uint32_t i = 0; i < shown; ++i) {
        const uint32_t k = (channel.hist_idx + size - shown + i) % size;
        const hwrm_hist_entry_t& entry = channel.hist[k];
        if (entry.marker == empty_entry) continue;

        const char* const kind = entry.marker == response_entry ? "resp" : "req";
        say("HWRM %s %u/%u: TS:0x%x \n", kind, k, size, entry.timestamp);
    }
    return 0;
}
