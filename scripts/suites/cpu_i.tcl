# Tests the hardware of the chip's processors while their firmware runs. Nothing is written to their memories.
namespace eval _cpu {
    proc test_block {processor block} {
        if {$processor ni {rodod ape tang kong bono}} { error "unknown processor \"$processor\"" }
        ts_need_pci
        switch -- $processor/$block {
            rodod/hdma  { return [check_host_dma] }
            rodod/nvram { return [::_nvm::check_pattern] }
        }
        if {[PRIMATE_PRESENT]} { ts_skip "this chip doesn't have the processors that this test is for" }

        need_unit $processor $block
        switch -glob -- $processor/$block {
            */mutex         { check_mutex $processor }
            */timer         { check_timers $processor }
            rodod/commchnl  { check_channel }
            rodod/grcreg    { check_identity }
            rodod/flr       { check_reset }
            rodod/*space    { check_space [string range $block 0 end-5] }
            kong/hdma - kong/ptudma - bono/hdma - bono/ptudma { check_dma $processor }

            */event - */ipc { ts_skip "this test would interrupt the running firmware" }
            */tmpcam        { ts_skip "use \"memtest -b TMP\", which tests this memory" }
            */udma          { ts_skip "this test would overwrite the firmware's memory" }
            */shmem         { ts_skip "the running firmware uses this memory for its mailboxes" }
            */idle          { ts_skip "while the firmware runs, this tool can't tell a good state from a bad one" }
            rodod/stat      {
                ts_skip "this test can't find a fault, because the host and the processor read the same counter"
            }
            ape/rmu - ape/smb - ape/i2c { ts_skip "this test needs a device outside the board that responds" }
            */eth - */*space - */grcreg - kong/kong2ape { ts_skip "this test needs a test firmware on the processor" }
            */centcomm - */commchnl - */cfa - */rate - */db_ring - */cag - */tau - */cdu - */pme {
                ts_skip "this tool can't send commands to this block"
            }
            default { error "the processor $processor has no block \"$block\"" }
        }
    }

    proc registers_of {processor} { return ::[string toupper $processor] }

    # Skips the test if a part of KONG or BONO is held in reset. A board that doesn't use these processors may do this.
    proc need_unit {processor block} {
        set resets {timer 0x1  mutex 0x2  hdma 0x40  ptudma 0x40}
        if {$processor ni {kong bono} || ![dict exists $resets $block]} return

        upvar #0 [registers_of $processor] registers
        set held [reg read $registers(ctrl_soft_reset)]
        if {$held == 0xffffffff} ts_need_adapter
        if {$held & [dict get $resets $block]} { ts_skip "the board keeps this part of the processor in reset" }
    }
}

# Each processor has 16 mutexes for eight parties. It isn't known whether each register stands for a party and each bit
# for a mutex, or the other way round. So this test is written to be right in both cases. A PLACE is the number of a
# register and the number of a bit.
namespace eval _cpu {
    variable mutexes {rodod 0x3040800 ape 0x3427000 tang 0x3527000 kong 0x3903000 bono 0x3b03000}
    variable parties 8

    proc mutex_request {processor place} {
        variable mutexes
        reg write [ts_element [dict get $mutexes $processor] [lindex $place 0]] [expr {1 << [lindex $place 1]}]
    }

    # Returns the address of a register that shows granted mutexes. Writing a bit there releases the mutex, or withdraws
    # the request for it.
    proc mutex_grant {processor register} {
        variable mutexes
        variable parties
        ts_element [dict get $mutexes $processor] [expr {$parties + $register}]
    }

    proc has_mutex {processor place} {
        expr {[reg read [mutex_grant $processor [lindex $place 0]]] >> [lindex $place 1] & 1}
    }

    proc await_mutex {processor place complaint} {
        set bit [expr {1 << [lindex $place 1]}]
        ts_await [mutex_grant $processor [lindex $place 0]] $bit $bit $complaint
    }

    proc release_mutex {processor place} {
        reg write [mutex_grant $processor [lindex $place 0]] [expr {1 << [lindex $place 1]}]
    }

    # Returns two registers in which no mutex is granted, and two bits that are granted in no register. The highest ones
    # are taken.
    proc free_mutexes {processor} {
        variable parties
        set used 0
        set registers {}
        set bits {}
        for {set register 0} {$register < $parties} {incr register} {
            # Only the low 16 bits have a meaning.
            set granted [expr {[reg read [mutex_grant $processor $register]] & 0xffff}]
            if {$granted == 0} { lappend registers $register }
            set used [expr {$used | $granted}]
        }
        for {set bit 0} {$bit < 16} {incr bit} {
            if {!($used >> $bit & 1)} { lappend bits $bit }
        }
        if {[llength $registers] > 1 && [llength $bits] > 1} {
            return [concat [lrange $registers end-1 end] [lrange $bits end-1 end]]
        }
        ts_need_adapter
        error "no mutex is free"
    }

    proc prove_mutex {processor} {
        lassign [free_mutexes $processor] other_register register other_bit bit
        set owner [list $register $bit]
        set others [list [list $other_register $bit] [list $register $other_bit]]
        ts_finally {
            mutex_request $processor $owner
            await_mutex $processor $owner "a free mutex isn't granted"

            foreach other $others { mutex_request $processor $other }
            delay_msec 1
            set waiting [lmap other $others { if {[has_mutex $processor $other]} continue; set other }]
            if {[llength $waiting] != 1} {
                error "of two requests [llength $waiting] wait, and not the one whose mutex is taken"
            }
            release_mutex $processor $owner
            await_mutex $processor [lindex $waiting 0] "a mutex that was given back isn't granted to the party that waits"
            if {[has_mutex $processor $owner]} { error "a mutex that was given back is still granted" }
        } {
            foreach place [list $owner {*}$others] { release_mutex $processor $place }
        }
    }

    # Tries the mutex test up to three times, because the firmware may take one of the mutexes meanwhile. A board that
    # fails each time is broken.
    proc check_mutex {processor} {
        foreach last {0 0 1} {
            try {
                prove_mutex $processor
                return [ts_log_pass]
            } on error {reason} {
                if {$last} { error $reason }
            }
        }
    }
}

# Compares the processors' timers with the host's clock. One reading of all timers is the start for the tests of all
# processors, so that each test needs to read the timers only once more.
namespace eval _cpu {
    variable timers {delay_tmr1 1 delay_tmr2 1000 sticky_tmr 100000} ;# for each timer: the microseconds of one step
    variable wait_ms 150
    variable first_look {}

    proc look {processors} {
        variable timers
        set seen {}
        foreach processor $processors {
            upvar #0 [registers_of $processor] registers
            foreach timer [dict keys $timers] { dict set seen $processor $timer [ts_timer $registers($timer)] }
        }
        return $seen
    }

    # Returns the timers of a processor that were too slow or too fast between two readings.
    proc drifts {processor earlier later} {
        variable timers
        set wrong {}
        dict for {timer step} $timers {
            set readings [list [dict get $earlier $processor $timer] [dict get $later $processor $timer]]
            lassign [ts_compare_timer {*}$readings $step] counted expected agrees
            if {$agrees} continue
            lappend wrong "[string toupper $timer] has counted $counted steps of $step microseconds, not $expected"
        }
        return $wrong
    }

    # Checks the timers of a processor. If they seem wrong since the first reading, the processor may have been reset,
    # or the board replaced. So only two new readings can make the test fail.
    proc check_timers {processor} {
        variable first_look
        variable wait_ms
        if {$first_look ne {} && [drifts $processor $first_look [look $processor]] eq {}} { return [ts_log_pass] }

        set first_look [look {rodod ape tang kong bono}]
        delay ms $wait_ms
        set wrong [drifts $processor $first_look [look $processor]]
        if {$wrong ne {}} ts_need_adapter
        ts_check {$wrong eq {}} [join $wrong "; "]
    }
}

# Tests how the RodOD accesses the registers and the memories of the other processors. Its firmware reads them for the
# tool.
namespace eval _cpu {
    variable words 64
    # For each processor: the address of its memory for the host and for the RodOD. KONG and BONO also have a word that
    # identifies them: its two addresses, the bits to compare, and their value.
    variable spaces {
        ape  {0x3300000 0x61000000}
        tang {0x3500000 0x61200000}
        kong {0x3800000 0x61400000  0x3900004 0x61500004 0xf0000000 0x30000000}
        bono {0x3a00000 0x61600000  0x3b00004 0x61700004 0xf0000000 0x50000000}
    }

    # Compares what the host and the RodOD read. Returns the index of each word that differs, with both values. Words
    # that change meanwhile are left out.
    proc differences {host rodod count} {
        set before [ts_register_words $host $count]
        set seen [ts_firmware_words $rodod $count]
        set index -1
        set wrong {}
        foreach old $before word $seen new [ts_register_words $host $count] {
            incr index
            if {$old == $new && $word != $old} { lappend wrong $index $old $word }
        }
        return $wrong
    }

    proc check_same {what host rodod count} {
        lassign [differences $host $rodod $count] index by_host by_rodod
        ts_check {$index eq {}} "word $index of $what is $by_host for the host and $by_rodod for the RodOD"
    }

    proc check_space {owner} {
        variable spaces
        variable words
        lassign [dict get $spaces $owner] host rodod host_id rodod_id mask id
        if {$host_id eq {}} {
            if {[llength [lsort -unique [ts_register_words $host $words]]] == 1} {
                ts_need_adapter
                ts_skip "this processor runs no firmware, because its memory is empty"
            }
        } else {
            foreach {who word} [list host [reg read $host_id] RodOD [ts_firmware_words $rodod_id 1]] {
                ts_check {($word & $mask) == $id} "the $who finds another processor than [string toupper $owner]: $word"
            }
        }
        check_same "[string toupper $owner]'s memory" $host $rodod $words
    }

    # Compares the chip's number, its revision and its metal revision.
    proc check_identity {} {
        set registers 0xb1000000 ;# the address of the registers for the RodOD
        if {[reg read $::GRC(chip_num)] == 0} { error "the chip has no number" }
        check_same "the chip's identity" $::GRC(chip_num) [expr {$registers + $::GRC(chip_num)}] 3
    }

    # Checks that the RodOD sees the requests of the host. The request that reads the request window must itself be in
    # this window.
    proc check_channel {} {
        if {[is_vf]} { ts_skip "this test works only with a physical function" }
        set type 0xff10
        set window [expr {0x60200000 + 0x100 * $::current(FUNC)}]
        lassign [ts_firmware_words $window 2] request sequence
        # The firmware has already read the request from this window. So an empty window doesn't mean that the RodOD
        # can't see what the host writes.
        if {($request & 0xffff) in {0 65535}} { ts_skip "the firmware empties the window before it answers a request" }
        ts_check {($request & 0xffff) == $type} "the RodOD doesn't find the host's request, but $request"
        ts_check {($sequence & 0xffff) == $::_hwrm2util::sequence} "the RodOD finds an older request"
    }

    proc check_dma {processor} {
        variable spaces
        variable words
        if {[string match NJ_* $::current(CHIP_CFG)]} {
            ts_skip "this tool can't test the older DMA engine of this chip"
        }
        lassign [dict get $spaces $processor] host rodod
        # The list has the address for the processor itself, for the RodOD and for the host.
        ::_primate_hdma::check_copy $processor $host $words [list 0 $rodod $host]
    }

    # Tests the RodOD's DMA to the host. If `hdma_test` fails, a second request finds out whether the firmware has this
    # test at all, because not every firmware has it.
    proc check_host_dma {} {
        if {[hdma_test 0 0 0 0] eq "0"} { return [ts_log_pass] }
        try {
            ts_with_buffer buffer 16 {
                test_hwrm_mfg_hdma_test -quiet -host_src_data_addr $buffer -host_dst_data_addr [expr {$buffer + 8}] \
                    -timeout 2000 -repeat_count 1 -subtype 2 -data_len 8
            }
        } trap {TS REFUSED 65535} {} {
            ts_skip "the firmware doesn't have this test"
        }
        error "the firmware doesn't copy the host's memory"
    }

    proc check_reset {} {
        set answer [flr]
        if {$answer == -1} { ts_skip "the function wasn't reset" }
        ts_check {$answer == 0} "the function doesn't work after its reset"
    }
}
