package provide _chdmp_chk 1.0

namespace eval _chdmp_chk {
    # See src/formats/firmware/header.h. Both headers have the record at the same place.
    variable anchor 0x31001fc signature 0xbeef1234 srt_anchor 0 srt_signature 0x53525448
    variable record 52 flags 20 dual_image 0x20000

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
        ts_need_adapter
        error "the firmware's shared memory isn't found"
    }

    # The SRT's memory lies outside the registers: the firmware reads it for us.
    proc srt_word {address} {
        ts_with_buffer buffer 4 {
            test_hwrm_dbg_read_direct -quiet -host_dest_addr $buffer -read_addr $address -read_len32 1
            hmem read $buffer
        }
    }

    proc srt_header {} {
        set address [srt_word $::_chdmp_chk::srt_anchor]
        if {[srt_word $address] != $::_chdmp_chk::srt_signature} { error "the SRT's shared memory isn't found" }
        return $address
    }

    proc check_record {whose word} {
        ts_check {($word & 0xff) == 0} \
            "$whose has crashed: error [expr {$word >> 8 & 0xff}], count [expr {$word >> 16}]"
    }

    ts_suite chdmp_chk {} "Fails when the firmware, or its SRT, has left the record of a crash." {
        namespace upvar ::_chdmp_chk record record flags flags dual_image dual_image
        set header [header]
        check_record "the firmware" [reg read [expr {$header + $record}]]
        if {![ts_check {[ping_rodod] == 0} "the firmware doesn't answer"]} return

        if {[PRIMATE_PRESENT] && [reg read [expr {$header + $flags}]] & $dual_image} {
            check_record "the SRT" [srt_word [expr {[srt_header] + $record}]]
        }
    }
}
