# Resets functions, processors and chips. After a restart, the firmware doesn't respond for some seconds, and it has
# forgotten which rings and buffers the functions had.
namespace eval _reset {
    variable start_ms 24000 ;# the longest time that a firmware needs to start
    variable settle_ms 1000 ;# the longest time until a reset takes effect

    proc unload_drivers {} {
        if {$::sys(NO_PCI)} return
        if {![info exists ::current(CARD_IDX)]} { error [ts_obstacle] } ;# no device was ever selected
        set adapter $::current(CARD_IDX)
        ts_on_each_device { if {$::current(CARD_IDX) == $adapter} { catch unload_drv } }
    }

    # Whether the firmware responds to a request, even if it refuses it.
    proc is_answered {} {
        try { send_hwrm_req 0x0000 0x00020a01 } trap {TS SILENT} {} { return 0 } on error {} {}
        return 1
    }

    # Waits until the adapter responds again. The first second doesn't count, because the reset may not have taken
    # effect yet. After that, the adapter may have left the PCI bus for some time.
    proc await_adapter {end} {
        variable settle_ms
        delay_msec $settle_ms
        while {[catch ts_need_adapter] && [clock milliseconds] < $end} { delay_msec 10 }
    }

    # Waits until the firmware runs. An emulated chip gets ten times as long, as in delay_msec. Without PCI, every chip
    # counts as emulated, so none gets longer there.
    proc await_firmware {} {
        variable start_ms
        set slowness [expr {[IS_EMULATION] && !$::sys(NO_PCI) ? 10 : 1}]
        set end [expr {[clock milliseconds] + $slowness * $start_ms}]
        await_adapter $end
        if {$::sys(NO_PCI) || [RODOD_PRESENT]} { ;# this processor has a register that shows when its firmware runs
            set left_ms [expr {$end - [clock milliseconds]}]
            ts_await $::RODOD(bpe_stat) 0xf000000 0x6000000 "RodOD reset time out" $left_ms 10
        }
        if {$::sys(NO_PCI)} return

        # The firmware may lose a request that is sent before it runs. So the first requests wait only briefly for a
        # response, and the last one is sent when the time is up. Each request waits longer than the one before, because
        # some firmware is slow.
        for {set patience_ms 500} {1} {set patience_ms [expr {$patience_ms * 11 / 10}]} {
            set last [expr {[clock milliseconds] >= $end}]
            ts_need_adapter
            if {[ts_with_patience $patience_ms is_answered]} return
            if {$last} { error "the firmware doesn't answer after its reset" }
        }
    }

    # Writes a register that restarts a processor, and returns when its firmware runs again.
    proc start_anew {register value} {
        unload_drivers
        reg write $register $value
        await_firmware
    }

    proc run_rodod {} {
        if {[_hwdbg::is_halted]} { start_anew $::RODOD(bpe_mode) 0 } else { ts_write $::RODOD(bpe_mode) 0 }
    }
}

ts_command reset_cpu {name} "Restart a processor by its register, and wait for its firmware: RODOD" {
    ts_choice processor $name {RODOD {}}
    _reset::start_anew $::RODOD(bpe_mode) 0x1
}

ts_command primate_reset {} "Restart the processors of a Tavik, Quillet or Skarrow2, and wait for their firmware" {
    if {![PRIMATE_PRESENT]} { error "this chip has a RodOD: use \"reset rodod\"" }
    set fastboot_mode 0xc000e000
    _reset::start_anew $fastboot_mode 0x1
}

ts_command reset {{what all}} "Reset the function (mac), restart the firmware (rodod), or do both (all)" {
    if {$what ni {all mac rodod}} { error "reset: unknown option \"$what\", should be all, mac or rodod" }

    # If the firmware's processor is halted, it can't take a request for a reset, so it is restarted first.
    if {$what eq "rodod" || ($what eq "all" && [_hwdbg::is_halted])} {
        if {!$::sys(NO_PCI) && [PRIMATE_PRESENT]} { primate_reset } else { reset_cpu RODOD }
    }
    if {$what eq "rodod"} return

    lassign {1 2 5000} this_function with_pcie patience_ms
    # The reset takes the driver's rings away. If the driver can't be unloaded, the reset is still useful, so it isn't
    # left out.
    catch unload_drv
    ts_with_patience $patience_ms { test_hwrm_func_reset -quiet -func_reset_level $this_function }
    if {$what eq "all"} { test_hwrm_fw_reset -quiet -selfrst_status $with_pcie } ;# takes effect at the next warm boot
    return
}

ts_command unload_drv {} "Unload the selected function's driver, if it is loaded" { chip_unload }

ts_command unload_all_drv {} "Unload the drivers of all physical functions" {
    set failures {}
    ts_on_each_device {
        if {[catch unload_drv reason]} { lappend failures [string trimright "device $::current(DEV): $reason" {: }] }
    }
    if {$failures ne {}} { error "not unloaded properly: [join $failures {; }]" }
}
