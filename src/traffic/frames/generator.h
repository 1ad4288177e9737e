// The generator: a run of packets from a spec.
#pragma once
#include "formats/frames/packet_log.h"
#include "traffic/packet.h"
#include "traffic/spec/spec.h"

// None, with a message and the spec as it was, when the run can't be made. Else the spec's counters have moved on.
std::vector<traffic::packet> l2_main_generate_frames(l2_spec_t& spec);

namespace traffic {

// Fits the spec's lengths to its headers and to its packet log, which is read into LOG. False: with a message.
bool prepare(l2_spec_t& spec, formats::packet_log& log);

}
