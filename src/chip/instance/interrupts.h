// A device's interrupts. The host has no lines for them: its timer looks for what the adapter wrote to memory.
#pragma once
#include "chip/firmware/hwrm.h"
#include <optional>

namespace chip {

struct interrupts {
    void (*service)(lm_device& device) = nullptr; // the driver's; while there is none, interrupts wait
    uint8_t mode = 0;                             // 0 off, 1 MSI-X
    std::unique_ptr<dma_block> vectors;           // a dword each, where the adapter writes the vector's data
    bool timer_attached = false;
    uint64_t ticks = 0;     // of that timer
    bool disabled = true;   // neither line nor timer calls the service; a poll still does
    uint32_t last_intr = 0; // the status that the service saw last

    std::optional<uint8_t> dummy_line; // where the placeholder is attached
    uint8_t test_mode = 0;
    uint32_t intr_cnt = 0, intr_rounds = 0; // interrupts that found work, and the rounds it took
};

void release_interrupts(lm_device& device); // nothing reaches the device or its memory any more

}

int um_set_intr(lm_device& device, uint8_t mode); // 0, or -1 when there is no such mode or no answer

// Attaches the service to the device's line, if it has one, until the resource stack is unwound.
void um_intr_attach(lm_device& device, void (*service)(lm_device& device));
void um_intr_enable(lm_device& device, bool on);

// The timer that looks for interrupts, and gives the statistics every ninth tick.
void um_attach_timer(lm_device& device);
int um_detach_timer(lm_device& device); // -1: it isn't attached

// A placeholder on the device's own line, for tests: counts what the chip signals. In test mode 1 it also copies the
// register of each signal to where the test looks for it.
void um_attach_dummy_intr(lm_device& device, uint8_t test_mode);
int um_detach_dummy_intr(lm_device& device); // -1: it isn't attached
