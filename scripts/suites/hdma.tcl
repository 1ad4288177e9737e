# Host DMA by a processor's own engine: one of its descriptors copies memory that the host can read by itself as well.
namespace eval _primate_hdma {
    variable test_alias hdma

    # First register and count of the descriptors.
    variable engines {kong {0x3909000 8} bono {0x3b09000 8} dazorez {0xc0028000 12}}
    variable to_host 0x80000000 ;# the command's type; its length stands in the low bits
    variable least_contents 8   ;# different words that tell a copy from an accident

    proc registers_of {engine descriptor} {
        variable engines
        expr {[lindex [dict get $engines $engine] 0] + 0x40 * ($descriptor + 1)}
    }
    proc command_of {engine descriptor} { expr {[registers_of $engine $descriptor] + 0x2c} }

    # One that the firmware has never used, and about whose end nobody tells it. A command can't be taken back, for any
    # write starts it: the test knows its own by the addresses that it has taken back.
    proc free_descriptor {engine bytes} {
        variable engines
        variable to_host
        lassign [dict get $engines $engine] base count
        set told [reg read [expr {$base + 0xc}]]
        for {set descriptor [expr {$count - 1}]} {$descriptor >= 0} {incr descriptor -1} {
            if {$told >> $descriptor & 1} continue
            set command [reg read [command_of $engine $descriptor]]
            if {$command == 0} { return $descriptor }
            if {$command != ($to_host | $bytes)} continue
            if {[lsort -unique -integer [words_at [registers_of $engine $descriptor] 4]] == 0} { return $descriptor }
        }
        ts_need_adapter
        ts_skip "the firmware uses all descriptors of this DMA engine"
    }

    # The words between the addresses and the command stay 0: plain memory, without hints for PCI Express.
    proc prepare {engine descriptor source target} {
        lassign [ts_halves $target] low high
        set words [list 0 $source $high $low $::current(FUNC) 0 0 0 0 0 0]
        write_words [registers_of $engine $descriptor] $words
    }

    proc write_words {address words} {
        foreach word $words {
            reg write $address $word
            incr address 4
        }
    }

    proc go {engine descriptor bytes} {
        variable to_host
        reg write [command_of $engine $descriptor] [expr {$to_host | $bytes}]
    }

    # Whether it has copied. The state of a descriptor is 0: done, 1: at work, 2: failed.
    proc status {engine descriptor} {
        variable engines
        set register [expr {[lindex [dict get $engines $engine] 0] + ($descriptor < 8 ? 0 : 0x14)}]
        set shift [expr {$descriptor % 8 * 2}]
        try {
            set states [ts_await $register [expr {1 << $shift}] 0 "the DMA engine doesn't finish"]
        } on error {reason} {
            throw {TS SILENT} $reason ;# it may still write into the host's memory
        }
        expr {($states >> $shift & 3) == 0}
    }

    proc words_at {address count} {
        set words {}
        for {set word 0} {$word < $count} {incr word} { lappend words [reg read [ts_element $address $word]] }
        return $words
    }

    # What the engine makes of COUNT words at SOURCE, as it has the address; none: it refuses.
    proc copied {engine source count} {
        variable engines
        set bytes [expr {4 * $count}]
        set descriptor [free_descriptor $engine $bytes]
        set before [words_at [registers_of $engine $descriptor] 11]
        ts_with_buffer buffer $bytes {
            hmem fill $buffer $bytes 0x5a5a5a5a
            ts_finally { ;# one that doesn't finish needs its descriptor, and keeps it
                prepare $engine $descriptor $source $buffer
                go $engine $descriptor $bytes
                set has_copied [status $engine $descriptor]
                write_words [registers_of $engine $descriptor] $before
                reg write [expr {[lindex [dict get $engines $engine] 0] + 0x8}] [expr {1 << $descriptor}] ;# it is done
            } {}
            set words [expr {$has_copied ? [ts_host_words $buffer $count] : {}}]
        }
        return $words
    }

    # The host has the words at ADDRESS, the engine at the first of SOURCES that works. The memory may live meanwhile.
    proc check_copy {engine address count sources} {
        variable least_contents
        if {[is_vf]} { ts_skip "this test knows only a physical function's memory" }
        set least_wrong $count
        set before [words_at $address $count]
        foreach source $sources {
            set copy [copied $engine $source $count]
            set steady {}
            set wrong 0
            foreach old $before new [words_at $address $count] word $copy {
                if {$old != $new} continue
                lappend steady $old
                incr wrong [expr {$word != $old}]
            }
            if {[llength [lsort -unique $steady]] < $least_contents} {
                ts_need_adapter
                ts_skip "the memory to copy is empty"
            }
            if {$wrong == 0} { return [ts_log_pass] }
            set least_wrong [expr {min($wrong, $least_wrong)}]
        }
        ts_log_failure \
            "the DMA engine doesn't copy its processor's memory to the host: $least_wrong of $count words are wrong"
    }

    ts_suite $test_alias {} "Host DMA, driven by the Dazorez processor's own descriptors." {
        ts_need_pci
        if {![PRIMATE_PRESENT]} { ts_skip "this chip has no Dazorez" }
        lassign [::_chdmp_chk::header] own address
        check_copy dazorez $address 96 [list $own $address]
    }
}
