# Frames through the selected function, for the traffic tests and for the bench.
package provide _l2utils 1.0

namespace eval _l2utils {
    variable patience_ms 100 ;# for a frame that is on its way

    proc need_idle_driver {} {
        if {$::current(DRV_STATE) ne "SETUP"} { ts_skip "a driver is loaded: \"driver unload\" first" }
    }

    # For a suite: runs SCRIPT with a driver of its own, loaded by the firmware (HWRM on) or by the tool (off).
    proc with_driver {hwrm medium script} {
        if {[string match QJ_* $::current(CHIP_CFG)]} { ts_skip "the driver has no rings on this chip" }
        need_idle_driver
        if {[ts_arg_exists -link_speed]} { lmdev set_speed [ts_arg_value -link_speed] }
        set hwrm_before [lmdev hwrm]
        lmdev hwrm $hwrm
        try {
            load_drv $medium
            try { uplevel 1 $script } finally { chip_unload }
        } finally {
            lmdev hwrm $hwrm_before
            if {[ts_arg_exists -link_speed]} { lmdev set_speed AUTONEG } ;# a load that failed has left it
        }
    }

    proc spec {attributes} {
        set spec [l2spec gen]
        if {$attributes ne {}} { l2spec update $spec $attributes }
        return $spec
    }

    proc bytes_of {packet} {
        set bytes {}
        for {set i 0} {$i < [l2pkt length $packet]} {incr i} { lappend bytes [l2pkt index $packet $i] }
        return $bytes
    }
}

ts_command chip_load {} "Load the driver, unless it is loaded" { if {$::current(DRV_STATE) eq "SETUP"} { driver load } }
ts_command chip_unload {} "Unload the driver, if it is loaded" {
    if {$::current(DRV_STATE) ne "SETUP"} { driver unload }
}

ts_command load_drv {{medium HW_DEFAULT}} "Load the driver anew, with a medium of `lmdev set_medium`" {
    chip_unload
    lmdev set_medium $medium
    try { driver load } on error {- options} {
        lmdev set_medium HW_DEFAULT ;# no unload follows that would open the loop
        return -options $options "the driver doesn't load"
    }
}

ts_command is_linkup {} "Answer 1 when the port has a link, else 0" { expr {[lindex [driver link_state] end] eq "UP"} }
ts_command is_linkdown {} "Answer 1 when the port has no link, else 0" { expr {![is_linkup]} }

ts_command gen_pkt {args} "Answer the packets of a spec with these attributes and values" {
    l2pkt gen [_l2utils::spec $args]
}

ts_command gen_raw_pkt {bytes} "Answer a packet that holds this list of bytes, padded to 60" {
    while {[llength $bytes] < 60} { lappend bytes 0 }
    set packet [lindex [gen_pkt maxPktLen [expr {[llength $bytes] + 4}]] 0] ;# a spec counts the CRC
    set at -1
    l2pkt modify $packet [lmap byte $bytes { list [incr at] $byte }]
    return $packet
}

ts_command l2pkt_compare {first second} "Answer 0 when two packets hold the same bytes, else 1" {
    expr {[_l2utils::bytes_of $first] ne [_l2utils::bytes_of $second]}
}

ts_command compare_pkts {firsts seconds} "Answer in how many places two lists of packets differ" {
    set differing 0
    foreach first $firsts second $seconds {
        if {[incr place] > min([llength $firsts], [llength $seconds]) || [l2pkt_compare $first $second]} {
            incr differing
        }
    }
    return $differing
}

ts_command l2pkt_rxflush {} "Drop the frames that have arrived, and answer their number" {
    driver poll
    llength [l2pkt receive 1000000]
}

ts_command l2pkt_rxflush_all {} "Drop the frames of all functions that have a driver, and answer their number" {
    set count 0
    ts_on_each_device { if {$::current(DRV_STATE) eq "RUNNING"} { incr count [l2pkt_rxflush] } }
    return $count
}

ts_command l2pkt_loop {packets} "Send packets, and answer those that come back" {
    l2pkt send $packets
    set back {}
    for {set ms 0} {$ms < $_l2utils::patience_ms && [llength $back] < [llength $packets]} {incr ms} {
        delay_msec 1
        driver poll
        lappend back {*}[l2pkt receive 1000000]
    }
    return $back
}

ts_command insert_colons {address} "Answer a MAC address with colons" {
    join [regexp -all -inline {..} [remove_colons $address]] :
}

ts_command remove_colons {address} "Answer a MAC address without colons" { string map {: {}} $address }
