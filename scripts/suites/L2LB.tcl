# The loopback tests. The port is brought up through the firmware, because only the firmware can loop frames at the PHY,
# and it can do so on every chip.
package provide _l2test 1.0

namespace eval _l2test {
    # The medium of `load_drv` for each loopback. The names are misleading. For XGXS_LB, and even for EXT_LB, the driver
    # requests a loopback in the PHY. For PHY_LB it also requests one in the MAC, which frames reach first.
    variable media {mac PHY_LB  phy XGXS_LB  plug HW_DEFAULT}

    # Groups of frames, each small enough for the transmit ring. The lengths include the CRC.
    variable runs {
        {every short length} {pktCnt 100 pktLenMode increment minPktLen 64 maxPktLen 163}
        {lengths up to 1518} {pktCnt 64 pktLenMode increment:23 minPktLen 69 maxPktLen 1518}
        {alternating bits}   {pktCnt 16 maxPktLen 1518 payloadPttn aa55}
        {their opposite}     {pktCnt 16 maxPktLen 1518 payloadPttn 55aa}
        {TCP checksums}      {pktCnt 32 pktLenMode increment:45 minPktLen 74 maxPktLen 1518 l3Type ip
                              ipChksumGen hardware tcpChksumGen hardware}
    }

    # Returns whether all frames came back as they were sent.
    proc check_run {title attributes} {
        set spec [::_l2utils::spec $attributes]
        set sent [l2pkt gen $spec]
        ::_l2utils::check_frames "$title: " $spec [::_l2utils::loop $sent] [llength $sent]
    }

    # Waits until frames come back, and returns whether they do. The link may need some time, and frames that are sent
    # before it is up are lost.
    proc await_loop {{attributes {}}} {
        set patience_s 12
        set last_ms [expr {[clock milliseconds] + 1000 * $patience_s}]
        while {[clock milliseconds] < $last_ms} {
            if {[::_l2utils::loop [gen_pkt {*}$attributes]] ne {}} {
                delay_msec $::_l2utils::patience_ms ;# wait for frames that are late
                l2pkt_rxflush
                return 1
            }
        }
        ts_check 0 "no frame came back within $patience_s s: the port has no link, or nothing loops it"
    }

    # Checks one group of frames after the other, up to the first that fails, because the others would fail in the same
    # way. Returns whether all have passed.
    proc check_each {runs {attributes {}}} {
        foreach {title run} $runs { if {![check_run $title [concat $run $attributes]]} { return 0 } }
        return 1
    }

    proc check_runs {loop runs {attributes {}}} {
        variable media
        ::_l2utils::with_driver on [dict get $media $loop] {
            l2pkt_rxflush
            set attributes [concat [list macDA [::_l2utils::own_address]] $attributes]
            if {![await_loop $attributes]} return
            check_each $runs $attributes
        }
    }

    proc check_traffic {loop {attributes {}}} { check_runs $loop $::_l2test::runs $attributes }

    # Returns a list like `runs`. Its groups have COUNT frames in total.
    proc counted_runs {count} {
        lassign {64 23} longest_run step
        set runs {}
        for {set done 0} {$done < $count} {incr done $longest_run} {
            set shortest [expr {64 + $done / $longest_run % $step}]
            lappend runs "from frame [expr {$done + 1}] on" [list pktCnt [expr {min($longest_run, $count - $done)}] \
                pktLenMode increment:$step minPktLen $shortest maxPktLen 1518]
        }
        return $runs
    }

    proc numbered_test {loop} {
        if {![::_ts::is_among 3 [ts_arg_value -case 3]] || ![::_ts::is_among 1 [ts_arg_value -subcase 1]]} {
            ts_skip "only case 3, subcase 1 exists"
        }
        check_traffic $loop
    }

    # The option -poll has no effect, because the rings are always polled.
    variable options {-case 3 -subcase 1 -poll {} -link_speed SPEED}
    ts_suite maclb_test $options "Loops frames at the MAC, and checks each." { numbered_test mac }
    ts_suite phylb_test $options "Loops frames at the PHY, and checks each." { numbered_test phy }
    ts_suite extlb_test $options "Loops frames through a plug in the port, and checks each." { numbered_test plug }
    unset options

    ts_suite extlb {-link_speed SPEED -- MAC} "Loops frames to an address, by default the port's own, through a plug." {
        lassign [ts_words] address
        check_traffic plug [expr {$address eq {} ? {} : [list macDA [insert_colons $address]]}]
    }

    proc on_others {own script} { ts_on_each_device { if {$::current(DEV) != $own} $script } }

    # Runs SCRIPT while the drivers of all functions except OWN send back each frame that they receive.
    proc with_others_returning {own script} {
        # Another device that can't be used may belong to a faulty board beside the tested one. So it doesn't stop the
        # test.
        set usable 0
        ts_on_each_device {
            if {$::current(DRV_STATE) eq "UNLOADED" && $::current(DEV) != $own} continue
            ::_l2utils::need_idle_driver
            incr usable
        }
        if {$usable < 2} { ts_skip "this test needs a second port that works" }
        lassign [list [lmdev hwrm] [driver bgpoll]] hwrm_before polled_before
        try {
            lmdev hwrm on
            on_others $own {
                try { ts_need_device; load_drv HW_DEFAULT; set_host_lb } on error {reason} {
                    ts_remark "Device $::current(DEV) sends no frames back: $reason"
                }
            }
            driver bgpoll 1
            uplevel 1 $script
        } finally {
            driver bgpoll $polled_before
            catch unload_all_drv ;# with_driver checks that the driver of the tested device can be unloaded
            lmdev hwrm $hwrm_before
        }
    }

    ts_suite hostlb_test {-link_speed SPEED} \
        "Sends frames over a cable to another port, whose driver sends them back, and checks each." {
        set own $::current(DEV)
        with_others_returning $own {
            ::_l2utils::with_driver on HW_DEFAULT {
                if {![await_loop] || ![check_each $::_l2test::runs]} return
                on_others $own remove_host_lb
                ts_check {[::_l2utils::loop [gen_pkt]] eq {}} \
                    "frames come back even without the other port: remove the loopback plug, or turn off the loop"
            }
        }
    }

    ts_suite l2lb {-lb mac|phy|plug -count FRAMES -link_speed SPEED} \
        "Loops frames, by default 1000 at the MAC, and checks each." {
        set loop [ts_arg_value -lb mac]
        ts_choice loopback $loop $::_l2test::media
        set runs [counted_runs [ts_number count [ts_arg_value -count 1000] 10000000]]
        if {$runs eq {}} { ts_skip "the number of frames must be at least 1" }
        check_runs $loop $runs
    }
}

ts_command lb_test_help {} "Show the arguments of the loopback tests" {
    foreach name {maclb_test phylb_test extlb_test extlb hostlb_test l2lb lb} { puts -nonewline [help $name] }
}
