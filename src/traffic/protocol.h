// What the packet commands ask of a device's rings. Without a running driver nothing is sent and nothing arrives.
#pragma once
#include "traffic/packet.h"
#include <string_view>

struct lm_device;

namespace traffic {

// How the next packets find their ring: TYPE is "FIX" for RING, "RR" for each in turn, "PKT" for the packet's pipe.
void choose_ring(lm_device& device, std::string_view type, uint32_t ring);

// 0, or a negative status. The ring holds on to the record until the adapter is done with it.
int send(lm_device& device, const packet& record);

// The oldest frame that has come; null when there is none. It lies in the ring's buffers until it is given back.
const l2_packet_t* receive(lm_device& device);
void give_back(lm_device& device, const l2_packet_t& record);

void set_interrupts(lm_device& device, bool on);
void service(lm_device& device); // collects what the adapter has completed

}
