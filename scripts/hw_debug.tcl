# Makes sure that the adapter's firmware runs and takes requests; "nocfg" leaves its configuration as it is.
proc fwutil {{what ""}} {
    if {$what ni {"" nocfg}} { error "fwutil: unknown option \"$what\", should be nocfg" }
    if {[ping_rodod]} { error "fwutil: the firmware doesn't answer" }
}

package provide _hwdbg 1.0

namespace eval _hwdbg {
    proc set_bits {address bits} { reg write $address [expr {[reg read $address] | $bits}] -no_echo }

    # Stops a processor where it is; `rodod run` lets the RodOD go on.
    proc halt_cpu {name} {
        if {$name ne "RODOD"} { error "halt_cpu: unknown processor \"$name\", should be RODOD" }
        set_bits 0x3040000 0x2
        return
    }

    # Lets the host at what the chip protects: watchpoints, the firmware's controls and counters.
    proc unlock_grcp {} {
        set_bits 0x261600 0x10
        return
    }

    proc tmon2 {{readings 1} {samples 1}} { puts "tmon2: the address of the Kelvo temperature sensor isn't known" }

    proc dump_primate_trace {} { primate trace }

    foreach name {halt_cpu unlock_grcp tmon2 dump_primate_trace} { interp alias {} ::$name {} ::_hwdbg::$name }
    unset name
}
