// The channel to a function's firmware: a request goes through a window of BAR 0, the response comes by DMA.
#pragma once
#include "formats/hwrm.h"
#include <array>
#include <cstddef>
#include <memory>
#include <span>
#include <vector>

struct lm_device;

// What became of a request.
enum hwrm_status : int {
    HWRM_OK = 0,
    HWRM_NO_MEMORY = 1,
    HWRM_CMD_ERR_BAR_WRITE = 16,
    HWRM_TIMEOUT = 17,
    HWRM_REFUSED = 18, // an error code, or a response that belongs to no request of ours
    HWRM_ACCESS_DENIED = 19,
    HWRM_NOT_SUPPORTED = 20,
    HWRM_NO_VARIABLE = 21,
};

// Memory that the firmware reads or writes.
class dma_block {
public:
    explicit dma_block(size_t size, size_t align = 16);
    ~dma_block();
    dma_block(const dma_block&) = delete;
    dma_block& operator=(const dma_block&) = delete;

    std::span<uint8_t> bytes() const { return memory; } // empty: there was none
    uint64_t address() const { return reinterpret_cast<uintptr_t>(memory.data()); }
    void leave() { memory = {}; } // a silent firmware may still write it, so it is never given back

private:
    std::span<uint8_t> memory;
};

// How long a response is waited for, in virtual time; pre-silicon platforms get ten times as long.
struct hwrm_wait {
    uint32_t polls = 50000, us = 100;
};

struct hwrm_hist_entry_t {
    uint32_t timestamp = 0;
    uint16_t marker = 0x4110; // empty
};

struct hwrm_channel {
    std::unique_ptr<dma_block> response;
    uint16_t seq = 0;
    uint32_t hist_idx = 0; // the entry that the next message takes
    std::array<hwrm_hist_entry_t, 50> hist;
};

// REQUEST begins with its header, of which only the type needs to be set. RESPONSE is a checked copy,
// also of a refusal; after a time-out it is empty.
hwrm_status hwrm_ask(lm_device& device, std::span<uint8_t> request, std::vector<uint8_t>& response,
                     hwrm_wait wait = {});

// For all devices: 0 the tool programs the chip itself, 1 the firmware does, 2 the same without a history.
uint32_t hwrm_get_mode();
void hwrm_set_mode(lm_device& device, uint32_t mode);
int hwrm_dump_history(const lm_device& device, int count); // 1 in mode 0, which has none to show
