// The rings carry no traffic yet: nothing is posted or sent, so nothing completes.
#include "traffic/service.h"
#include "host/host.h"

uint32_t lm_post_buffers(lm_device&, uint32_t, lm_packet_t*, bool) { return 0; }

void um_isr_handler(lm_device&) {}

void um_poll(lm_device& device) {
    const host::critical_section no_interrupts;
    if (device.intr.service) device.intr.service(device);
}
