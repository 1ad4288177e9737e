namespace eval _memtest {
    proc mem_help {} { help memtest }

    # A driver's rings lie in these memories: the adapter would write the next frame to where a test's pattern points.
    proc need_idle_adapter {} {
        if {$::current(DRV_STATE) eq "NONE"} return ;# without PCI
        set adapter $::current(CARD_IDX)
        ts_on_each_device {
            if {$::current(CARD_IDX) != $adapter} continue
            foreach function [list $::current(DEV) {*}[device vf_list]] {
                if {$function ne $::current(DEV)} { device $function -no_display }
                if {$::current(DRV_STATE) in {UNLOADED FOUND SETUP}} continue
                ts_skip "device $function has its driver loaded: unload it first"
            }
        }
    }

    proc memory_test {block} {
        foreach {name address words} [::_regtest::storage_of $block arrays] {
            if {[catch { march $address $words } fault]} { ts_log_failure "$name: $fault" } else { ts_log_pass }
        }
    }
}
