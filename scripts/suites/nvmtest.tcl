package provide _nvm 1.0

namespace eval _nvm {
    proc check_pattern {} {
        ts_need_pci
        set answer [nvram_test_hwrm]
        if {$answer == -1} { ts_skip "the page that the test would write isn't free, or can't be known to be" }
        ts_check {$answer == 0} "the NVRAM doesn't keep the pattern"
    }

    foreach name {nvram_test nvmtest} {
        ts_suite $name {} "Writes a pattern to a free page of the NVRAM, reads it back and restores the page." check_pattern
    }
    unset name
}
