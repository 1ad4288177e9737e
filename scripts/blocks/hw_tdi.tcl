# The transmit input: shows and sets how each ring passes its arbiters and rate limiters. The command `cdbg tdi` shows
# all rings at once.
namespace eval _tdi {
    variable tables {channel arb_input  queue ring_q  completion cmp_map  limiter rr_rl_mode  owner vf_map}
    variable modes {off 0 active 1 blocked 2}

    # For each level: the name of its registers, and the number of its last entry.
    variable levels {
        ring {ring_rl 339}  s3_min {s3_rl_min 143}  s3_max {s3_rl_max 143}  s3_wfq {s3_wfq 699}
        s2_max {s2_rl 1}    s2_wfq {s2_wfq 143}     s1_wfq {s1_wfq 1}
    }
    variable fields {credit 0 weight 1 enable 2 default 4 max 5 usage 6}

    proc address {ring name} {
        set ring [ts_number ring $ring [expr {$::_hwdbg::transmit_rings - 1}]]
        ts_element $::TDI([ts_choice setting $name $::_tdi::tables]) $ring
    }

    # Only rate limiters have the field `usage`.
    proc fields_of {level} {
        expr {[string match *_wfq $level] ? [dict remove $::_tdi::fields usage] : $::_tdi::fields}
    }

    # Selects a field, and returns the addresses of the two registers that then show its value.
    proc select {level entry field} {
        lassign [ts_choice level $level $::_tdi::levels] window last
        reg write $::TDI(${window}_channel) [ts_number entry $entry $last]
        reg write $::TDI(${window}_reg_select) [ts_choice field $field [fields_of $level]]
        lmap word {0 1} { ts_element $::TDI(${window}_counter_data) $word }
    }
}

ts_command get_ring_info {ring} "Return the transmit input's settings for a ring" {
    dict map {name -} $_tdi::tables { reg read [_tdi::address $ring $name] }
}

ts_command set_ring_info {ring setting value} "Change one of the settings that get_ring_info returns" {
    ts_change [_tdi::address $ring $setting] [ts_number value $value]
}

ts_command map_ring2chnl {ring channel} "Connect a transmit ring to an input of the arbiter" {
    set_ring_info $ring channel $channel
}

ts_command dump_tdi_ring_info {} "Show the transmit input's settings for all enabled rings" {
    for {set ring 0} {$ring < $_hwdbg::transmit_rings} {incr ring} {
        if {[dict get [_hwdbg::ring_state tx $ring] enabled]} { puts "ring $ring: [get_ring_info $ring]" }
    }
}

ts_command get_rl_mode {ring} "Return the state of a ring's rate limiter: off, active or blocked" {
    lindex [list {*}[dict keys $_tdi::modes] invalid] [expr {[reg read [_tdi::address $ring limiter]] & 3}]
}

ts_command set_rl_mode {ring mode} "Set a ring's rate limiter off, active or blocked" {
    set_ring_info $ring limiter [ts_choice mode $mode $_tdi::modes]
}

ts_command dump_rl_mode {} "Show the rings whose rate limiters aren't off" {
    for {set ring 0} {$ring < $_hwdbg::transmit_rings} {incr ring} {
        if {[get_rl_mode $ring] ne "off"} { puts "ring $ring: [get_rl_mode $ring]" }
    }
}

ts_command get_arbiter_info {level entry} "Return an entry of a rate limiter or an arbiter of the transmit input" {
    dict map {field -} [_tdi::fields_of $level] {
        lassign [_tdi::select $level $entry $field] low high
        format 0x%llx [expr {[reg read $low] | [reg read $high] << 32}]
    }
}

ts_command set_arbiter_info {level entry field value} "Change one of the fields that get_arbiter_info returns" {
    ts_number value $value 0x1ffffffff
    lassign [_tdi::select $level $entry $field] low high
    set before [expr {[reg read $low] | [reg read $high] << 32}]
    ts_at_end [list set_arbiter_info $level $entry $field $before] [list $level $entry $field]
    reg write $low [expr {$value & 0xffffffff}]
    ts_write $high [expr {$value >> 32}]
}

ts_command l2pkt_flush {} "Discard the received frames, and return their number" { l2pkt_rxflush }

# Measure how fast frames pass, with the drivers that are loaded. The rate limits above apply to these frames.
namespace eval _tdi {
    proc mbps {burst} { format %.1f [expr {8e-6 * [::_l2utils::received_per_second $burst 3]}] }
}

ts_command get_thruput {} "Return the rate in Mbit/s at which frames of 1518 bytes are looped back" {
    _tdi::mbps [_l2utils::burst eval 1518]
}

ts_command get_thruput_mp {} "Return the rate in Mbit/s that arrives if all functions send frames of 1518 bytes" {
    _tdi::mbps [_l2utils::burst_from_all 1518]
}

ts_suite thruput_test {} "Sends 1000 frames of 64 to 1518 bytes in a burst. None may get lost." {
    _l2utils::check_burst [_l2utils::burst eval 64 1518]
}

ts_suite thruput_test_mp {} "Sends 1000 frames from all functions at once. Each function must receive as many frames." {
    _l2utils::check_burst [_l2utils::burst_from_all 64 1518]
}
