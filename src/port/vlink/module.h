// Sets up the SFP+ module that is plugged into a port: reads the module's type from its EEPROM, checks whether the
// module may be used, and sets the dispersion compensation (EDC) that suits it.
#pragma once
#include "port/vlink/eeprom.h"

namespace vlink {

enum edc_mode : uint16_t { edc_linear = 0x22, edc_limiting = 0x44, edc_passive_cable = 0x55, edc_active_cable = 0x66 };

// The QP22's register for its general-purpose pins. On some boards, the pins switch the module's power and report its
// faults. On others, they drive LEDs.
inline constexpr reg qp22_pins = pma(0xC80E);
inline constexpr uint32_t qp22_power_on = 0x10, qp22_power_off = 2;

}

void vlink_sfp_power_set(vlink::handle on, bool powered);
vlink::result vlink_sfp_module_wait_ready(vlink::handle on);
vlink::result vlink_sfp_module_type_get(vlink::handle on, vlink::edc_mode& mode); // also sets the PHY's media type
// Checks whether the module may be used. This succeeds only if the firmware's policy is to accept every module. With
// any other policy it fails, because the tool has no list of approved modules.
vlink::result vlink_sfp_module_verify(vlink::handle on);
// Call this when a module has been plugged in. Switches on the module's power, reads its type, checks whether the
// module may be used, and sets its EDC mode. Fails if the type is unknown or if the module may not be used.
vlink::result vlink_sfp_module_detect(vlink::handle on);

void vlink_QP21_limiting_mode_set(vlink::handle on, vlink::edc_mode mode);
void vlink_QP22_edc_mode_set(vlink::handle on, vlink::edc_mode mode);
void vlink_loomcore_edc_mode_set(vlink::handle on, vlink::edc_mode mode);
void vlink_loomcore_tx_pin_set(vlink::handle on, bool off);
