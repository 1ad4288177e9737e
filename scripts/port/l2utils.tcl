# Sends and receives frames through the selected function, for the traffic tests and for the shell.
package provide _l2utils 1.0

namespace eval _l2utils {
    variable patience_ms 100 ;# how long to wait for a frame
    variable all 1000000     ;# as the count of `l2pkt receive`: all frames

    proc need_idle_driver {} {
        ts_need_pci
        if {$::current(DRV_STATE) eq "UNLOADED"} { ts_skip [ts_obstacle] }
        if {$::current(DRV_STATE) ne "SETUP"} { ts_skip "a driver is loaded: \"driver unload\" first" }
    }

    proc need_running_driver {} {
        if {$::current(DRV_STATE) eq "RUNNING"} return
        ts_need_device
        if {[is_vf]} {
            error "device $::current(DEV) has no running driver: \"load_drv\" first. For a loop, the device itself needs\
                   \"load_drv XMAC_LB\" before that"
        }
        error "device $::current(DEV) has no running driver: \"load_drv\" first, or \"load_drv XMAC_LB\" for a loop"
    }

    # For a suite: loads a driver, runs SCRIPT, and unloads the driver. If HWRM is `on`, the port is brought up through
    # the firmware; otherwise the tool does it itself.
    proc with_driver {hwrm medium script} {
        if {[IS_QJ] && !$hwrm} { ts_skip "this test sends frames without the firmware, and this chip can't do that" }
        if {[is_vf] && $hwrm} {
            ts_skip "the firmware can't start virtual functions: select the physical function first"
        }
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

    proc bytes_of {packet {first 0} {end {}}} {
        if {$end eq {}} { set end [l2pkt length $packet] }
        set bytes {}
        for {set i $first} {$i < $end} {incr i} { lappend bytes [l2pkt index $packet $i] }
        return $bytes
    }

    # Returns the places and the bytes of the MAC addresses that all PACKETS share, so that a test can recognise its own
    # frames. The broadcast address isn't used, because others send to it too. It is enough to compare two packets,
    # because an address is either the same in all packets or random in each.
    proc marks_of {packets} {
        set marks {}
        set packets [list [lindex $packets 0] [lindex $packets end]]
        foreach place {0 6} {
            set addresses [lsort -unique [lmap packet $packets { bytes_of $packet $place [expr {$place + 6}] }]]
            if {[llength $addresses] > 1 || [lsort -unique [lindex $addresses 0]] eq "0xff"} continue
            lappend marks $place {*}$addresses
        }
        return $marks
    }

    proc has_bytes {packet place bytes} {
        foreach byte $bytes {
            if {[l2pkt index $packet $place] ne $byte} { return 0 }
            incr place
        }
        return 1
    }

    # Whether PACKET has one of the addresses in MARKS. The firmware's LLDP frames don't count. They have the port's own
    # source address, and are sent to the multicast address of the nearest bridge.
    proc has_mark {marks packet} {
        foreach {place address} $marks {
            if {![has_bytes $packet $place $address]} continue
            return [expr {$place == 0 || ![has_bytes $packet 0 {0x01 0x80 0xc2 0x00 0x00}]}]
        }
        return 0
    }

    # Waits until COUNT frames have arrived, or until the time is up, and returns them. If MARKS are given, frames
    # without such an address are left out, because the port also receives frames of the firmware and of the management
    # controller.
    proc await {count {marks {}}} {
        set frames {}
        for {set ms 0} {$ms < $::_l2utils::patience_ms && [llength $frames] < $count} {incr ms} {
            delay_msec 1
            driver poll
            foreach frame [l2pkt receive $::_l2utils::all] {
                if {$marks eq {} || [has_mark $marks $frame]} { lappend frames $frame }
            }
        }
        return $frames
    }

    # For a suite: sends PACKETS, and returns those that come back.
    proc loop {packets} {
        l2pkt send $packets
        await [llength $packets] [marks_of $packets]
    }

    # Returns the MAC address of the loaded driver. The device is selected again first, because ::current may still have
    # the address from before the load.
    proc own_address {} {
        device $::current(DEV) -no_display
        insert_colons $::current(MAC_ADDR)
    }

    # For a suite: checks that FRAMES are the COUNT frames that SPEC describes, and returns whether they are. Each error
    # message begins with HEAD.
    proc check_frames {head spec frames count} {
        if {![ts_check {[llength $frames] == $count} "$head[llength $frames] of $count frames came back"]} { return 0 }
        foreach frame $frames {
            set wrong [join [lmap {field difference} [l2pkt check $spec $frame] {
                string cat $field " (" $difference ")"
            }] {, }]
            if {![ts_check {$wrong eq {}} "${head}frame [incr number] came back with a wrong $wrong"]} { return 0 }
        }
        return 1
    }
}

ts_command chip_load {} "Load the driver, unless it is loaded" {
    if {$::current(DRV_STATE) ni {INITIALIZED RUNNING}} { driver load }
}
ts_command chip_unload {} "Unload the driver, if it is loaded" {
    if {$::current(DRV_STATE) ni {SETUP UNLOADED}} { driver unload }
}

ts_command load_drv {{medium {}}} "Reload the driver. If a medium of `lmdev set_medium` is given, use it" {
    # If the firmware has restarted in the meantime, it refuses to free the driver's rings, and the unload fails. The
    # driver can be loaded again nevertheless. If it can't, the load says why.
    catch chip_unload
    if {$medium ne {}} { lmdev set_medium $medium }
    try { driver load } on error {reason options} {
        if {$medium ne {}} {
            # Otherwise a loopback would stay set, because no unload follows. HW_DEFAULT also sets the speed.
            lmdev set_medium HW_DEFAULT
            lmdev set_speed AUTONEG
        }
        return -options $options [string trimright "the driver can't be loaded: $reason" {: }]
    }
}

ts_command set_host_lb {} "Load the driver if it isn't loaded, and let it send back each frame that it receives" {
    chip_load
    _l2utils::host_loopback 1
}
ts_command remove_host_lb {} \
    "Let the driver keep the received frames instead of sending them back" { _l2utils::host_loopback 0 }

ts_command is_linkup {} "Return 1 if the port has a link, else 0" { expr {[lindex [driver link_state] end] eq "UP"} }
ts_command is_linkdown {} "Return 1 if the port has no link, else 0" { expr {![is_linkup]} }

ts_command gen_pkt {args} "Return the packets of a spec with these attributes and values" {
    l2pkt gen [_l2utils::spec $args]
}

ts_command gen_raw_pkt {bytes} "Return a packet that contains this list of bytes, padded to 60 bytes" {
    while {[llength $bytes] < 60} { lappend bytes 0 }
    set packet [lindex [gen_pkt maxPktLen [expr {[llength $bytes] + 4}]] 0] ;# the length in a spec includes the CRC
    set at -1
    l2pkt modify $packet [lmap byte $bytes { list [incr at] $byte }]
    return $packet
}

ts_command l2pkt_split {packets args} "Cut packets into pieces, as `l2pkt split` does" { l2pkt split $packets {*}$args }

ts_command l2pkt_compare {first second} "Return 0 if two packets contain the same bytes, else 1" {
    expr {[_l2utils::bytes_of $first] ne [_l2utils::bytes_of $second]}
}

ts_command compare_pkts {firsts seconds} "Return in how many places two lists of packets differ" {
    set differing 0
    foreach first $firsts second $seconds {
        if {[incr place] > min([llength $firsts], [llength $seconds]) || [l2pkt_compare $first $second]} {
            incr differing
        }
    }
    return $differing
}

ts_command l2pkt_rxflush {} "Discard the received frames, and return their number" {
    driver poll
    llength [l2pkt receive $_l2utils::all]
}

ts_command l2pkt_rxflush_all {} \
    "Discard the received frames of all functions that have a driver, and return their number" {
    set count 0
    ts_on_each_device { if {$::current(DRV_STATE) eq "RUNNING"} { incr count [l2pkt_rxflush] } }
    return $count
}

ts_command l2pkt_loop {packets} "Send packets, and return those that are received" {
    _l2utils::need_running_driver
    l2pkt_rxflush
    l2pkt send $packets
    _l2utils::await [llength $packets]
}

# These suites use the driver that is loaded. If a cable connects two ports, tx_test can run on one and rx_test on the
# other.
ts_suite tx_test {-- {ATTRIBUTE VALUE ...}} "Sends the frames of a spec. The adapter must complete all of them." {
    _l2utils::need_running_driver
    driver poll
    set room [driver txavail $::current(TX_RING_ID)]
    l2pkt send [gen_pkt {*}[ts_words]]
    delay_msec $_l2utils::patience_ms
    driver poll
    ts_check {[driver txavail $::current(TX_RING_ID)] >= $room} "the adapter doesn't complete all frames"
}

ts_suite rx_test {-- {ATTRIBUTE VALUE ...}} "Takes the frames that arrive, and checks them against a spec.
Among others' frames it knows them by their addresses, so one must be no broadcast and not random." {
    _l2utils::need_running_driver
    set wanted [gen_pkt {*}[ts_words]]
    # The frames are made twice. Random addresses then differ between the two, and aren't used to recognise frames.
    set marks [_l2utils::marks_of [concat $wanted [gen_pkt {*}[ts_words]]]]
    set frames [_l2utils::await [llength $wanted] $marks]
    _l2utils::check_frames {} [_l2utils::spec [ts_words]] $frames [llength $wanted]
}

ts_suite raw_test {-- {BYTE ...}} "Sends a frame of these bytes. It must be received unchanged." {
    if {[ts_words] eq {}} { ts_skip "no bytes to send were given" }
    _l2utils::need_running_driver
    set sent [list [gen_raw_pkt [ts_words]]]
    ts_check {[compare_pkts $sent [_l2utils::loop $sent]] == 0} "the frame isn't received as it was sent"
}

# A test of all ports at once. The ports are connected by cables, or have loopback plugs. The source address of a frame
# shows which port has sent it.
ts_command mpstress_prep {} \
    "Load the drivers of all ports through the firmware (lmdev hwrm on), and wait for their links" {
    lmdev hwrm on
    ts_on_each_device { load_drv HW_DEFAULT }
    set last_ms [expr {[clock milliseconds] + 12000}]
    ts_on_each_device {
        while {[is_linkdown]} {
            if {[clock milliseconds] >= $last_ms} { error "port $::current(PORT_ID) has no link" }
            delay_msec 10
        }
    }
}

ts_command mpstress_update_mac {spec} "Make the selected port the source of a spec's frames" {
    l2spec update $spec [list macSA [insert_colons $::current(MAC_ADDR)]]
}

namespace eval _l2utils {
    # Returns the spec of the port that has sent FRAME. SPECS has one for each MAC address.
    proc spec_of_sender {specs frame} {
        set source [string map {- {}} [string trim [dict get [l2pkt dump $frame] macSA]]]
        if {[dict exists $specs $source]} { return [dict get $specs $source] }
        error "a frame came from $source, which is none of the ports"
    }
}

ts_suite l2pkt_mpstress {-count FRAMES} \
    "Sends frames (default: 1000) from all ports at once. Each must receive one port's. Run mpstress_prep first." {
    set longest_run 64
    set left [ts_number count [ts_arg_value -count 1000] 10000000]
    ts_on_each_device {
        _l2utils::need_running_driver
        l2pkt_rxflush
        set spec [_l2utils::spec {pktLenMode increment:23 minPktLen 64 maxPktLen 1518}]
        mpstress_update_mac $spec
        dict set specs $::current(MAC_ADDR) $spec
        lappend marks {*}[_l2utils::marks_of [l2pkt gen $spec]]
    }
    for {} {$left > 0} {incr left -$count} {
        set count [expr {min($left, $longest_run)}]
        ts_on_each_device {
            set spec [dict get $specs $::current(MAC_ADDR)]
            l2spec update $spec [list pktCnt $count]
            l2pkt send [l2pkt gen $spec]
        }
        ts_on_each_device {
            set frames [_l2utils::await $count $marks]
            if {$frames ne {}} { set spec [_l2utils::spec_of_sender $specs [lindex $frames 0]] }
            if {![_l2utils::check_frames "port $::current(PORT_ID): " $spec $frames $count]} { set left $count }
        }
    }
}

# Measures bursts of frames. EACH is `eval` for the selected function, or ts_on_each_device for all functions at once.
namespace eval _l2utils {
    # Sends a burst. Returns how many seconds it took, and for each function its number and the result of `blast count`.
    proc burst {each args} {
        lassign {20 50 {}} rounds frames started ;# a port has receive buffers for so many frames while it isn't polled
        try {
            {*}$each {
                need_running_driver
                l2pkt_rxflush
                blast start {*}$args
                lappend started $::current(DEV)
            }
            set begin [clock microseconds]
            time { {*}$each { time { driver poll } $frames } } $rounds
            set seconds [expr {([clock microseconds] - $begin) / 1e6}]
            {*}$each { blast stop }
            {*}$each { lappend counts $::current(DEV) [blast count] }
        } finally {
            {*}$each { if {$::current(DEV) in $started} { catch { blast stop } } }
        }
        return [list $seconds $counts]
    }

    # Sends a burst from all ports. The background poll is off meanwhile: it would let a port send to another one that
    # has stopped already.
    proc burst_from_all {args} {
        set polled [driver bgpoll]
        driver bgpoll 0
        try { burst ts_on_each_device {*}$args } finally { driver bgpoll $polled }
    }

    # Returns how many frames (WHAT is 2) or bytes (WHAT is 3) arrived in a second.
    proc received_per_second {burst what} {
        lassign $burst seconds counts
        foreach {device count} $counts { incr sum [lindex $count $what] }
        expr {$sum / $seconds}
    }

    # For a suite: checks a burst from all ports. All ports send the same number of frames, so each port must receive
    # that number, whoever has sent them.
    proc check_burst {burst} {
        foreach {device count} [lindex $burst 1] {
            lassign $count sent - received
            ts_check {$sent > 0 && $received >= $sent} "device $device: $received of $sent frames arrived"
        }
    }
}

ts_command blast_rate {} "Return how many frames of 64 bytes are looped back in a second" {
    expr {round([_l2utils::received_per_second [_l2utils::burst eval 64] 2])}
}

ts_command insert_colons {address} "Return a MAC address with colons" {
    if {![regexp {^[[:xdigit:]]{2}(:?[[:xdigit:]]{2}){5}$} $address]} { error "bad address \"$address\"" }
    join [regexp -all -inline {..} [remove_colons $address]] :
}

ts_command remove_colons {address} "Return a MAC address without colons" { string map {: {}} $address }
