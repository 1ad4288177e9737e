namespace eval _memtest {
    proc mem_help {} { help memtest }

    proc memory_test {block} {
        set tested 0
        foreach {name address words} [::_regtest::rows_of $block arrays] {
            foreach {start count} [::_regtest::storage_in $address $words] {
                if {[catch { march $start $count } fault]} { ts_log_failure "$name: $fault" } else { ts_log_pass }
                incr tested
            }
        }
        if {!$tested && [ts_arg_exists -b]} { ts_skip "no memory of this block is known that a test may write" }
    }
}
