# Tests the windows through which the host sees the chip's registers. Window N shows a page of 4 KiB at offset N * 4 KiB
# of BAR 0.
namespace eval _grc {
    variable windows {1 2 3 4 5 6 7 8 9 10 11 12 13 14 15}
    variable memory 0x10ff000 ;# the last action records of the receive classifier, which are overwritten and restored

    # Returns the address of the register that selects the page of window 0. The command `reg` uses window 1, whose
    # register comes next.
    proc register_of_window_0 {page} {
        reg read $page
        foreach base {0x400 0x3fc} { if {[bar 0 read [expr {$base + 4}] 4] == $page} { return $base } }
        error "window 1 doesn't keep its address"
    }

    # Runs SCRIPT while all windows show the page of ADDRESS. Then restores the windows, and COUNT words from ADDRESS
    # on.
    proc with_windows {address count script} {
        variable windows
        set page [expr {$address & ~0xfff}]
        set base [register_of_window_0 $page]
        set registers [lmap window $windows { expr {$base + 4 * $window} }]
        set pages [lmap register $registers { bar 0 read $register 4 }]
        set contents [read_through 1 $address $count]
        ts_finally {
            foreach register $registers { bar 0 write $register $page 4 }
            uplevel 1 $script
        } {
            write_through 1 $address $contents
            foreach register $registers before $pages { bar 0 write $register $before 4 }
        }
    }

    proc view {window address} { expr {$window << 12 | $address & 0xfff} }

    proc read_through {window address count} {
        set at [expr {[view $window $address] - 4}]
        lmap - [lrepeat $count {}] { expr {[bar 0 read [incr at 4] 4]} }
    }

    proc write_through {window address words} {
        set at [expr {[view $window $address] - 4}]
        foreach word $words { bar 0 write [incr at 4] $word 4 }
    }

    # Writes COUNT words through one window and reads them through another. The words are different for each window and
    # each address.
    proc check_pairs {address count width pairs} {
        with_windows $address $count {
            foreach {writer reader} $pairs {
                set words [lmap - [lrepeat $count {}] { expr {[incr serial] * 0x9e3779b1 & (1 << $width) - 1} }]
                write_through $writer $address $words
                ts_check {[read_through $reader $address $count] eq $words} \
                    "window $reader doesn't show what was written through window $writer"
            }
        }
    }

    # Uses the widest register of the transmit buffer manager, because every chip has it.
    proc check_word {} {
        variable windows
        foreach writer $windows {
            foreach reader $windows { if {$writer != $reader} { lappend pairs $writer $reader } }
        }
        lassign [lsort -stride 3 -index 2 -integer -decreasing [::_regtest::storage_of bmtbm registers]] - address width
        check_pairs $address 1 $width $pairs
    }

    proc check_page {} {
        variable windows
        variable memory
        if {![regexp {^(NJB|KQ)_} $::current(CHIP_CFG)]} {
            ts_skip "this tool knows no memory of this chip that a test may overwrite"
        }
        foreach writer $windows { lappend pairs $writer [expr {$writer % [llength $windows] + 1}] }
        check_pairs $memory 1024 32 $pairs
    }
}
