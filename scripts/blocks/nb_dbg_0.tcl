namespace eval _debug {
    # Finds the debug multiplexer of a block. Returns the registers that select a line and its words, the first register
    # that shows the words, and the number of words. On later chips the multiplexer is a block of its own. Returns
    # nothing if no multiplexer is known.
    proc multiplexer {block} {
        foreach owner [list $block ${block}_dbgmux] {
            if {[catch { ::_regtest::rows_of $owner registers } registers]} return
            foreach {name address - what} $registers { set at($name) $address; set gone($name) [expr {$what ne {}}] }
            if {![info exists at(DBG_SELECT)]} return
            if {$gone(DBG_SELECT)} continue
            foreach {name address words -} [::_regtest::rows_of $owner arrays] {
                if {$name eq "DBG_OUT_DATA"} { return [list $at(DBG_SELECT) $at(DBG_DWORD_ENABLE) $address $words] }
            }
        }
    }

    proc show_multiplexer {block} {
        lassign [multiplexer $block] select enable data words
        set before [list [reg read $select] [reg read $enable]]
        set shown {}
        ts_finally {
            reg write $enable 0xff
            for {set line 0} {$line < 256} {incr line} {
                reg write $select $line
                set values [ts_register_words $data $words]
                if {[tcl::mathop::| {*}$values]} {
                    append shown [format "\n  %3d:[string repeat " %08x" $words]" $line {*}$values]
                }
            }
        } {
            foreach register [list $select $enable] value $before { reg write $register $value }
        }
        puts "$block:[expr {$shown eq {} ? { all lines are 0} : $shown}]"
    }
}

ts_command nb_dbg_mux_dump_blk {block} "Show the lines of a block's debug multiplexer that aren't 0" {
    set block [string toupper $block]
    if {$block ni $::BLK_LIST || [_debug::multiplexer $block] eq {}} {
        error "no block \"$block\" with a debug multiplexer"
    }
    _debug::show_multiplexer $block
}

ts_command nb_dbg_mux_dump_all {} "Show the debug multiplexers of all blocks" debug_sel_dump
