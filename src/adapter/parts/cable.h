// What a network port is connected to: a cable, and the link partner at its other end. The partner may be another port
// of the same board.
#pragma once
#include "adapter/faults.h"

namespace adapter {

namespace fault {
inline const Fault unplugged{"unplugged", "the ports have no cable"};
inline const Fault partner{"partner=MBPS", "the link partner supports at most this speed, in Mbit/s"};
inline const Fault cable{"cable", "a cable connects the first two ports, and another cable the next two"};
}

// Returns the port at the other end of PORT's cable. The board's ports are connected with each other only if the fault
// named `cable` is switched on: port 0 with port 1, and port 2 with port 3.
inline constexpr uint8_t other_end(uint8_t port) { return port ^ 1; }

inline bool has_cable(const Faults& faults) { return !faults.find(fault::unplugged); }

inline bool partner_can(const Faults& faults, uint32_t mbps) {
    const uint32_t* const most = faults.find(fault::partner);
    return !most || mbps <= *most;
}

inline bool line_carries(const Faults& faults, uint32_t mbps) { return has_cable(faults) && partner_can(faults, mbps); }

}
