# Shows entries of the chip's rings in words. An entry has 16 bytes.
package provide _decode_mq 1.0

namespace eval _decode_mq {
    variable bd_type {0 TX_BD_SHORT  1 TX_BD_EMPTY  4 RX_PROD_PKT  5 RX_PROD_BFR  6 RX_PROD_AGG  16 TX_BD_LONG}
    variable cmpl_type {
        0 TX_L2  17 RX_L2  18 RX_AGG  19 RX_TPA_START  21 RX_TPA_END  26 STAT_EJECT  32 HWRM_DONE
        34 REMOTE_DRV_REQ  36 REMOTE_DRV_RES  48 ERROR_STATUS
    }
    variable with_second_entry {TX_BD_LONG RX_L2 RX_TPA_START RX_TPA_END}

    proc head {names first opaque} {
        set type [expr {$first & 0x3f}]
        set name [expr {[dict exists $names $type] ? [dict get $names $type] : "type_$type"}]
        format "%s len %d opaque 0x%08x" $name [expr {$first >> 16}] $opaque
    }

    proc descriptor {first opaque low high} {
        set text [head $::_decode_mq::bd_type $first $opaque][format " address 0x%08x%08x" $high $low]
        set flags {sop_pad 0x40 eop_pad 0x80}
        if {[string match TX_* $text]} {
            append text " count [expr {$first >> 8 & 0x1f}] hint [expr {$first >> 13 & 3}]"
            set flags {packet_end 0x40 coalesce_now 0x8000}
        }
        foreach {flag bit} $flags { if {$first & $bit} { append text " $flag" } }
        return $text
    }

    proc extension {first mss action meta} {
        format "  lflags 0x%04x hdr_sz %d mss %d cfa_action 0x%04x cfa_meta 0x%08x" [expr {$first & 0xffff}] \
            [expr {$first >> 16}] [expr {$mss & 0x7fff}] [expr {$action >> 16}] $meta
    }

    proc completion {first opaque third fourth} {
        return "[head $::_decode_mq::cmpl_type $first $opaque] v [expr {$third & 1}]"
    }

    proc completion_tail {args} { format "  %08x %08x %08x %08x v %d" {*}$args [expr {[lindex $args 2] & 1}] }
}

ts_command decode_bd {word0 word1 word2 word3} "Return the fields of a buffer descriptor, given as four 32-bit words" {
    _decode_mq::descriptor {*}[lmap word [list $word0 $word1 $word2 $word3] { ts_number word $word }]
}
