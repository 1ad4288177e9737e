# The buffer managers. They divide the chip's transmit memory and receive memory among the classes of service.
package provide _bmutils 1.0

namespace eval _bmutils {
    variable blocks {tx BMTBM  rx BMRBM}
    variable tables {
        reserved cos_reserved       max cos_max_allowed                  pool bm_cos_is_bufx
        full cos_full_threshold     full_off cos_full_deassert_threshold
        xoff cos_xoff_threshold     xoff_off cos_xoff_deassert_threshold used bm_cos_allocate
    }
    variable pools {0 1 2 3}

    proc register {side name} { set ::[ts_choice side $side $::_bmutils::blocks]($name) }

    # Returns the number of the last class of service of a side, and the number of its buffers. If the tool doesn't know
    # these sizes of the chip, the number of buffers is empty, and the classes are those of a chip with two ports.
    proc size_of {side} {
        lassign [concat [sizes] {20 {} 20 {}}] tx_queues tx_buffers rx_queues rx_buffers
        set last_rx_cos [expr {$rx_queues - 1}] ;# the transmit side has one more class, for the internal port
        ts_choice side $side [list tx [list $tx_queues $tx_buffers] rx [list $last_rx_cos $rx_buffers]]
    }
    proc shared {side pool} { expr {[reg read [register $side bm_total_max_shared_buf[incr pool]]]} }

    proc address {side cos name} {
        set table [register $side [ts_choice setting $name $::_bmutils::tables]]
        ts_element $table [ts_number cos $cos [lindex [size_of $side] 0]]
    }

    proc settings {side cos} { dict map {name -} $::_bmutils::tables { expr {[reg read [address $side $cos $name]]} } }

    proc classes {side} {
        lassign [size_of $side] last_cos
        for {set cos 0} {$cos <= $last_cos} {incr cos} { lappend classes $cos [settings $side $cos] }
        return $classes
    }

    proc dump {side} {
        set row "%3s[string repeat " %9s" [dict size $::_bmutils::tables]]"
        puts [format $row cos {*}[dict keys $::_bmutils::tables]]
        dict for {cos settings} [classes $side] { puts [format $row $cos {*}[dict values $settings]] }
        puts "shared: [lmap pool $::_bmutils::pools { shared $side $pool }]"
    }
}

ts_command dump_tx_cos_info {} "Show the transmit buffers of each class of service" { _bmutils::dump tx }
ts_command dump_rx_cos_info {} "Show the receive buffers of each class of service" { _bmutils::dump rx }

ts_command dump_rx_cos_map {} "Show the class of service of each VLAN priority, port by port" {
    foreach port {0 1 2 3} {
        puts "port $port: [lmap priority {0 1 2 3 4 5 6 7} {
            expr {[reg read [ts_element $::RXP(pri_qos_value) [expr {8 * $port + $priority}]]]}
        }]"
    }
}

ts_command init_cos_info {side} "Set the buffers of the port's classes, as `driver load` does without the firmware" {
    ts_choice side $side $_bmutils::blocks
    _bmutils::init $side
}
ts_command init_rxp_lut {} \
    "Assign the port's priorities to its receive queues, as `driver load` does without the firmware" {
    _bmutils::init map
}
ts_command bm_init {} "Set the buffers and queues of the port's classes, as `driver load` does without the firmware" {
    foreach step {tx rx map} { _bmutils::init $step }
}

ts_command config_cos {side cos args} "Set a class's buffers, in pairs as dump_tx_cos_info names them" {
    set writes [dict create]
    dict for {name value} $args { dict set writes [_bmutils::address $side $cos $name] [ts_number $name $value 0xffff] }
    dict for {address value} $writes { ts_change $address $value }
}

ts_command disable_cos {side cos} "Take all buffers from a class of service" { config_cos $side $cos reserved 0 max 0 }

ts_command verify_cos_info {side} \
    "List the classes whose full threshold isn't the sum of their own and their pool's buffers" {
    set count 0
    dict for {cos settings} [_bmutils::classes $side] {
        dict with settings {}
        set shared [_bmutils::shared $side [expr {$pool & 3}]]
        if {$reserved == 0 || $max <= $reserved || $reserved + $shared == $full} continue
        puts "cos $cos: $shared shared and $reserved reserved, but full at $full"
        incr count
    }
    ts_need_adapter
    return $count
}

ts_command verify_shared_mbuf {side} "Return 1 if the classes have more buffers than the packet memory, else 0" {
    lassign [_bmutils::size_of $side] - buffers
    if {$buffers eq {}} { error "Not checked: the size of this chip's packet memory isn't known" }
    set total 0
    foreach pool $_bmutils::pools { incr total [_bmutils::shared $side $pool] }
    dict for {- settings} [_bmutils::classes $side] { incr total [dict get $settings reserved] }
    ts_need_adapter
    puts "$total of $buffers buffers are shared out"
    expr {$total > $buffers}
}

ts_command enable_pause {} "Turn pause frames on: the port sends them, and stops if it receives one" {
    foreach side {tx rx} { lmdev pause link $side on }
}
ts_command disable_pause {} "Turn pause frames off: the port sends none, and ignores those that it receives" {
    foreach side {tx rx} { lmdev pause link $side off }
}

# The tests of flow control and of classes of service loop the frames back in the port's MAC. The tests of single
# classes load the driver without the firmware, because the firmware sets its own maps of the classes. Then class n uses
# the n-th queue of the port, and the function sends its frames in the last class.
namespace eval _bmutils {
    variable own_class 7
    variable longest_pause 65535 ;# the unit is the time of 512 bits
    variable tries 3             ;# a busy host may delay one frame, but hardly all of them

    proc without_firmware {script} {
        if {[PRIMATE_PRESENT]} { ts_skip "this test needs a Nimbra or Skarrow" }
        if {[is_vf]} { ts_skip "select the physical function first, because the port's classes can only be set there" }
        ::_l2utils::with_driver off XMAC_LB { if {[::_l2test::await_loop]} $script }
    }

    # Runs SCRIPT while the MAC obeys only pause frames of one KIND, `link` or `pfc`. With any other KIND it obeys none.
    proc obeying {kind script} {
        foreach each {link pfc} {
            dict set before $each [lmdev pause $each rx]
            lmdev pause $each rx [expr {$each eq $kind ? "on" : "off"}]
        }
        try { uplevel 1 $script } finally { dict for {each state} $before { lmdev pause $each rx $state } }
    }

    # Sends FIRST and then FRAME, and returns after how many microseconds FRAME comes back. The two are sent separately,
    # because the MAC may need some time to stop after a pause frame. Nothing else may come between them, because at the
    # highest speeds a pause lasts only as long as three commands.
    proc return_us {first frame length} {
        l2pkt_rxflush
        l2pkt send $first
        set start [clock microseconds]
        l2pkt send $frame
        while {[set us [expr {[clock microseconds] - $start}]] < 1000 * $::_l2utils::patience_ms} {
            driver poll
            if {$length in [l2pkt receive -discard $::_l2utils::all]} { return [expr {[clock microseconds] - $start}] }
        }
        error "no frame came back within $::_l2utils::patience_ms ms"
    }

    # Returns whether a pause frame with these ATTRIBUTES delays the next frame, at a speed of GBPS Gbit/s. The delay is
    # compared with that after a normal frame, because host and chip may be slow themselves.
    proc holds {gbps attributes} {
        variable longest_pause
        variable tries
        set to [::_l2utils::own_address]
        lassign [list [gen_pkt {*}$attributes] [gen_pkt macDA $to maxPktLen 200]] pause frame
        set length [l2pkt length [lindex $frame 0]]
        lassign [lmap first [list [gen_pkt macDA $to maxPktLen 100] $pause] {
            tcl::mathfunc::min {*}[lmap _ [lrepeat $tries {}] { return_us $first $frame $length }]
        }] free held
        expr {$held - $free > 0.5 * $longest_pause * 0.512 / $gbps}
    }

    # Returns, for each class of the port, how many received pause frames have stopped it. The MAC counts them.
    proc stops_by_class {} { lmap counter {35 36 37 38 39 40 41 42} { pbus_reg_read $::current(PORT_ID) $counter } }

    # Sends frames that stay in the receive buffers of their class, because the receive engine is stopped. Returns the
    # classes that the port paused meanwhile, and how many frames came back when the engine ran again.
    proc fill_buffers {frames} {
        set engine [reg read $::RE_DEC(cntl_0)]
        set before [stops_by_class]
        ts_finally {
            reg write $::RE_DEC(cntl_0) [expr {$engine & ~1}]
            l2pkt send $frames
            delay_msec 5
            set after [stops_by_class]
        } {
            reg write $::RE_DEC(cntl_0) $engine
        }
        set paused {}
        foreach class {0 1 2 3 4 5 6 7} was $before is $after { if {$is != $was} { lappend paused $class } }
        list $paused [llength [::_l2utils::await [llength $frames] [::_l2utils::marks_of $frames]]]
    }

    # For a suite: gives only this class a limit that four frames exceed. The other classes keep theirs, because the
    # firmware's frames may arrive meanwhile.
    proc check_full_class {class} {
        init_cos_info rx
        config_cos rx [expr {10 * $::current(PORT_ID) + $class}] xoff 16 xoff_off 8
        set tag [format 0x%x [expr {$class << 13 | 1}]]
        set frames [gen_pkt pktCnt 4 maxPktLen 1000 vlanMode specified vlanTag $tag]
        lassign [fill_buffers $frames] paused count
        set told [expr {$paused eq {} ? "none" : [join $paused {, }]}]
        ts_check {$paused eq $class} "class $class has used up its receive buffers. Paused classes: $told"
        ts_check {$count == [llength $frames]} "$count of [llength $frames] frames of class $class came back"
    }

    proc frames_of_queue {queue} {
        reg write $::STAT(cos_stat_cos_number) $queue
        expr {[reg read $::STAT(cos_stat_cos_rx_frames)]}
    }
}

namespace eval _bmutils {
    ts_suite lpbk_pause_test {} "Sends a pause frame to the port, which must then delay the next frame." {
        ::_l2utils::need_idle_driver
        set gbps [expr {[IS_QJ] ? 50 : 10}] ;# no slower speed of a Quillet is known
        lmdev set_speed ${gbps}G
        try {
            ::_l2utils::with_driver on [dict get $::_l2test::media mac] {
                if {![::_l2test::await_loop [list macDA [::_l2utils::own_address]]]} return
                set pause [list pauseTime $::_bmutils::longest_pause]
                obeying link { ts_check {[holds $gbps $pause]} "the port goes on sending after a pause frame" }
                obeying none { ts_check {![holds $gbps $pause]} "the port stops at a pause frame, though they are off" }
            }
        } finally {
            lmdev set_speed AUTONEG
        }
    }

    ts_suite rx_pfc_test {} "Sends the port a pause frame for each class. Each frame must stop only its own class." {
        without_firmware {
            # `driver link_state` has no name for 100 Gbit/s, and returns UNKNOWN. Without a link, and if the link is
            # slower than 10 Gbit/s, 10 Gbit/s are assumed.
            set speed [lindex [driver link_state] 1]
            if {![regexp {^(\d+)G} $speed - gbps]} { set gbps [expr {$speed eq "UNKNOWN" ? 100 : 10}] }
            obeying pfc {
                for {set class 0} {$class < 8} {incr class} {
                    set pause [list pfcPause [format 0x%x:%d [expr {1 << $class}] $::_bmutils::longest_pause]]
                    set is_own [expr {$class == $::_bmutils::own_class}]
                    ts_check {[holds $gbps $pause] == $is_own} \
                        "a pause of class $class [expr {$is_own ? "doesn't stop" : "stops"}] class $::_bmutils::own_class"
                }
            }
        }
    }

    ts_suite tx_pfc_test {} "Uses up the receive buffers of each class. The port must then pause only this class." {
        without_firmware {
            set sends [lmdev pause pfc tx]
            ts_finally {
                lmdev pause pfc tx on
                obeying pfc {
                    for {set class 0} {$class < 8} {incr class} { check_full_class $class }
                }
            } {
                init_cos_info rx
                lmdev pause pfc tx $sends
            }
        }
    }

    ts_suite rx_cos_test {} "Sends frames of each VLAN priority, which must arrive in the queue of their class." {
        without_firmware {
            for {set priority 0} {$priority < 8} {incr priority} {
                set queue [expr {10 * $::current(PORT_ID) + $priority}]
                set frames [gen_pkt pktCnt [expr {$priority + 1}] vlanMode specified \
                    vlanTag [format 0x%x [expr {$priority << 13 | 1}]]]
                set before [frames_of_queue $queue]
                set count [llength [::_l2utils::loop $frames]]
                set counted [expr {([frames_of_queue $queue] - $before) & 0xffffffff}]
                ts_check {$count == [llength $frames] && $counted >= $count} \
                    "queue $queue got $counted of [llength $frames] frames with priority $priority, and the host $count"
            }
        }
    }
}
