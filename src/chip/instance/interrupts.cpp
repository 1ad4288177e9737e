#include "chip/instance/interrupts.h"
#include "chip/lm_device.h"
#include "formats/pci_cfg.h"
#include "host/intr.h"
#include <algorithm>
#include <utility>

namespace {

constexpr uint8_t timer_line = 0;

constexpr uint32_t msix_enable = 1u << 31;

// The table of the interrupt vectors is at the start of BAR 2. Each entry has the address to which the adapter writes,
// the data that it writes, and a bit that masks the vector.
constexpr uint32_t most_vectors = 48, entry_size = 16, entry_data = 8, entry_control = 12, masked = 1;

// Returns how many vectors are in use: one for each completion ring. The completion slots of the transmit, receive and
// aggregation rings share a completion ring if their index is the same.
uint32_t used_vectors(const lm_device& device) {
    return std::min(std::ranges::max(device.settings.cag_ring_cnt), most_vectors);
}

uint32_t data_of(const lm_device& device, uint32_t vector) {
    constexpr uint32_t first = 0x55AA;
    return (uint32_t{device.pf_num} << 12) + (uint32_t{device.vf_num} << 8) + first + vector;
}

uint32_t* written_data(const lm_device& device) {
    return reinterpret_cast<uint32_t*>(device.intr.vectors->bytes().data());
}

int switch_on(lm_device& device) {
    auto& vectors = device.intr.vectors;
    if (!vectors || vectors->bytes().empty())
        vectors = std::make_unique<chip::dma_block>(most_vectors * sizeof(uint32_t));
    if (vectors->bytes().empty()) return -1;

    std::ranges::fill(vectors->bytes(), 0);
    for (uint32_t vector = 0; vector < used_vectors(device); ++vector) {
        const uint32_t data = data_of(device, vector), entry = vector * entry_size;
        const uint64_t address = vectors->address() + vector * sizeof(uint32_t);
        if (device.pci_io.bar_write(2, entry, 8, address) != 0 ||
            device.pci_io.bar_write(2, entry + entry_data, 8, data) != 0) // the upper half clears the mask
            return -1;
        written_data(device)[vector] = data; // as if an interrupt had come, because work may wait already
    }
    return device.pci_io.config_write(pci_cfg::msix_control, 4, msix_enable);
}

int switch_off(lm_device& device) {
    for (uint32_t vector = 0; vector < used_vectors(device); ++vector) {
        const uint32_t offset = vector * entry_size + entry_control;
        uint64_t control = 0;
        if (device.pci_io.bar_read(2, offset, 4, control) != 0 ||
            device.pci_io.bar_write(2, offset, 4, control | masked) != 0)
            return -1;
    }

    uint32_t control = 0;
    if (device.pci_io.config_read(pci_cfg::msix_control, 4, control) != 0) return -1;
    return device.pci_io.config_write(pci_cfg::msix_control, 4, control & ~msix_enable);
}

void serve_vectors(lm_device& device) {
    if (device.intr.mode != 1 || !device.intr.service || device.intr.disabled) return;

    for (uint32_t vector = 0; vector < most_vectors; ++vector) {
        uint32_t& written = written_data(device)[vector];
        if (written != data_of(device, vector)) continue;
        written = 0;
        device.intr.service(device);
    }
}

void um_timer_handler(void* context) {
    constexpr uint64_t statistics_period = 9;
    lm_device& device = *static_cast<lm_device*>(context);
    serve_vectors(device);
    if (device.intr.ticks++ % statistics_period == 0) lm_stats_on_timer(device);
}

void line_handler(void* context) {
    lm_device& device = *static_cast<lm_device*>(context);
    if (!device.intr.disabled) device.intr.service(device);
}

void copy_signal(lm_device& device, uint32_t bit) {
    constexpr uint32_t registers = 0x108200;
    const uint32_t from = bit == 0 ? 64 : bit - 1, to = bit == 0 ? 69 : bit + 31;
    lm_reg_wr(device, registers + 4 * to, lm_reg_rd(device, registers + 4 * from));
}

void um_dummy_isr_handler(void* context) {
    constexpr uint32_t busy = 0x108058, status_of_function = 0x441030, function_size = 0x2000; // in BAR 0
    constexpr uint32_t acknowledge = 0x108108, all_signals = 0x1FFFF;

    lm_device& device = *static_cast<lm_device*>(context);
    uint64_t is_busy = 0, status = 0;
    if (device.pci_io.bar_read(0, busy, 4, is_busy) != 0 || is_busy != 0) return;
    device.pci_io.bar_read(0, status_of_function + function_size * (device.pf_num & 1), 4, status);
    if (status == 0) return chip::trace(device, trace_verbose, "Interrupt status is %d. Returning from ISR.\n", 0);

    for (uint32_t bit = 0; bit < 32; ++bit) {
        if (!(status >> bit & 1)) continue;
        if (device.intr.test_mode == 1) copy_signal(device, bit);
        ++device.intr.intr_rounds;
        ++device.intr.intr_cnt;
    }
    if (device.intr.test_mode == 1) lm_reg_wr(device, acknowledge, all_signals);
}

}

int um_set_intr(lm_device& device, uint8_t mode) {
    // If the interrupts are already off, there is nothing to switch off. But if they are already on, they are switched
    // on again, because the board may have been replaced in the meantime.
    if (mode == 0 && device.intr.mode == 0) return 0;
    if (mode > 1) return -1;

    const int status = mode == 1 ? switch_on(device) : switch_off(device);
    if (status == 0) device.intr.mode = mode;
    return status;
}

void um_intr_attach(lm_device& device, void (*service)(lm_device& device)) {
    constexpr uint8_t no_line = 0xFF;
    const uint8_t line = device.irq; // device.irq may change when the devices are refreshed
    device.intr.service = service;
    if (line != no_line) os_if_attach_isr(line, line_handler, &device);

    chip::on_release(device, [&device, line] {
        if (line != no_line && os_if_detach_isr(line, line_handler, &device) != 0)
            chip::trace(device, trace_error, "Interrupt detach failed for IRQ %d\n", line);
        device.intr.service = nullptr;
    });
}

void um_intr_enable(lm_device& device, bool on) { device.intr.disabled = !on; }

void um_attach_timer(lm_device& device) {
    if (!device.intr.timer_attached) os_if_attach_isr(timer_line, um_timer_handler, &device);
    device.intr.timer_attached = true;
}

int um_detach_timer(lm_device& device) {
    if (!device.intr.timer_attached) {
        chip::trace(device, trace_error, "Timer interrupt detach failed\n");
        return -1;
    }
    device.intr.timer_attached = false;
    return os_if_detach_isr(timer_line, um_timer_handler, &device);
}

void um_attach_dummy_intr(lm_device& device, uint8_t test_mode) {
    chip::interrupts& intr = device.intr;
    intr.test_mode = test_mode;
    if (intr.dummy_line) return;

    intr.dummy_line = device.irq; // device.irq may change meanwhile
    os_if_attach_isr(device.irq, um_dummy_isr_handler, &device);
}

int um_detach_dummy_intr(lm_device& device) {
    const std::optional<uint8_t> line = std::exchange(device.intr.dummy_line, {});
    if (line) return os_if_detach_isr(*line, um_dummy_isr_handler, &device);

    chip::trace(device, trace_error, "Trying to disconnect the dummy ISR handle while it's not connected!\n");
    return -1;
}

void chip::release_interrupts(lm_device& device) {
    if (device.intr.timer_attached) um_detach_timer(device);
    if (device.intr.dummy_line) um_detach_dummy_intr(device);
    if (um_set_intr(device, 0) != 0) device.intr.vectors->leave();
}
