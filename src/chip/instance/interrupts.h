// The interrupts of a device. The adapter signals an interrupt (MSI-X) by writing a number to host memory. The tool's
// timer looks for these numbers.
#pragma once
#include "chip/firmware/hwrm.h"
#include <optional>

namespace chip {

struct interrupts {
    void (*service)(lm_device& device) = nullptr; // handles an interrupt; while it is null, interrupts wait
    uint8_t mode = 0;                             // 0: off, 1: MSI-X
    std::unique_ptr<dma_block> vectors;           // where the adapter writes the interrupts' numbers, 4 bytes each
    bool timer_attached = false;
    uint64_t ticks = 0;     // how often the timer has run
    bool disabled = true;   // if true, interrupts don't call the service; the background poll still looks for work
    uint32_t last_intr = 0; // 1 if the service has found work, until `driver last_intr` clears it

    std::optional<uint8_t> dummy_line; // the interrupt line that the placeholder for tests is attached to
    uint8_t test_mode = 0;
    uint32_t intr_cnt = 0, intr_rounds = 0; // interrupts that found work, and the rounds that this work took
};

// Switches the interrupts off, and detaches the timer and the placeholder for tests. After that, no interrupt and no
// timer uses the device or its memory.
void release_interrupts(lm_device& device);

}

// Switches the interrupts to MODE: 0 off, 1 MSI-X. Returns 0, or -1 if there is no such mode, if an access to the
// device fails or if there is no memory.
int um_set_intr(lm_device& device, uint8_t mode);

// Attaches SERVICE to the device's interrupt line, if it has one. SERVICE is detached when the driver is unloaded.
void um_intr_attach(lm_device& device, void (*service)(lm_device& device));
void um_intr_enable(lm_device& device, bool on);

// Starts the timer that looks for interrupts. At every ninth tick it also calls lm_stats_on_timer.
void um_attach_timer(lm_device& device);
int um_detach_timer(lm_device& device); // returns 0, or -1 if the timer isn't attached

// Attaches a placeholder to the device's interrupt line, for tests of the interrupts. The placeholder only counts the
// interrupt signals that the chip reports. In test mode 1, it also copies a register for each signal to another
// register, which the test then reads.
void um_attach_dummy_intr(lm_device& device, uint8_t test_mode);
int um_detach_dummy_intr(lm_device& device); // returns 0, or -1 if no placeholder is attached
