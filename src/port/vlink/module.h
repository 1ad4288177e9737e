// An SFP+ module: finds its type, checks whether it may be used, and sets the dispersion compensation (EDC) that suits
// it.
#pragma once
#include "port/vlink/eeprom.h"

namespace vlink {

enum edc_mode : uint16_t { edc_linear = 0x22, edc_limiting = 0x44, edc_passive_cable = 0x55, edc_active_cable = 0x66 };

// The QP22's register for its pins. The pins either power the module and report its faults, or they drive LEDs.
inline constexpr reg qp22_pins = pma(0xC80E);
inline constexpr uint32_t qp22_power_on = 0x10, qp22_power_off = 2;

}

void vlink_sfp_power_set(vlink::handle on, bool powered);
vlink::result vlink_sfp_module_wait_ready(vlink::handle on);
vlink::result vlink_sfp_module_type_get(vlink::handle on, vlink::edc_mode& mode); // also sets the PHY's media type
// Fails if the firmware's policy is to use only approved modules, because there is no list of approved modules.
vlink::result vlink_sfp_module_verify(vlink::handle on);
// Powers the module, finds its type, verifies it, and sets its EDC mode. Fails if the type is unknown or the
// verification fails.
vlink::result vlink_sfp_module_detect(vlink::handle on);

void vlink_QP21_limiting_mode_set(vlink::handle on, vlink::edc_mode mode);
void vlink_QP22_edc_mode_set(vlink::handle on, vlink::edc_mode mode);
void vlink_loomcore_edc_mode_set(vlink::handle on, vlink::edc_mode mode);
void vlink_loomcore_tx_pin_set(vlink::handle on, bool off);
