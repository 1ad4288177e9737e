// The rings carry no traffic yet: nothing is posted or sent, so nothing completes.
#include "traffic/service.h"
#include "host/host.h"
#include "shell/print.h"

uint32_t lm_post_buffers(lm_device&, uint32_t, lm_packet_t*, bool) { return 0; }

int um_send_packet(lm_device&, const traffic::packet&) {
    say("This build can't send a frame yet.\n");
    return -1;
}

void um_return_rx_packet(lm_device&, const l2_packet_t&) {}

void um_isr_handler(lm_device&) {}

void um_poll(lm_device& device) {
    const host::critical_section no_interrupts;
    if (device.intr.service) device.intr.service(device);
}
