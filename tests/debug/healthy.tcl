# The debug commands must find no fault on an undamaged board, whichever chip the board has.
source [file dirname [info script]]/support.tcl

proc looks_healthy {functions} {
    test hwdiag {} -body diagnosis -result {No obvious failures detected}

    test pfs {lists the board's functions and no more} -body {
        llength [regexp -all -inline -line {^\d\d:PF  7d5a:} [printed { cdbg pfs }]]
    } -result $functions

    test idle {no ring has an odd limit, and nothing wakes the host} -body {
        set text [printed { cdbg oob }]
        list [regexp {[pv]f\d{3} |ring\d+:} $text] [regexp -all {No active filters} $text]
    } -result {0 9}

    test sections {none misses anything, or finds a fault} -body {
        regexp -all -inline -line {no valid.*|No (?:valid|APE|NCSI).*|.*crashed.*|--- int:.*|^s\db.*|.*error=.*|Failed to.*} \
            [printed { cdbg all }]
    } -result {}
}

proc stays_healthy_with_the_driver {} {
    foreach firmware {on off} {
        test loaded "with the firmware $firmware" -body {
            lmdev hwrm $firmware
            broken doorbell=2000 {
                foreach device {2 1} { device $device; driver load }
                try diagnosis finally { foreach device {2 1} { device $device; driver unload } }
            }
        } -result {No obvious failures detected}
    }
    test unloaded {} -body diagnosis -result {No obvious failures detected}
}
