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

proc chip_load {} { if {$::current(DRV_STATE) eq "SETUP"} { driver load } }
proc chip_unload {} { if {$::current(DRV_STATE) ne "SETUP"} { driver unload } }

proc load_drv {{medium HW_DEFAULT}} {
    chip_unload
    lmdev set_medium $medium
    try { driver load } on error {- options} {
        lmdev set_medium HW_DEFAULT ;# no unload follows that would open the loop
        return -options $options "the driver doesn't load"
    }
}

proc is_linkup {} { expr {[lindex [driver link_state] end] eq "UP"} }
proc is_linkdown {} { expr {![is_linkup]} }

proc gen_pkt {args} { l2pkt gen [_l2utils::spec $args] }

proc gen_raw_pkt {bytes} {
    while {[llength $bytes] < 60} { lappend bytes 0 }
    set packet [lindex [gen_pkt maxPktLen [expr {[llength $bytes] + 4}]] 0] ;# a spec counts the CRC
    set at -1
    l2pkt modify $packet [lmap byte $bytes { list [incr at] $byte }]
    return $packet
}

proc l2pkt_compare {first second} { expr {[_l2utils::bytes_of $first] ne [_l2utils::bytes_of $second]} }

proc compare_pkts {firsts seconds} {
    set differing 0
    foreach first $firsts second $seconds {
        if {[incr place] > min([llength $firsts], [llength $seconds]) || [l2pkt_compare $first $second]} { incr differing }
    }
    return $differing
}

proc l2pkt_rxflush {} {
    driver poll
    llength [l2pkt receive 1000000]
}

proc l2pkt_loop {packets} {
    l2pkt send $packets
    set back {}
    for {set ms 0} {$ms < $_l2utils::patience_ms && [llength $back] < [llength $packets]} {incr ms} {
        delay_msec 1
        driver poll
        lappend back {*}[l2pkt receive 1000000]
    }
    return $back
}

proc insert_colons {address} { join [regexp -all -inline {..} [remove_colons $address]] : }
proc remove_colons {address} { string map {: {}} $address }

ts_help {
    chip_load      {}                    {Loads the driver, unless it is loaded.}
    chip_unload    {}                    {Unloads the driver, if it is loaded.}
    load_drv       {[MEDIUM]}            {Loads the driver anew, with a medium of "lmdev set_medium".}
    is_linkup      {}                    {1 when the port has a link, else 0.}
    is_linkdown    {}                    {1 when the port has no link, else 0.}
    gen_pkt        {[ATTRIBUTE VALUE]..} {The packets of a spec with these attributes.}
    gen_raw_pkt    BYTES                 {A packet that holds this list of bytes, padded to 60.}
    l2pkt_compare  {PACKET PACKET}       {0 when two packets hold the same bytes, else 1.}
    compare_pkts   {PACKETS PACKETS}     {In how many places two lists of packets differ.}
    l2pkt_rxflush  {}                    {Drops the frames that have arrived, and tells their number.}
    l2pkt_loop     PACKETS               {Sends packets, and answers those that come back.}
    insert_colons  ADDRESS               {A MAC address with colons.}
    remove_colons  ADDRESS               {A MAC address without colons.}
}
