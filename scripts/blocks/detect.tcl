# Finds blocks of the chip that are stuck. A block is stuck if the same work is waiting in it at two checks in a row.
namespace eval _detect {
    variable fifos_at_rest 0x03f7e040 fifo_bits 0x03ffffff

    # For each block: a register and the value that selects its counters, and the register with the counters. Its halves
    # count the packets that have entered and left the block.
    variable counters {TE {0x241000c 0x80000000 0x2410010}  TDC {0x180014 0x80000001 0x180018}}

    proc receive_work {} {
        set fifo_status $::RXP(fifo_full_empty)
        set status [expr {[reg read $fifo_status] & $::_detect::fifo_bits}]
        if {$status == $::_detect::fifos_at_rest} return
        list [format "RXP: its FIFOs are still busy (details: reg read %s -detail): 0x%08x" $fifo_status $status]
    }

    proc transmit_work {} {
        set found {}
        dict for {block registers} $::_detect::counters {
            lassign $registers selector choice counts
            reg write $selector $choice
            set value [reg read $counts]
            if {$value >> 16 != ($value & 0xffff)} {
                lappend found "$block: its packet counts differ: [expr {$value >> 16}] and [expr {$value & 0xffff}]"
            }
        }
        for {set ring 0} {$ring < $::_hwdbg::transmit_rings} {incr ring} {
            set state [_hwdbg::ring_state tx $ring]
            if {[dict get $state enabled] && [dict get $state producer] != [dict get $state consumer]} {
                lappend found "TBD: ring $ring waits at [dict get $state consumer] of [dict get $state producer]"
            }
        }
        return $found
    }

    proc stuck {look} {
        set before [$look]
        delay_msec 10
        set still [lmap work [$look] { if {$work ni $before} continue; set work }]
        ts_need_adapter
        foreach work $still { puts $work }
        llength $still
    }
}

ts_command detect {} "List the blocks of the receive and transmit engines that are stuck, and return their number" {
    set count [expr {[check_rx_path] + [check_tx_path]}]
    if {$count == 0} { puts "No block is stuck" }
    return $count
}
