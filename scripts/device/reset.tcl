ts_command reset {{what all}} "Reset the function (mac), the processor that runs the firmware (rodod), or both (all)" {
    if {$what ni {all mac rodod}} { error "reset: unknown option \"$what\", should be all, mac or rodod" }
    if {$what eq "rodod" && $::sys(NO_PCI)} {
        reg write 0x3040000 1 -no_echo ;# the UART takes no requests
        return
    }
    # Nor does a halted processor.
    if {$what ne "mac" && ([reg read 0x3040000] & 3) == 2} { reg write 0x3040000 1 -no_echo }
    if {$what ne "rodod"} {
        catch unload_drv ;# the function is about to lose its rings; a driver that doesn't stop is one more reason
        send_hwrm_req 0x0011 {0 0x00010000}
    }
    if {$what ne "mac"} { send_hwrm_req 0x00c0 0x00000200 }
    return
}

ts_command unload_drv {} "Unload the selected function's driver, if it is loaded" { chip_unload }

ts_command unload_all_drv {} "Unload the drivers of all physical functions" { ts_on_each_device unload_drv }
