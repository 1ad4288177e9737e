package provide _xtal 1.0

namespace eval _xtal {
    variable tolerance 0.01

    # Microseconds, by the chip and by the host.
    proc now {} { list [reg read $::RODOD(delay_tmr1)] [clock microseconds] }

    ts_suite xtal {-t MS} "Compares the chip's timer with the host's clock, for a second or for MS: within 1 %." {
        variable tolerance
        set ms [ts_arg_value -t 1000]
        if {![regexp {^[1-9]\d{1,5}$} $ms]} { error "bad time \"$ms\": must be 10 to 999999" }

        lassign [now] chip_start host_start
        delay ms $ms
        lassign [now] chip_end host_end
        set chip [expr {($chip_end - $chip_start) & 0xffffffff}]
        set host [expr {$host_end - $host_start}]
        ts_check {abs($chip - $host) <= $tolerance * $host} "the chip counts $chip microseconds in $host of the host"
    }
}
