// Translates a requested interface into the settings of the PCS, the PLL and the microcode, and back.
#pragma once
#include "port/serdes/pmd/micro.h"
#include "port/serdes/records.h"

namespace serdes {

struct family;

// The speed ids of the PCS, named after the data rate and the number of lanes (x2, x4).
// clang-format off
enum speed_id : uint8_t {
    id_10g    = 2,  id_11g    = 6,  id_20g     = 10, id_21g     = 14, id_25g    = 18, id_27g    = 22,
    id_20g_x2 = 26, id_21g_x2 = 30, id_40g_x2  = 34, id_42g_x2  = 38, id_50g_x2 = 50, id_53g_x2 = 54,
    id_40g_x4 = 42, id_42g_x4 = 46, id_50g_x4  = 58, id_53g_x4  = 62, id_100g   = 66, id_106g   = 70,
    id_1g     = 88, id_1g_fast_pll = 96,             id_10g_x4  = 98, id_25g_rs = 114,
    // The results of an autonegotiation in which software exchanges the pages.
    id_25g_cable  = 16, id_25g_backplane  = 17, id_25g_short = 115,
    id_50g_cable  = 48, id_50g_backplane  = 49,
    id_100g_cable = 64, id_100g_backplane = 65,
    // The PCS can report these ids, but no speed_rule chooses them.
    id_10g_cable      = 0,  id_11g_cable      = 4,  id_27g_cable    = 20,  id_40g_x4_cable    = 40, id_106g_cable = 68,
    id_20g_slow_lanes = 72, id_25g_slow_lanes = 80, id_25g_rs_cable = 112, id_25g_short_cable = 113,
    no_speed_id = 255,
};
// clang-format on

struct speed_clocking {
    speed_id id;
    uint8_t osr_mode;
    uint16_t multiplier[2]; // for the reference clocks of 156.25 and 125 MHz
};
// Returns the settings of the PLL for a speed id, or null if none are known for this id.
const speed_clocking* clocking_of(const family& core, uint32_t id);

// The properties of a requested interface that a speed_rule can require or exclude.
enum trait : uint16_t {
    alternative = 1 << 0,
    optical = 1 << 1,
    copper = 1 << 2,
    raw = 1 << 3,
    below_10g = 1 << 4,
    fast_pll = 1 << 5, // the port shares the PLL with ports at 25G
    type_kr = 1 << 6,
    type_xlaui = 1 << 7,
    type_xlaui2 = 1 << 8,
    type_caui = 1 << 9,
};

enum class equalisers : uint8_t { usual, none, first, second, both }; // usual: the first one, except at 1G
enum class medium : uint8_t { as_asked, electrical, backplane };

// A rule that chooses the speed id for a requested interface. The first rule that fits the request is used.
struct speed_rule {
    uint8_t lanes;
    uint32_t mbps; // 0 fits every rate
    uint16_t needs, unless;
    speed_id id;
    equalisers equalise = equalisers::usual;
    medium media = medium::as_asked;
    // If this isn't 0 and the port has exactly `lanes` lanes, it replaces the PLL multiplier of the speed id.
    std::array<uint16_t, 2> multiplier = {};
};

// If the PLL runs with PLL_CODE and the reference clock REF_CLOCK, the speed ids from FIRST_ID to LAST_ID stand for the
// data rate MBPS instead of their usual one. The value `any` fits every clock or code.
struct rate_exception {
    static constexpr uint8_t any = 255;
    uint8_t first_id, last_id, ref_clock, pll_code;
    uint32_t mbps;
};

struct speed_choice {
    speed_id id;
    uint32_t multiplier, osr_mode;
    uc_lane_config lane;
};

// Chooses the speed id, the setting of the PLL and the lanes' configuration for a requested interface. LANE is the
// present configuration of the lanes. For a raw interface, the caller must choose the setting of the PLL itself.
speed_choice choose_speed(const family& core, const phyhub_phy_inf_config_t& config, uint32_t lane_count,
                          const uc_lane_config& lane);

struct interface_rate {
    uint32_t type, mbps;
};
interface_rate speed_id_to_interface(const family& core, uint32_t id, uint32_t ref_clock, uint32_t pll_code);

uint32_t media_code(medium media, uint32_t modes); // from an interface's modes to uc_lane_config::media
uint32_t media_mode(const uc_lane_config& lane);   // from uc_lane_config::media to an interface's mode

uint32_t vco_mhz(uint32_t ref_clock, uint32_t multiplier);
std::optional<phyhub_pll_override_t::setting> pll_override_lookup(const phyhub_pll_override_t& table, uint32_t lane,
                                                                  uint16_t key);

}
