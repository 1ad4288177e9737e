// HWRM, the protocol of the requests to the firmware. The tool writes a request to a window in BAR 0 of the PCI
// function. The firmware writes the response to host memory by DMA.
#pragma once
#include "formats/bytes.h"
#include "formats/requests/hwrm.h"
#include "host/memory.h"
#include <array>
#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <utility>
#include <vector>

struct lm_device;

inline constexpr size_t hwrm_response_size = 704;
// The buffer for the NVRAM's directory has at least this size, because the directory may have grown since its entries
// were counted.
inline constexpr size_t hwrm_directory_room = 4096;

struct hwrm_hist_entry_t {
    enum : uint16_t { empty = 0x4110, unanswered = 0xFFFE, response = 0xBEEF };

    uint32_t timestamp = 0;
    uint16_t marker = empty;   // the error code, once the firmware has responded to this request
    std::vector<uint8_t> data; // the bytes of the message, cut off at the size of the response buffer
};

namespace chip {

// The result of a request to the firmware.
enum status : int {
    ok = 0,
    no_memory = 1,
    bar_write = 16,
    no_answer = 17,
    refused = 18, // an error code, or a response that is too short or belongs to another request
    access_denied = 19,
    not_supported = 20,
    no_variable = 21,
};

// A block of host memory that the firmware can read and write.
class dma_block {
public:
    explicit dma_block(size_t size, size_t align = 16);
    dma_block(dma_block&& other) noexcept : memory(std::exchange(other.memory, {})) {}
    ~dma_block();

    std::span<uint8_t> bytes() const { return memory; } // zeros at first; empty if there was no memory
    uint64_t address() const { return host::dma_address(memory.data()); }
    void leave() { memory = {}; } // for a block that the adapter may still write to: it is never freed

private:
    std::span<uint8_t> memory;
};

struct hwrm_channel {
    // The buffer for responses to the requests that commands send with the function `ask`.
    std::unique_ptr<dma_block> response;
    hwrm_resp_hdr_t answer{}; // the header of the last response

    // Blocks of memory that the firmware may still write to, because it hasn't responded in time. The firmware responds
    // in the order of the requests, so its next response shows that it has finished with all of these blocks.
    std::vector<dma_block> awaited;

    // Buffers for the requests that the driver itself sends (see channel.h).
    std::unique_ptr<dma_block> resp_buf, rss_key_buf, rss_tbl_buf, vf_req_buf;
    uint16_t hwrm_seq = 0;
    uint32_t hist_idx = 0; // where the history stores the next message
    std::array<hwrm_hist_entry_t, 50> hist;
    std::string failure;     // why a `driver` command has failed: its first failed request, or another reason
    bool brought_up = false; // whether the firmware has started the PCI function and its port, and not the tool
};

inline bool is_possible(size_t length) { return length > sizeof(hwrm_resp_hdr_t) && length <= hwrm_response_size; }

// Whether the firmware has finished writing RESPONSE. The firmware writes the last byte of a response last. If the
// length in the response's header is impossible, the response counts as finished, because nobody knows where its last
// byte is.
bool has_ended(formats::bytes response);

// How long the tool waits for something: POLLS times US microseconds.
struct patience {
    uint32_t polls = 50000, us = 100; // messages print the number of polls
    uint32_t looks = 1;               // how often the tool looks during each poll
};
inline constexpr uint32_t platform_delay = 10; // how many times as long `ask` waits on an FPGA or an emulator

// Fills in the header of REQUEST, which is a structure of formats/requests/hwrm.h, sends it and waits for the response.
// RESPONSE receives what the firmware has sent, even if the firmware refused the request. If the response is shorter
// than RESPONSE, the request counts as refused. On an FPGA or an emulator the wait is ten times as long.
status ask(lm_device& device, uint16_t type, std::span<uint8_t> request, std::span<uint8_t> response = {},
           patience wait = {});

// Returns the part of RESPONSE that ends with FIELD, and one byte more for the mark that ends every response. Pass this
// part to the functions that send a request if you don't read the later fields: an older firmware may not send them.
template <class Response, class Field> std::span<uint8_t> up_to(Response& response, Field& field) {
    return {reinterpret_cast<uint8_t*>(&response), reinterpret_cast<uint8_t*>(&field) + sizeof field + 1};
}

uint16_t last_seq_id(); // the sequence number that the function ask used last, for any device

}

// Writes REQUEST to the window in BAR 0, and tells the firmware that it is there. Returns 0, or -1 if a write fails.
int write_hwrm_req(lm_device& device, std::span<const uint8_t> request);
