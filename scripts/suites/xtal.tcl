package provide _xtal 1.0

ts_suite xtal {-t MS} \
    "Compares the chip's timer with the host's clock for MS milliseconds (default: 1000). They may differ by 1 %." {
    set ms [ts_arg_value -t 1000]
    if {![regexp {^[1-9]\d{1,5}$} $ms]} { error "bad time \"$ms\": must be 10 to 999999" }

    set timer [expr {[PRIMATE_PRESENT] ? 0xc0001008 : $::RODOD(delay_tmr1)}]
    set start [ts_timer $timer]
    delay ms $ms
    lassign [ts_compare_timer $start [ts_timer $timer]] chip host agrees
    if {$chip == 0 && $::sys(NO_PCI) && [_hwdbg::has_dazorez]} {
        ts_skip "this chip's timer can't be read over the debug UART"
    }
    ts_check {$agrees} "the chip counts $chip microseconds in $host of the host"
}
