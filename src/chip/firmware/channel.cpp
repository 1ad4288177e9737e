#include "chip/firmware/channel.h"
#include "chip/chip_id.h"
#include "formats/firmware/anchors.h"
#include "formats/requests/hwrm_driver.h"
#include "formats/requests/hwrm_names.h"
#include "host/time.h"
#include "shell/print.h"
#include <algorithm>
#include <cstdio>

namespace {

constexpr uint32_t unanswered_mark = 0x1234ABCD;
constexpr uint32_t without_history = 2;

uint32_t hwrm_mode = 0;

bool allocate(std::unique_ptr<chip::dma_block>& buffer, size_t size, size_t align = 16) {
    if (!buffer) buffer = std::make_unique<chip::dma_block>(size, align);
    if (buffer->bytes().empty()) buffer.reset();
    return buffer != nullptr;
}

bool has_buffers(lm_device& device) {
    constexpr size_t page = 4096;                              // the size that the firmware is told
    constexpr size_t rss_table_room = 256;                     // twice the size of the table's entries
    const size_t vfs = chip::sizes_of(device.chip_cfg_id).vfs; // each may forward a request
    chip::hwrm_channel& channel = device.hwrm;
    return allocate(channel.resp_buf, hwrm_response_size) && allocate(channel.rss_key_buf, hwrm_rss_key_size) &&
           allocate(channel.rss_tbl_buf, rss_table_room) &&
           allocate(channel.vf_req_buf, std::max(vfs * hwrm_window_size, page), page);
}

hwrm_hist_entry_t* hwrm_store_history(lm_device& device, formats::bytes message, uint16_t marker) {
    if (hwrm_mode == without_history) return nullptr;

    chip::hwrm_channel& channel = device.hwrm;
    hwrm_hist_entry_t& entry = channel.hist[channel.hist_idx];
    channel.hist_idx = (channel.hist_idx + 1) % static_cast<uint32_t>(channel.hist.size());
    entry = {lm_reg_rd(device, firmware::time_register), marker, {message.begin(), message.end()}};
    return &entry;
}

// Prints the details of a message in the history, if the print level is at least `inform`: its type, how the request
// ended, and its bytes.
void decode(const hwrm_hist_entry_t& entry) {
    const bool is_response = entry.marker == entry.response;
    const uint16_t type = is_response ? formats::get<hwrm_resp_hdr_t>(entry.data).req_type
                                      : formats::get<hwrm_req_hdr_t>(entry.data).req_type;
    const char* const outcome = entry.marker == entry.unanswered ? "no answer" : hwrm_err_name(entry.marker);
    msg_printf(no_colour, print_inform, "    %s%s%s\n", hwrm_req_name(type), is_response ? "" : " -> ",
               is_response ? "" : outcome);

    const std::string bytes(entry.data.begin(), entry.data.end());
    for (size_t at = 0; at < bytes.size(); at += 16)
        msg_printf(no_colour, print_inform, "    %s\n", formats::hex_text(bytes.substr(at, 16), " ").c_str());
}

// Stores why a request failed. If a command has several failures, only the first is stored, because it is the cause of
// the others.
chip::status failed(lm_device& device, uint16_t type, const char* why, chip::status result) {
    if (device.hwrm.failure.empty()) device.hwrm.failure = format("%s: %s", hwrm_req_name(type), why);
    return result;
}

bool answers(const hwrm_resp_hdr_t& got, const hwrm_req_hdr_t& asked) {
    return got.seq_id == asked.seq_id && got.req_type == asked.req_type;
}

// Waits for the response to the request ASKED. Returns the header that is in the response buffer when the wait ends.
// This can be the header of a late response to an earlier request.
hwrm_resp_hdr_t wait_for_answer(const lm_device& device, const hwrm_req_hdr_t& asked) {
    constexpr uint32_t polls = 50000;
    const uint32_t us = chip::is_emulation(device.chip_id) ? 1000 : 100;
    const formats::bytes buffer = device.hwrm.resp_buf->bytes();
    hwrm_resp_hdr_t got = {};
    for (uint32_t poll = 0; poll < polls; ++poll) {
        os_if_udelay(us);
        const bool ended = chip::has_ended(buffer);
        got = formats::get<hwrm_resp_hdr_t>(buffer);
        if (ended && answers(got, asked)) break;
    }
    return got;
}

// Waits for the response, and checks it. NEEDED is the length of the response up to the last field that the caller
// reads.
chip::status wait_hwrm_resp(lm_device& device, const hwrm_req_hdr_t& asked, hwrm_hist_entry_t* entry, size_t needed) {
    const uint16_t type = asked.req_type;
    const formats::bytes buffer = device.hwrm.resp_buf->bytes();
    const hwrm_resp_hdr_t got = wait_for_answer(device, asked);
    if (!answers(got, asked)) {
        const bool untouched = formats::get<uint32_t>(buffer) == unanswered_mark;
        chip::warn(device, "%s for HWRM req %s (0x%x)\n", untouched ? "HWRM Timout" : "Unknown HWRM Error",
                   hwrm_req_name(type), type);
        return failed(device, type, untouched ? "no answer" : "the response belongs to another request",
                      chip::no_answer);
    }

    device.hwrm.awaited.clear();
    if (entry) entry->marker = got.error_code;
    if (got.error_code != 0) {
        chip::warn(device, "HWRM req %s (0x%x) -> %s (0x%x) \n", hwrm_req_name(type), type,
                   hwrm_err_name(got.error_code), got.error_code);
        failed(device, type, hwrm_err_name(got.error_code), chip::refused);
    }
    const formats::bytes kept = buffer.first(std::clamp<size_t>(got.resp_len, sizeof got, buffer.size()));
    if (hwrm_store_history(device, kept, hwrm_hist_entry_t::response) && got.resp_len > buffer.size()) {
        chip::warn(device, "HWRM large msg trucated from %d to %zu for req_type 0x%x\n", got.resp_len, buffer.size(),
                   type);
    }
    if (!chip::is_possible(got.resp_len))
        return failed(device, type, "the response has an impossible length", chip::refused);

    if (const uint8_t valid = buffer[got.resp_len - 1u]; valid != 1) {
        chip::warn(device, "Valid byte = 0x%x (expected 0x%x)\n", valid, 1);
        return failed(device, type, "the response isn't marked as valid", chip::refused);
    }
    if (got.resp_len < needed) return failed(device, type, "the response is too short", chip::refused);
    return got.error_code == 0 ? chip::ok : chip::refused;
}

}

int hwrm_mem_alloc(lm_device& device) {
    if (!has_buffers(device)) return 1;

    device.hwrm.hist.fill({});
    return 0;
}

uint32_t hwrm_get_mode() { return hwrm_mode; }

int hwrm_set_mode(lm_device& device, uint32_t mode) {
    if (hwrm_mem_alloc(device) != 0) return 1;

    hwrm_mode = mode;
    return 0;
}

int hwrm_dump_history(const lm_device& device, int count) {
    if (hwrm_mode == 0) return 1;

    const chip::hwrm_channel& channel = device.hwrm;
    const uint32_t size = static_cast<uint32_t>(channel.hist.size());
    const uint32_t shown = count < 1 || static_cast<uint32_t>(count) > size ? size : static_cast<uint32_t>(count);
    for (uint32_t i = 0; i < shown; ++i) {
        const uint32_t k = (channel.hist_idx + size - shown + i) % size;
        const hwrm_hist_entry_t& entry = channel.hist[k];
        if (entry.marker == entry.empty) continue;

        const char* const kind = entry.marker == entry.response ? "resp" : "req";
        say("HWRM %s %u/%u: TS:0x%x \n", kind, k, size, entry.timestamp);
        decode(entry);
    }
    return 0;
}

chip::status chip::request(lm_device& device, uint16_t type, std::span<uint8_t> request, std::span<uint8_t> response) {
    hwrm_channel& channel = device.hwrm;
    if (!has_buffers(device)) return failed(device, type, "out of memory for the response", no_memory);

    const std::span<uint8_t> buffer = channel.resp_buf->bytes();
    std::ranges::fill(buffer, 0);
    formats::put(buffer, 0, unanswered_mark);
    const hwrm_req_hdr_t header = {type, 0xFFFF, channel.hwrm_seq++, 0xFFFF, channel.resp_buf->address()};
    formats::put(request, 0, header);

    hwrm_hist_entry_t* const entry = hwrm_store_history(device, request, hwrm_hist_entry_t::unanswered);
    write_hwrm_req(device, request); // if this fails, no response comes, and that is reported below
    const status result = wait_hwrm_resp(device, header, entry, response.size());
    if (result == ok) std::copy_n(buffer.begin(), response.size(), response.begin());
    return result;
}

chip::status chip::request_data(lm_device& device, uint16_t type, std::span<uint8_t> request, uint64_t& address,
                                std::span<uint8_t> data) {
    dma_block block(std::max<size_t>(data.size(), 1));
    if (block.bytes().empty()) return no_memory;

    address = block.address();
    const status result = chip::request(device, type, request);
    if (result == ok) std::copy_n(block.bytes().begin(), data.size(), data.begin());
    if (result == no_answer) device.hwrm.awaited.push_back(std::move(block));
    return result;
}

void chip::warn(const lm_device& device, const char* format, ...) {
    char text[256];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    const platform::Location at = device.pci_io.location();
    msg_printf(no_colour, print_warning, "%04x:%02x:%02x.%x: %s", at.segment, at.bus, at.device, at.function, text);
}

bool send_hwrm_ver_get(lm_device& device, std::span<uint8_t> response) {
    hwrm_ver_get_input request = {.hwrm_intf_maj = 1, .hwrm_intf_min = 10, .hwrm_intf_upd = 2};
    return chip::request(device, HWRM_VER_GET, formats::bytes_of(request), response) == chip::ok;
}

bool send_hwrm_func_qcaps(lm_device& device, std::span<uint8_t> response) {
    hwrm_func_qcaps_input request = {.fid = hwrm_self};
    return chip::request(device, HWRM_FUNC_QCAPS, formats::bytes_of(request), response) == chip::ok;
}
