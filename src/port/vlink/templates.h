// The library for external PHYs, the chips between a port and its cable. It has a template for each kind of PHY. To use
// a PHY, copy its template into the port's link parameters, fill in the addresses and the requested settings, and call
// the template's operations.
#pragma once
#include "port/vlink/handle.h"

namespace vlink {

// clang-format off
enum class kind {
    qp21, qp22, qp41, qp423, qp433, qp434, qg51se, null, serdes, xgxs, loomcore, sfx7101, qp31, qp11, qp12,
};
// clang-format on

const vlink_phy_t& template_of(kind phy);

}

extern const vlink_phy_t& vlink_phy_null;
