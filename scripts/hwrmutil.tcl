# Requests to the adapter's firmware, for scripts.
package provide _hwrm2util 1.0

namespace eval _hwrm2util {
    variable sequence 0

    # Sends a request: its type, and the 32-bit words behind the header. Returns the answer's words.
    proc send_hwrm_req {type {body {}}} {
        variable sequence
        set sequence [expr {($sequence + 1) & 0xffff}]
        set address [lindex [hmem palloc 512 hwrm] 0] ;# low half; the high one is 0
        hmem fill $address 512 0
        bar 0 buffer 0x200 [list [expr {$type | 0xffff << 16}] [expr {$sequence | 0xffff << 16}] $address 0 {*}$body]
        bar 0 write 0x300 1 4
        set answer [wait_for_answer $address] ;# after a time-out the firmware may still write there: not freed
        hmem free $address
        if {[lindex $answer 0] & 0xffff} {
            error [format "the firmware refuses request 0x%04x: error %d" $type [expr {[lindex $answer 0] & 0xffff}]]
        }
        return $answer
    }

    # The answer's last byte is written last, and is 1.
    proc wait_for_answer {address} {
        for {set ms 0} {$ms < 2000} {incr ms 10} {
            set length [expr {[hmem read [expr {$address + 4}]] >> 16}]
            if {$length >= 9 && $length <= 512 && [hmem read -b [expr {$address + $length - 1}]] == 1} {
                for {set i 0} {$i < $length} {incr i 4} { lappend words [hmem read [expr {$address + $i}]] }
                return $words
            }
            delay_msec 10
        }
        error "the firmware doesn't answer"
    }
}
