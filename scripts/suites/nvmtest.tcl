package provide _nvm 1.0

namespace eval _nvm {
    proc check_pattern {} {
        ts_need_pci
        rodod_nvm_read 0x3000 ;# if the firmware is silent or refuses requests, this fails, and says why
        set answer [nvram_test_hwrm]
        if {$answer == -1} { ts_skip "the NVRAM has no page that is certainly free" }
        ts_check {$answer == 0} "the pattern can't be written to the NVRAM and read back"
    }

    foreach name {nvram_test nvmtest} {
        ts_suite $name {} "Writes a pattern to a free page of the NVRAM, reads it back and restores the page." check_pattern
    }
    unset name
}
