// The channel to a function's firmware: a request goes through a window of BAR 0, the response comes by DMA.
#pragma once
#include "formats/bytes.h"
#include "formats/requests/hwrm.h"
#include <array>
#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

struct lm_device;

inline constexpr size_t hwrm_response_size = 704;
inline constexpr size_t hwrm_directory_room = 4096; // at least: a log may have begun since the directory was counted

struct hwrm_hist_entry_t {
    enum : uint16_t { empty = 0x4110, unanswered = 0xFFFE, response = 0xBEEF };

    uint32_t timestamp = 0;
    uint16_t marker = empty;   // of an answered request: the error code
    std::vector<uint8_t> data; // the message, as far as the response buffer would hold it
};

namespace chip {

// What became of a request.
enum status : int {
    ok = 0,
    no_memory = 1,
    bar_write = 16,
    no_answer = 17,
    refused = 18, // an error code, a response to something else, or one that is too short
    access_denied = 19,
    not_supported = 20,
    no_variable = 21,
};

// Memory that the firmware reads or writes.
class dma_block {
public:
    explicit dma_block(size_t size, size_t align = 16);
    dma_block(dma_block&& other) noexcept : memory(std::exchange(other.memory, {})) {}
    ~dma_block();

    std::span<uint8_t> bytes() const { return memory; } // zeroed; empty when there was none
    uint64_t address() const { return reinterpret_cast<uintptr_t>(memory.data()); }
    void leave() { memory = {}; } // the adapter may still write it: never given back

private:
    std::span<uint8_t> memory;
};

struct hwrm_channel {
    // Of the tools' requests.
    std::unique_ptr<dma_block> response;
    hwrm_resp_hdr_t answer{}; // the header of the last response

    // What a silent firmware may still write. It answers in order: its next answer frees all of it.
    std::vector<dma_block> awaited;

    // Of the driver core's: see channel.h.
    std::unique_ptr<dma_block> resp_buf, rss_key_buf, rss_tbl_buf, vf_req_buf;
    uint16_t hwrm_seq = 0;
    uint32_t hist_idx = 0; // the entry that the next message takes
    std::array<hwrm_hist_entry_t, 50> hist;
    std::string failure;     // which request failed first since this was cleared, and how
    bool brought_up = false; // the firmware runs the function and its port, not the tool
};

inline bool is_possible(size_t length) { return length > sizeof(hwrm_resp_hdr_t) && length <= hwrm_response_size; }

// The firmware writes the last byte last. Of an answer with an impossible length no more is waited for.
bool has_ended(formats::bytes response);

// How long something is waited for, in virtual time.
struct patience {
    uint32_t polls = 50000, us = 100; // as messages count them
    uint32_t looks = 1;               // in each of these
};

// REQUEST is a structure of formats/requests/hwrm.h, whose header is filled in here. RESPONSE gets what the firmware
// answered, also when it refused; an answer shorter than RESPONSE is a refusal. Pre-silicon platforms get ten times the
// wait.
status ask(lm_device& device, uint16_t type, std::span<uint8_t> request, std::span<uint8_t> response = {},
           patience wait = {});

// The shortest response that holds FIELD: an older firmware may end before the fields that nobody reads.
template <class Response, class Field> std::span<uint8_t> up_to(Response& response, Field& field) {
    return {reinterpret_cast<uint8_t*>(&response), reinterpret_cast<uint8_t*>(&field) + sizeof field + 1};
}

uint16_t last_seq_id(); // that ask has used, of whichever device

}

int write_hwrm_req(lm_device& device, std::span<const uint8_t> request); // and rings; -1: the function doesn't answer
