package provide _rmu_lpbk 1.0

# Tests the MAC between the firmware and the board's management controller, with a loopback inside the MAC. "Ingress" is
# the direction from the firmware to the MAC, and "egress" the way back. The first byte of a frame is the highest byte
# of a word.
namespace eval _rmu_lpbk {
    variable lengths {60 61 62 63 64 512 1514}
    variable no_clock "the MAC is broken, or gets no clock from outside"
    variable registers {
        egress_status 0x00  egress_source 0x04  source_filters 0x0c  egress_data 0x50  egress_control 0x54
        egress_good 0x58
        ingress_status 0x70  ingress_control 0x74  ingress_data 0x78  ingress_last 0x7c  ingress_count 0x80
        mac_control 0xa0  arbitration 0xa4
    }

    proc at {register} {
        variable registers
        expr {([PRIMATE_PRESENT] ? 0xb0401000 : 0x3426600) + [dict get $registers $register]}
    }

    # Runs SCRIPT with both directions enabled and the loopback on. Several controllers usually take turns on the wire.
    # This is switched off, so that no frame has to wait.
    proc with_loop {script} {
        lassign {0x3 0x70 0x20} in_reset looped_and_enabled bypassed
        set mac [reg read [at mac_control]]
        set ingress [reg read [at ingress_control]]
        set egress [reg read [at egress_control]]
        set arbitration [reg read [at arbitration]]
        ts_finally {
            reg write [at mac_control] [expr {$mac & ~$in_reset | $looped_and_enabled}]
            reg write [at arbitration] [expr {$arbitration | $bypassed}]
            uplevel 1 $script
        } {
            reg write [at arbitration] $arbitration
            reg write [at egress_control] $egress
            reg write [at ingress_control] $ingress
            reg write [at mac_control] $mac
        }
    }

    # Returns the first four bytes of a MAC address that no filter has, because the firmware doesn't send frames from
    # such an address to the network.
    proc unknown_source {} {
        set filters 8
        for {set filter 0} {$filter < $filters} {incr filter} {
            lappend known [expr {[reg read [expr {[at source_filters] + 8 * $filter}]]}]
        }
        set source 0x02000000
        while {[lsearch -integer $known $source] >= 0} { incr source }
        return $source
    }

    # Returns a frame whose sender is also its receiver. It has the EtherType for local experiments. Its payload differs
    # from word to word, so that each of the 32 data lines has both a 0 and a 1.
    proc frame {source length} {
        for {set word 0} {4 * $word < $length} {incr word} {
            append payload [binary format I [expr {$word * 0x9e3779b1}]]
        }
        string range [binary format ISISSa* $source 0 $source 0 0x88b5 $payload] 0 $length-1
    }

    proc words_of {frame} {
        binary scan $frame[binary format x3] Iu* words
        return $words
    }

    # Sends a frame. First waits until the frame before it has left. If the firmware has masked that event, the wait
    # ends after 2 ms.
    proc send {frame} {
        lassign {0x4 0x1f00 11} empty mode_and_last_count last_count
        catch { ts_await [at ingress_status] $empty $empty {} 2 }
        set control [expr {[reg read [at ingress_control]] & ~$mode_and_last_count}]
        reg write [at ingress_control] [expr {$control | [string length $frame] % 4 << $last_count}]
        set words [words_of $frame]
        foreach word [lrange $words 0 end-1] { reg write [at ingress_data] $word }
        reg write [at ingress_last] [lindex $words end]
    }

    proc await_count {counter before complaint} {
        for {set ms 0} {$ms < 50} {incr ms} {
            if {[reg read [at $counter]] != $before} return
            delay_msec 1
        }
        ts_need_adapter
        error $complaint
    }

    # Takes all frames out of the MAC, and returns those that can be the one that was sent. They have its source address
    # or its length, because the MAC may have damaged one of the two. The CRC may follow a frame.
    #   A frame that was read may stay in the MAC until the bit "drop" is set. The MAC may drop frames as long as that
    #   bit is set, so it is cleared at once.
    proc take_frames {source length} {
        lassign {0x7ff00c1 0x1 0xc0 0x2000000 40} waiting untouched begun drop most
        set frames {}
        set status [reg read [at egress_status]]
        for {set frame 0} {$frame < $most && $status & $waiting} {incr frame} {
            set received [expr {$status >> 16 & 0x7ff}]
            if {$status & $untouched && ($received - $length in {0 4} || [reg read [at egress_source]] == $source)} {
                set words [lmap - [lrepeat [expr {($received + 3) / 4}] {}] { reg read [at egress_data] }]
                lappend frames [string range [binary format I* $words] 0 [expr {min($received, $length) - 1}]]
                set status [reg read [at egress_status]]
                if {!($status & $begun)} continue
            }
            set control [expr {[reg read [at egress_control]] & ~$drop}]
            reg write [at egress_control] [expr {$control | $drop}]
            reg write [at egress_control] $control
            set status [reg read [at egress_status]]
        }
        return $frames
    }

    # Sends a frame and compares what comes back. The firmware takes frames that arrive, and may begin to do so during
    # the comparison. So this is tried three times, with another wait before each read, and only a frame that is wrong
    # each time counts as a failure.
    proc check_frame {source length} {
        variable no_clock
        set frame [frame $source $length]
        foreach ms {10 1 5} {
            set sent [reg read [at ingress_count]]
            set received [reg read [at egress_good]]
            send $frame
            await_count ingress_count $sent "a frame of $length bytes isn't sent: $no_clock"
            await_count egress_good $received "a frame of $length bytes doesn't come back"
            delay_msec $ms
            set came_back [take_frames $source $length]
            if {$came_back eq {} || $frame in $came_back} { return [ts_log_pass] }
        }
        ts_log_failure "a frame of $length bytes comes back with other bytes"
    }

    ts_suite rmu_lpbk {} "Loops frames in the MAC of the management port; not through its connector." {
        variable lengths
        ts_need_pci
        with_loop {
            set source [unknown_source]
            take_frames $source 0 ;# removes frames from outside, to make room for those of the test
            foreach length $lengths { check_frame $source $length }
        }
    }
}
