ts_command nb_dbg_mux_dump_blk {block} "Show the lines of a block's debug multiplexer that aren't 0" {
    set block [string toupper $block]
    if {$block ni $::BLK_LIST || ![_debug::has_multiplexer $block]} {
        error "no block \"$block\" with a debug multiplexer"
    }
    upvar #0 $block registers
    set select [reg read $registers(dbg_select)]
    set enable [reg read $registers(dbg_dword_enable)]
    set shown {}
    try {
        reg write $registers(dbg_dword_enable) 0xff
        for {set line 0} {$line < 256} {incr line} {
            reg write $registers(dbg_select) $line
            set words [lmap word {0 1 2 3 4 5 6 7} { reg read [ts_element $registers(dbg_out_data) $word] }]
            if {[tcl::mathop::| {*}$words]} { append shown [format "\n  %3d:[string repeat " %08x" 8]" $line {*}$words] }
        }
    } finally {
        reg write $registers(dbg_select) $select
        reg write $registers(dbg_dword_enable) $enable
    }
    puts "$block:[expr {$shown eq {} ? { all lines are 0} : $shown}]"
}

ts_command nb_dbg_mux_dump_all {} "Show the debug multiplexers of all blocks" debug_sel_dump
