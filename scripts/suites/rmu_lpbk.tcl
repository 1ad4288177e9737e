package provide _rmu_lpbk 1.0

# The MAC between the firmware and the board's management controller, looped in itself. Ingress runs from the firmware to
# the MAC, egress back. The first byte of a word is the top one.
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

    # Runs SCRIPT with both directions on, and the loop closed. Controllers take turns on the wire: here no frame waits.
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

    # The first four bytes of an address that no filter has: the firmware doesn't pass its frames on to the network.
    proc unknown_source {} {
        set filters 8
        for {set filter 0} {$filter < $filters} {incr filter} {
            lappend known [expr {[reg read [expr {[at source_filters] + 8 * $filter}]]}]
        }
        set source 0x02000000
        while {[lsearch -integer $known $source] >= 0} { incr source }
        return $source
    }

    # To itself, with the type for local experiments.
    proc frame {source length} {
        set payload [lmap - [lrepeat [expr {$length - 14}] {}] { incr byte $length }]
        binary format ISISSc* $source 0 $source 0 0x88b5 $payload
    }

    proc words_of {frame} {
        binary scan $frame[binary format x3] Iu* words
        return $words
    }

    # An earlier frame has time to leave. Whether it has needn't show: the firmware may have masked this event.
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

    # The frame at the head, if it is the one that was sent. Its CRC may follow it.
    proc take {source length} {
        set status [reg read [at egress_status]]
        if {!($status & 1) || [reg read [at egress_source]] != $source} return

        set received [expr {$status >> 16 & 0x7ff}]
        set words [lmap - [lrepeat [expr {($received + 3) / 4}] {}] { reg read [at egress_data] }]
        string range [binary format I* $words] 0 [expr {min($received, $length) - 1}]
    }

    # The MAC may keep a frame until it is told to drop it, even one that was read. It may heed the bit as long as that is
    # set, and drop the controller's frames too.
    proc drop_old_frames {} {
        lassign {0x7ff00c1 0x2000000 8} there drop most
        for {set frame 0} {$frame < $most && [reg read [at egress_status]] & $there} {incr frame} {
            set control [expr {[reg read [at egress_control]] & ~$drop}]
            reg write [at egress_control] [expr {$control | $drop}]
            reg write [at egress_control] $control
        }
    }

    # A running firmware takes what arrives. What it leaves alone for a while can be compared; but it may begin just then,
    # so only a frame that is wrong each time counts, and each is read after another wait.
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
            set came_back [take $source $length]
            drop_old_frames
            if {$came_back in [list {} $frame]} { return [ts_log_pass] }
        }
        ts_log_failure "a frame of $length bytes comes back with other bytes"
    }

    ts_suite rmu_lpbk {} "Loops frames in the MAC of the management port; not through its connector." {
        variable lengths
        ts_need_pci
        with_loop {
            set source [unknown_source]
            foreach length $lengths { check_frame $source $length }
        }
    }
}
