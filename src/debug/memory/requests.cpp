#include "debug/memory/requests.h"
#include "chip/firmware/hwrm.h"
#include "device/access.h"
#include "formats/bytes.h"
#include "formats/requests/debug_requests.h"
#include "shell/print.h"
#include "shell/yield.h"
#include <cstring>

namespace {

constexpr chip::patience five_seconds = {500, 10'000};

uint16_t hwrm_dbg_seq = 0;

int hwrm_dbg_send(formats::bytes request) {
    for (uint32_t i = 0; i < request.size() / 4; ++i) {
        const int status = dg_bar_write(0, hwrm_dbg_window + i * 4, 4, formats::get<uint32_t>(request, i * 4));
        if (status == 0) continue;

        say("Err: i=%u status=%x\n", i, status);
        return chip::bar_write;
    }
    const int status = dg_bar_write(0, hwrm_dbg_doorbell, 4, 1);
    if (status == 0) return 0;

    say("Err: int status=%x\n", status);
    return chip::bar_write;
}

// Sends the debug requests of one transfer. The buffer is host memory, into which the firmware writes its response and,
// after it, the data.
class transfer {
public:
    explicit transfer(const char* function) : name(function) {}

    uint64_t data_address() const { return buffer.address() + sizeof(hwrm_dbg_output); }
    void take_data(std::span<uint32_t> out) const {
        std::memcpy(out.data(), &buffer.bytes()[sizeof(hwrm_dbg_output)], out.size_bytes());
    }

    // Sends REQUEST and waits for the response. Returns false after a message. SUBJECT is the part of this message that
    // says what was requested.
    bool ask(uint16_t type, std::span<uint8_t> request, const std::string& subject) {
        if (buffer.bytes().empty()) {
            say("Failed to alloc cdbg resp buffer!\n");
            return false;
        }
        formats::put(buffer.bytes(), 0, hwrm_dbg_output{});
        formats::put(request, 0, hwrm_req_hdr_t{type, 0xFFFF, hwrm_dbg_seq, 0xFFFF, buffer.address()});
        if (hwrm_dbg_send(request) != 0) return false;

        if (!wait()) {
            // The response may still arrive. So this buffer is never used again, and the next request gets a new
            // sequence number: otherwise the late response could overwrite other data, or be taken for the response to
            // the next request.
            say("%s(seq:%d, %s) timeout\n", name, hwrm_dbg_seq++, subject.c_str());
            buffer.leave();
            return false;
        }
        if (const uint16_t error = response().hdr.error_code) {
            say("%s(seq:%d, %s) err %x\n", name, hwrm_dbg_seq, subject.c_str(), error);
            return false;
        }
        ++hwrm_dbg_seq;
        return true;
    }

private:
    hwrm_dbg_output response() const { return formats::get<hwrm_dbg_output>(buffer.bytes()); }

    bool wait() const {
        for (uint32_t poll = 0; poll < five_seconds.polls; ++poll) {
            dg_delay_us_yield(five_seconds.us);
            if (response().valid == 1 && response().hdr.seq_id == hwrm_dbg_seq) return true;
        }
        return false;
    }

    const char* name;
    // This alignment keeps the buffer within one page.
    chip::dma_block buffer{sizeof(hwrm_dbg_output) + hwrm_dbg_most_read * 4, 2048};
};

// Removes up to MOST dwords from the beginning of REST, and returns them.
template <class Dword> std::span<Dword> next_chunk(std::span<Dword>& rest, size_t most) {
    const auto chunk = rest.first(std::min(rest.size(), most));
    rest = rest.subspan(chunk.size());
    return chunk;
}

std::string range(uint32_t address, uint32_t dwords) { return format("addr=%x, len32=%u", address, dwords); }

}

int debug::request_read(uint32_t address, std::span<uint32_t> out) {
    transfer reading("hwrm_dbg_read_direct");
    while (!out.empty()) {
        const auto chunk = next_chunk(out, hwrm_dbg_most_read);
        const auto dwords = static_cast<uint32_t>(chunk.size());
        hwrm_dbg_read_direct_input request = {{}, reading.data_address(), address, dwords};
        if (!reading.ask(debug_request::read_direct, formats::bytes_of(request), range(address, dwords))) return -1;

        reading.take_data(chunk);
        address += dwords * 4;
    }
    return 0;
}

int debug::request_write(uint32_t address, std::span<const uint32_t> data) {
    transfer writing("hwrm_dbg_write_direct");
    while (!data.empty()) {
        hwrm_dbg_write_direct_input request = {{}, address};
        const auto chunk = next_chunk(data, std::size(request.write_data));
        const uint32_t dwords = request.write_len32 = static_cast<uint32_t>(chunk.size());
        std::ranges::copy(chunk, request.write_data);
        if (!writing.ask(debug_request::write_direct, formats::bytes_of(request), range(address, dwords))) return -1;

        address += dwords * 4;
    }
    return 0;
}

int debug::request_entries(uint8_t type, uint32_t first, uint32_t entry_dwords, std::span<uint32_t> out) {
    transfer reading("hwrm_dbg_read_indirect");
    while (!out.empty()) {
        const auto chunk = next_chunk(out, hwrm_dbg_most_read / entry_dwords * entry_dwords);
        const uint32_t entries = static_cast<uint32_t>(chunk.size()) / entry_dwords;
        hwrm_dbg_read_indirect_input request = {
            {}, reading.data_address(), entries * entry_dwords * 4, type, {}, first, entries};
        const std::string subject = format("indirect_access_type=%x, idx=%u, #entries=%u", type, first, entries);
        if (!reading.ask(debug_request::read_indirect, formats::bytes_of(request), subject)) return -1;

        reading.take_data(chunk);
        first += entries;
    }
    return 0;
}
