# Tests the DMA engine of a processor. One of its descriptors copies memory to the host, and the test compares the copy
# with what the host reads itself.
namespace eval _primate_hdma {
    variable test_alias hdma

    # For each engine: the address of its first register, and the number of its descriptors.
    variable engines {kong {0x3909000 8} bono {0x3b09000 8} dazorez {0xc0028000 12}}
    variable to_host 0x80000000 ;# the type of the command; the low bits are the length
    variable least_contents 8   ;# with fewer different words, a correct copy could be an accident

    proc registers_of {engine descriptor} {
        variable engines
        expr {[lindex [dict get $engines $engine] 0] + 0x40 * ($descriptor + 1)}
    }
    proc command_of {engine descriptor} { expr {[registers_of $engine $descriptor] + 0x2c} }

    # Returns a descriptor that the firmware has never used, and whose end isn't reported to anybody. The register of a
    # used command can't be cleared, because every write to it starts the command. So a descriptor that this test has
    # used before is recognised by its command, and by its addresses, which the test has cleared.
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
            set addresses [ts_register_words [registers_of $engine $descriptor] 4]
            if {[lsort -unique -integer $addresses] == 0} { return $descriptor }
        }
        ts_need_adapter
        ts_skip "the firmware uses all descriptors of this DMA engine"
    }

    # The words between the function's number and the command are 0: normal memory, without hints for PCI Express.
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

    # Waits until the descriptor has finished, and returns whether it has copied the data. The state of a descriptor is
    # 0 if it is done, 1 if it is working, or 2 if it has failed.
    proc status {engine descriptor} {
        variable engines
        set register [expr {[lindex [dict get $engines $engine] 0] + ($descriptor < 8 ? 0 : 0x14)}]
        set shift [expr {$descriptor % 8 * 2}]
        try {
            set states [ts_await $register [expr {1 << $shift}] 0 "the DMA engine doesn't finish"]
        } on error {reason} {
            throw {TS SILENT} $reason ;# the engine may still write to the host's memory, so the buffer isn't freed
        }
        expr {($states >> $shift & 3) == 0}
    }

    # Lets the engine copy COUNT words from SOURCE, which is an address of the engine. Returns the copy, or nothing if
    # the engine refuses.
    proc copied {engine source count} {
        variable engines
        set bytes [expr {4 * $count}]
        set descriptor [free_descriptor $engine $bytes]
        set before [ts_register_words [registers_of $engine $descriptor] 11]
        ts_with_buffer buffer $bytes {
            hmem fill $buffer $bytes 0x5a5a5a5a
            # If the engine doesn't finish, the descriptor isn't restored, because the engine still needs it.
            ts_finally {
                prepare $engine $descriptor $source $buffer
                go $engine $descriptor $bytes
                set has_copied [status $engine $descriptor]
                write_words [registers_of $engine $descriptor] $before
                # This clears the engine's report that the descriptor is done.
                reg write [expr {[lindex [dict get $engines $engine] 0] + 0x8}] [expr {1 << $descriptor}]
            } {}
            set words [expr {$has_copied ? [ts_host_words $buffer $count] : {}}]
        }
        return $words
    }

    # Compares the engine's copy with the words that the host reads at ADDRESS. SOURCES are addresses that may be the
    # right one for the engine; one of them must work. Words that change meanwhile are left out.
    proc check_copy {engine address count sources} {
        variable least_contents
        if {[is_vf]} { ts_skip "this test works only with a physical function" }
        set least_wrong $count
        set before [ts_register_words $address $count]
        foreach source $sources {
            set copy [copied $engine $source $count]
            set steady {}
            set wrong 0
            foreach old $before new [ts_register_words $address $count] word $copy {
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
