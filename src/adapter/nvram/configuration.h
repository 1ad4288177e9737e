// Where the simulated board finds values in the NVRAM's configuration blocks, as byte offsets. There is one shared
// block for the board, and one block for each port and function.
#pragma once
#include <cstdint>

namespace adapter {

// clang-format off
namespace in_shared   { inline constexpr uint32_t ports = 132, port_mode = 184, lane_maps = 188, polarity = 192; }
namespace in_port     { inline constexpr uint32_t ids = 140, speeds = 160, phy_type = 176, phy_address = 177,
                                                  serdes = 180, pins = 200, second_phy_type = 208; }
namespace in_function { inline constexpr uint32_t mac_high = 132, mac_low = 136, device_id = 140; }
// clang-format on

}
