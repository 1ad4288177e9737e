# The protection rules, which decide who may access which registers. The chip stores the masks of the rules inverted.
package provide _grcp 1.0

namespace eval _grcp {
    variable last_rule 127

    proc registers {rule} {
        ts_number rule $rule $::_grcp::last_rule
        lmap table {set_addr mask_addr set_ctrl mask_ctrl} { ts_element $::GRC(prot_rule_$table) $rule }
    }
}

ts_command set_rule {rule address address_mask control control_mask} \
    "Set an address protection rule; a mask has the bits that are compared" {
    set values [list [ts_number address $address] [expr {~[ts_number mask $address_mask] & 0xffffffff}] \
                    [ts_number control $control 0xffff] [expr {~[ts_number mask $control_mask 0xffff] & 0xffff}]]
    foreach register [_grcp::registers $rule] value $values { ts_change $register $value }
}

ts_command show_rule {rule} "Show an address protection rule; `cdbg all` shows all, under prot" {
    lassign [lmap register [_grcp::registers $rule] { reg read $register }] address address_mask control control_mask
    puts [format "rule %d: address %08x/%08x control %04x/%04x" $rule $address [expr {~$address_mask & 0xffffffff}] \
              $control [expr {~$control_mask & 0xffff}]]
}
