namespace eval _memtest {
    proc mem_help {} { help memtest }

    proc memory_test {block} {
        foreach {name address words} [::_regtest::storage_of $block arrays] {
            if {[catch { march $address $words } fault]} { ts_log_failure "$name: $fault" } else { ts_log_pass }
        }
    }
}
