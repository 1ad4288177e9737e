#include "chip/instance/link.h"
#include "chip/lm_device.h"

void mm_indicate_link(lm_device& device, uint32_t state, uint32_t medium) {
    chip::reported_link& link = device.link;
    if ((state == chip::link_up) != (link.link_state == chip::link_up)) ++link.changes;
    link.link_state = state;
    link.link_speed = medium;
}
