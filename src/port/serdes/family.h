// What tells one family of SerDes cores from another, on the side of the PCS and the driver. The operations of
// operations.h go by this record; what is too different for data is a slot of the family's own in its driver table.
#pragma once
#include "port/serdes/driver.h"
#include "port/serdes/operations/speeds.h"

namespace serdes {

struct family {
    const char* name;
    const pmd_family& pmd;
    std::array<uint8_t, 2> models; // by the SerDes id
    uint8_t technology;
    uint32_t (*version)(uint32_t serdes_id);

    uint32_t uc_core_config::*core_option; // the one flag of the core's word that the driver may set
    phyhub_phy_tx_t media_tx;
    uint32_t dfe_taps;
    std::span<const step> after_phy_init = {};

    struct {
        std::span<const speed_rule> rules;     // before those that all families have
        std::span<const rate_exception> rates; // likewise
        bool takes_pll_override = false;
        bool raw_keeps_bypass = false;
        int unknown_raw_rate;
        // The family's own share of a new speed, before the PLL is looked at.
        void (*prepare)(const phy&, const phyhub_phy_inf_config_t&, speed_choice&);
        uint32_t (*pll_multiplier)(const phy&);
        void (*change_pll)(const phy&, uint32_t ref_clock, uint32_t multiplier);
        std::span<const step> before_start = {};
    } speed;

    struct {
        int wide_25g_refusal;        // the FEC of 25G on a port of several lanes
        uint32_t ambiguous_revision; // whose status shows that FEC like the ordinary RS
    } fec;

    struct {
        uint32_t refused_flags;
        uint32_t more_speeds;             // those that it can offer in next pages
        bool rs_fec_at_any_speed = false; // else the base page asks for it only with 100G
        bool partner_always_fec_able = false;
        bool starts_speed_before_off = false;
        uint8_t id_25g, id_25g_short, id_25g_cable; // what a software exchange resolves to
    } an;
};

}
