// What lies beyond a port: a cable, and a partner at its other end, which may be another port of the board.
#pragma once
#include "adapter/faults.h"

namespace adapter {

namespace fault {
inline const Fault unplugged{"unplugged", "the ports have no cable"};
inline const Fault partner{"partner=MBPS", "the link partner is no faster than this"};
inline const Fault cable{"cable", "a cable joins the first two ports, another one the next two"};
}

inline constexpr uint8_t other_end(uint8_t port) { return port ^ 1; } // of that cable

inline bool has_cable(const Faults& faults) { return !faults.find(fault::unplugged); }

inline bool partner_can(const Faults& faults, uint32_t mbps) {
    const uint32_t* const most = faults.find(fault::partner);
    return !most || mbps <= *most;
}

inline bool line_carries(const Faults& faults, uint32_t mbps) { return has_cable(faults) && partner_can(faults, mbps); }

}
