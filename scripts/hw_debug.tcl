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

proc is_4port_mode {} { expr {$::current(PORT_MAX) == 4} }

# Has the firmware bring its second copies of the images up to date. Answers nothing, or what went wrong.
proc fw_sync {} { expr {[catch { _hwrm2util::send_hwrm_req 0x00c3 } why] ? $why : ""} }

# The one-time values: the CRID, and the lowest revisions of SRT and CRT that the chip will start.
namespace eval _hwdbg {
    proc otp_values {} {
        lassign [::_hwrm2util::send_hwrm_req 0x0208 {0 0}] - - - first second
        dict create crid [expr {$first & 0xffff}] srtrid [expr {$first >> 16}] crtrid [expr {$second & 0xffff}]
    }
}

proc get_otp_vals {} { get_otp }

# Burns the values of "crid N srtrid N crtrid N"; 0 leaves one alone. Answers 0, or 1 when the board has them already.
proc promote_otp_vals {args} {
    set wanted [_hwdbg::otp_values]
    set burnt {crid 0 srtrid 0 crtrid 0}
    dict for {name value} $args {
        if {![dict exists $burnt $name] || ![regexp {^(0|[1-9]\d{0,4})$} $value] || $value > 0xffff} {
            error "bad value \"$name $value\": should be crid, srtrid or crtrid, and a number of 16 bits"
        }
        set has [dict get $wanted $name]
        if {$value == 0 || $value == $has} continue
        if {$has & ~$value} { error "$name is $has and can't become $value: a bit that is burnt stays" }
        dict set wanted $name $value
        dict set burnt $name $value
    }
    if {[dict values $burnt] eq {0 0 0}} { return 1 }

    if {[set_otp {*}[dict values $burnt]] != 0} { error "the firmware doesn't burn the values" }
    if {[set has [_hwdbg::otp_values]] ne $wanted} { error "the board has $has, and not $wanted" }
    return 0
}

proc promote {what} { error "promote $what: the value to burn isn't known to this tool; give it with -promote_otp" }
