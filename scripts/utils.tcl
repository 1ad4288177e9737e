# 0 when the processor that runs the firmware answers, else 1.
proc ping_rodod {} {
    # Without PCI there are no requests: its state register must do.
    if {$::sys(NO_PCI)} { return [expr {[catch { reg read 0x3040004 } state] || ($state >> 24 & 0xf) != 6}] }
    return [catch { _hwrm2util::send_hwrm_req 0x0000 0x00020a01 }]
}
