# Resets the selected function ("mac"), the processor that runs the firmware ("rodod"), or both ("all").
proc reset {{what all}} {
    if {$what ni {all mac rodod}} { error "reset: unknown option \"$what\", should be all, mac or rodod" }
    if {$what eq "rodod" && $::sys(NO_PCI)} {
        reg write 0x3040000 1 -no_echo ;# the UART takes no requests
        return
    }
    # Nor does a halted processor.
    if {$what ne "mac" && ([reg read 0x3040000] & 3) == 2} { reg write 0x3040000 1 -no_echo }
    if {$what ne "rodod"} { _hwrm2util::send_hwrm_req 0x0011 {0 0x00010000} }
    if {$what ne "mac"} { _hwrm2util::send_hwrm_req 0x00c0 0x00000200 }
    return
}

ts_command unload_drv {} "Unload the selected function's driver, if it is loaded" { chip_unload }

ts_command unload_all_drv {} "Unload the drivers of all physical functions" {
    set selected $::current(DEV)
    try {
        for {set number 1} {$number <= $::current(TOTAL_DEV)} {incr number} {
            device $number
            unload_drv
        }
    } finally {
        device $selected
    }
    return
}
