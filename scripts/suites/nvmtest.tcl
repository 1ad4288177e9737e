package provide _nvm 1.0

foreach name {nvram_test nvmtest} {
    ts_suite $name {} "Writes a pattern to a free page of the NVRAM, reads it back and restores the page." {
        ts_check {[nvram_test_hwrm] == 0} "the NVRAM doesn't keep the pattern"
    }
}
unset name
