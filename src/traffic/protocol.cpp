// No driver has rings yet, so each of these answers as for one that isn't running.
#include "traffic/protocol.h"

namespace traffic {

void choose_ring(lm_device&, std::string_view, uint32_t) {}

int send(lm_device&, const packet&) { return -1; }

const l2_packet_t* receive(lm_device&) { return nullptr; }

void give_back(lm_device&, const l2_packet_t&) {}

void set_interrupts(lm_device&, bool) {}

void service(lm_device&) {}

}
