package provide _chdmp_chk 1.0

namespace eval _chdmp_chk {
    variable anchor 0x31001fc signature 0xbeef1234 record 52 ;# see src/formats/firmware/header.h

    # As a register's address. Some firmware counts its pointers from the start of the scratchpad.
    proc header {} {
        variable anchor
        variable signature
        set pointer [reg read $anchor]
        foreach start {0x3000000 0x3100000} {
            set address [expr {$start + $pointer}]
            if {$address >> 20 == $anchor >> 20 && $address % 4 == 0 && [reg read $address] == $signature} {
                return $address
            }
        }
        error "the firmware's shared memory isn't found"
    }

    ts_suite chdmp_chk {} "Fails when the firmware has left the record of a crash." {
        variable record
        set word [reg read [expr {[header] + $record}]]
        ts_check {($word & 0xff) == 0} \
            "the firmware has crashed: error [expr {$word >> 8 & 0xff}], count [expr {$word >> 16}]"
        ts_check {[ping_rodod] == 0} "the firmware doesn't answer"
    }
}
