# Procedures for the tests of `stats mac`, which run over PCI and over the debug UART.

proc set_counter {port counter low {high 0}} {
    reg write 0x250004 0x800
    reg write 0x25000C [expr {$counter << 8 | $port}]
    reg write 0x250010 $low
    reg write 0x250010 $high
}
proc rows {args} { lrange [split [printed { stats mac {*}$args }] \n] 1 end-1 }

test counters {a port's own, 40 bits wide, and all cleared whatever the group} -body {
    set_counter 1 61 5 0x101
    set_counter 1 111 7
    set_counter 0 61 9
    set seen [lindex [rows 1] 61]
    stats mac_clear 1 9
    list $seen [lrange [lindex [rows 1] 61] end-1 end] [lrange [lindex [rows 0] 61] end-1 end]
} -result {{  Byte Counter                              :   4294967301             7} {0 0} {9 0}}

test silent-mac {no number is made up} -body {
    broken stuck=0x250008:1 { list [lsearch -all -regexp [rows 0 0] {: .*\d}] [refusal { stats mac_clear 0 }] }
} -result {{} {Failed to clear the MAC counters of port 0}}
