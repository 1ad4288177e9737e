# The PCI Express link and the PCI capabilities of the selected function.
package provide _pcietools 1.0

namespace eval _pcietools {
    variable express 0x10 ;# the id of the PCI Express capability
    variable link_control 0x10 link_status 0x12 link_control_2 0x30

    # Returns the id and the offset of each PCI capability.
    proc capabilities {} {
        set found {}
        for {set at [pcicfg read 0x34 1]} {$at != 0} {set at [pcicfg read [expr {$at + 1}] 1]} {
            if {$at == 0xff} { error [ts_obstacle] }
            if {$at < 0x40 || $at % 4 || $at in [dict values $found] || [llength $found] > 96} {
                error "the list of PCI capabilities is damaged at offset $at"
            }
            lappend found [expr {[pcicfg read $at 1]}] $at
        }
        return $found
    }

    proc link_register {offset} {
        set at [find_cap_offset $::_pcietools::express]
        if {$at == 0} { error "the function has no PCI Express capability" }
        expr {$at + $offset}
    }

    # Fails if neither `device` nor `pci setdut` has chosen a PCI function. Without this check, `pcicfg` would read the
    # host bridge of the computer, and after on_function, `pcicfg` could even write to the host bridge.
    proc need_function {} { if {[pci setdut] eq {0 0 0 0}} { error [ts_obstacle] } }

    # Runs SCRIPT while `pcicfg` works on the PCI function at PLACE.
    proc on_function {place script} {
        set before [pci setdut]
        set selected $::current(DEV)
        pci setdut {*}$place
        try { uplevel 1 $script } finally {
            if {$selected eq "0"} { pci setdut {*}$before } else { device $selected -no_display }
        }
    }

    proc link_generation {} { expr {[pcicfg read [link_register $::_pcietools::link_status] 2] & 0xf} }

    proc modify {offset mask bits} {
        set at [link_register $offset]
        pcicfg write $at [expr {[pcicfg read $at 2] & ~$mask | $bits}] 2
    }

    # Returns the generation that the link was trained for.
    proc target_generation {} {
        on_function [ep_parent] { expr {[pcicfg read [link_register $::_pcietools::link_control_2] 2] & 0xf} }
    }

    # Trains the link again, at GENERATION or below.
    proc train {generation} {
        lassign {0x20 0xf} retrain target
        on_function [ep_parent] {
            modify $::_pcietools::link_control_2 $target $generation
            modify $::_pcietools::link_control $retrain $retrain
        }
        delay_msec 100
    }
}

ts_command find_cap_offset {id} "Return the offset of a PCI capability, or 0 if the function doesn't have it" {
    foreach {found at} [_pcietools::capabilities] {
        if {$found == $id} { return $at }
    }
    return 0
}

# The bridge above the adapter has to start the training, because an adapter can't.
ts_command force_gen_link {{generation 1}} "Retrain the PCI Express link at this generation, until the tool ends" {
    ts_number generation $generation 15
    if {$::current(DEV) eq "0"} { error [ts_obstacle] } ;# at the end of the tool, no link would be restored
    ts_at_end [list _pcietools::train [_pcietools::target_generation]] link
    _pcietools::train $generation
    set reached [_pcietools::link_generation]
    if {$reached != $generation} { error "the link came back as Gen$reached" }
}

ts_command ep_parent {} "Return the domain, bus, device and function of the bridge that the adapter is connected to" {
    lassign {0x060400 0x19} bridge_class secondary_bus
    set adapter [pci setdut]
    _pcietools::need_function
    foreach bridge [pci search -class $bridge_class] {
        set bus [_pcietools::on_function $bridge { expr {[pcicfg read $secondary_bus 1]} }]
        if {[list [lindex $bridge 0] $bus] eq [lrange $adapter 0 1]} { return $bridge }
    }
    error "no bridge leads to bus [lindex $adapter 1]"
}
