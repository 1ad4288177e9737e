# A delay for scripts; emulated chips run too slowly for the time that is asked for.
proc delay_msec {ms} {
    if {$::current(CHIP_BUILD) ne "ASIC"} { set ms [expr {$ms * 10}] }
    delay ms $ms
}
