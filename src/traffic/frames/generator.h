// The generator makes the packets that a spec describes.
#pragma once
#include "formats/frames/packet_log.h"
#include "traffic/packet.h"
#include "traffic/spec/spec.h"

// Returns the packets, and advances the spec's counters, such as the serial number. If the packets can't be made,
// prints a message, leaves the spec unchanged, and returns an empty list.
std::vector<traffic::packet> l2_main_generate_frames(l2_spec_t& spec);

namespace traffic {

// Adapts the spec's frame lengths to its headers and to its packet log. A packet log is a file with a recorded frame.
// LOG receives its content. If frames of this spec can't be built, prints a message and returns false.
bool prepare(l2_spec_t& spec, formats::packet_log& log);

}
