ts_command reset {{what all}} "Reset the function (mac), the processor that runs the firmware (rodod), or both (all)" {
    if {$what ni {all mac rodod}} { error "reset: unknown option \"$what\", should be all, mac or rodod" }

    # The UART takes no requests, nor does a halted processor.
    if {$what eq "rodod" && $::sys(NO_PCI)} { return [reset_cpu RODOD] }
    if {$what ne "mac" && [_hwdbg::is_halted]} { reset_cpu RODOD }

    lassign {1 2} this_function with_pcie
    if {$what ne "rodod"} {
        catch unload_drv ;# the function is about to lose its rings; a driver that doesn't stop is one more reason
        test_hwrm_func_reset -quiet -func_reset_level $this_function
    }
    if {$what ne "mac"} { test_hwrm_fw_reset -quiet -selfrst_status $with_pcie }
    return
}

ts_command unload_drv {} "Unload the selected function's driver, if it is loaded" { chip_unload }

ts_command unload_all_drv {} "Unload the drivers of all physical functions" { ts_on_each_device unload_drv }
