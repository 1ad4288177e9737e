package provide _chdmp_chk 1.0

namespace eval _chdmp_chk {
    # The header of the firmware's memory, which src/formats/firmware/header.h describes. Both kinds of header have the
    # record at the same offset.
    variable anchor 0x31001fc signature 0xbeef1234 srt_anchor 0 srt_signature 0x53525448
    variable record 52 flags 20 dual_image 0x20000

    # For each memory: its address for the firmware, its size in bytes, and its address for the host. Only a Dazorez has
    # the second memory.
    variable memories {0x100000 0xa0000 0x3100000  0x20000000 0x400000 0xa0000000}

    # For each processor: the address (as the RodOD sees it) where it writes a signature and its registers when it
    # crashes, and this signature.
    variable any_processor 0x434f5245
    variable crashes {RodOD 0x60000000 0x43524f43  APE 0x61124000 0x41524f43  KONG 0x60000080 0x4b524f43}

    # Finds the firmware's header. Returns its address for the firmware, its address for the host, and the origin of the
    # firmware's pointers. Some firmware counts its pointers from the start of its memory.
    proc header {} {
        variable anchor
        variable signature
        variable memories
        set pointer [reg read $anchor]
        foreach origin {0 0x100000} {
            set own [expr {$pointer + $origin}]
            foreach {start bytes there} $memories {
                if {$own < $start || $own >= $start + $bytes || $own % 4 != 0} continue
                set address [expr {$own - $start + $there}]
                if {[reg read $address] == $signature} { return [list $own $address $origin] }
            }
        }
        ts_need_adapter
        error "the firmware's shared memory isn't found"
    }

    # The SRT's memory is outside the registers, so the firmware has to read it.
    proc srt_header {} {
        variable srt_anchor
        variable srt_signature
        set address [ts_firmware_words $srt_anchor 1]
        if {[ts_firmware_words $address 1] != $srt_signature} { error "the SRT's shared memory isn't found" }
        return $address
    }

    proc check_record {whose word} {
        ts_check {($word & 0xff) == 0} \
            "$whose has crashed: error [expr {$word >> 8 & 0xff}], count [expr {$word >> 16}]"
    }

    proc check_processors {} {
        variable any_processor
        variable crashes
        foreach {processor address signature} $crashes {
            lassign [ts_firmware_words $address 2] found count
            ts_check {$found != $signature && $found != $any_processor} "the $processor has crashed, count [expr {$count}]"
        }
    }

    ts_suite chdmp_chk {} "Fails if the firmware, its SRT or another processor has recorded a crash." {
        namespace upvar ::_chdmp_chk record record flags flags dual_image dual_image
        set header [lindex [header] 1]
        check_record "the firmware" [reg read [expr {$header + $record}]]
        if {![ts_check {[ping_rodod] == 0} [_hwrm2util::silence]]} return

        if {$::sys(NO_PCI)} return
        if {[RODOD_PRESENT]} {
            try check_processors trap {TS SILENT} {} {
                ts_skip "the check of the other processors, because the firmware doesn't let the tool read its memory"
            }
        } elseif {[reg read [expr {$header + $flags}]] & $dual_image} {
            check_record "the SRT" [ts_firmware_words [expr {[srt_header] + $record}] 1]
        }
    }
}
