package provide _xtal 1.0

namespace eval _xtal {
    variable tolerance 0.01

    # Returns the microseconds of the chip's timer, and those of the host's clock before and after the read, because a
    # busy host may pause in between.
    proc now {} {
        set timer [expr {[PRIMATE_PRESENT] ? 0xc0001008 : $::RODOD(delay_tmr1)}]
        set before [clock microseconds]
        list [reg read $timer] $before [clock microseconds]
    }

    ts_suite xtal {-t MS} \
        "Compares the chip's timer with the host's clock for MS milliseconds (default: 1000). They may differ by 1 %." {
        variable tolerance
        set ms [ts_arg_value -t 1000]
        if {![regexp {^[1-9]\d{1,5}$} $ms]} { error "bad time \"$ms\": must be 10 to 999999" }

        lassign [now] chip_start start_from start_to
        delay ms $ms
        lassign [now] chip_end end_from end_to
        set chip [expr {($chip_end - $chip_start) & 0xffffffff}]
        if {$chip == 0 && $::sys(NO_PCI) && [_hwdbg::has_dazorez]} {
            ts_skip "this chip's timer can't be read over the debug UART"
        }
        set least [expr {$end_from - $start_to}]
        set most [expr {$end_to - $start_from}]
        ts_check {$chip >= $least * (1 - $tolerance) && $chip <= $most * (1 + $tolerance)} \
            "the chip counts $chip microseconds in $most of the host"
    }
}
