ts_command ping_rodod {} "Return 0 if the processor that runs the firmware responds, else 1" {
    # Without PCI, the tool can't send requests. If the processor is a RodOD, its state register shows whether it runs.
    # A Dazorez has no such register that the debug UART can read, so it is enough if the chip responds.
    if {$::sys(NO_PCI)} {
        set running 6
        if {[catch { _hwdbg::has_dazorez } dazorez]} { return 1 }
        if {$dazorez} { return 0 }
        return [expr {[catch { reg read $::RODOD(bpe_stat) } state] || ($state >> 24 & 0xf) != $running}]
    }
    # This request is sent without its template to save time, because this runs each time a driver is loaded.
    lassign {0x0000 0x00020a01} ver_get interface_1_10_2
    return [catch { send_hwrm_req $ver_get $interface_1_10_2 }]
}

ts_command disable_rodod {} "Halt the processor that runs the firmware" { rodod halt }
ts_command enable_rodod {} "Let the halted processor that runs the firmware continue" { rodod run }

ts_command is_vf {} "Return 1 if a virtual function is selected, else 0" { string match *.* $::current(DEV) }
ts_command pfnum {} "Return the number of the selected physical function, or of the virtual function's parent" {
    if {![info exists ::current(PCI_FUNC)]} { error [ts_obstacle] } ;# no device was ever selected
    set ::current(PCI_FUNC)
}

ts_command vfnum {} "Return N if the virtual function DEVICE.N is selected" {
    if {![is_vf]} { error "Refused: the selected function isn't a virtual function" }
    lindex [split $::current(DEV) .] 1
}

ts_command num_vfs {} "Return how many virtual functions of the selected function are enabled" {
    llength [lsearch -all [device vf_list] $::current(DEV).*]
}
ts_command ascii2dec {text} "Return the codes of a text's characters" {
    lmap letter [split $text {}] { scan $letter %c }
}
