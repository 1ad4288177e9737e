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

ts_command get_crid {} "Answer the CRID that is burnt into the chip" { dict get [_hwdbg::otp_values] crid }

# Which chip the selected function is of: _A is the silicon, _E a platform that stands in for it.
apply {{} {
    foreach {name pattern} {
        IS_TQ TQ_*  IS_TQ_A TQ_A  IS_TQ_E TQ_E  IS_KQ KQ_*  IS_KQ2 KQ2_*  IS_KQ2_A KQ2_A  IS_KQ2_E KQ2_E  IS_QJ QJ_*
    } {
        proc ::$name {} "string match $pattern \$::current(CHIP_CFG)"
    }
}}
proc IS_EMULATION {} { expr {$::current(CHIP_BUILD) ne "ASIC"} }
proc PRIMATE_PRESENT {} { expr {[IS_TQ] || [IS_QJ] || [IS_KQ2]} }
proc RODOD_PRESENT {} { expr {![PRIMATE_PRESENT]} }

ts_command debug_chip_cfg {} "Show the parameters of the selected chip" {
    uplevel #0 [list parray $::current(CHIP_CFG)]
}
ts_command hw_diagnostic {} "Check the chip's blocks, as `cdbg hwdiag` does" { cdbg hwdiag }
ts_command check_rx_path {} "Name what is stuck in the receive engine, and count it" { _detect::stuck receive_work }
ts_command check_tx_path {} "Name what is stuck in the transmit engine, and count it" { _detect::stuck transmit_work }

ts_command check_aer_errs {} "Show the errors that PCI Express has recorded, and answer how many kinds there are" {
    set count 0
    foreach {kind register} {uncorrectable uc_err_status correctable corr_err_status} {
        set status [pcicfg read $::PCIE($register) 4]
        if {$status == 0} continue
        puts [format "%s errors: 0x%08x" $kind $status]
        incr count
    }
    return $count
}

# The rings as the chip has them, by its own numbers.
namespace eval _hwdbg {
    variable transmit_rings 340
    variable rings {
        tx   {block BDETBD prefix bde_ last 339 producer bd_producer_idx consumer bd_req_consumer_idx
              decoders {descriptor extension}}
        rx   {block BDERBD prefix bde_ last 483 producer bd_producer_idx consumer bd_req_consumer_idx
              decoders {descriptor extension}}
        cmpl {block CAG    prefix {}   last 603 producer producer_index  consumer consumer_index
              decoders {completion completion_tail}}
    }

    # WORDS is the size of a ring's entry in the table, and WORD the one to read.
    proc ring_register {kind ring name {words 1} {word 0}} {
        set about [ts_choice kind $kind $::_hwdbg::rings]
        set name [expr {[dict exists $about $name] ? [dict get $about $name] : "[dict get $about prefix]$name"}]
        set index [expr {[ts_number ring $ring [dict get $about last]] * $words + $word}]
        expr {[reg read [ts_element [set ::[dict get $about block]($name)] $index]]}
    }

    proc ring_address {kind ring name} {
        expr {[ring_register $kind $ring $name 2 0] | [ring_register $kind $ring $name 2 1] << 32}
    }

    proc ring_state {kind ring} {
        set control [ring_register $kind $ring rcb_9_ring_control]
        dict create enabled [expr {$control & 1}] size [expr {$control >> 2}] \
            producer [ring_register $kind $ring producer] consumer [ring_register $kind $ring consumer]
    }

    proc host_words {address count} {
        set mapped [lindex [hmem map [expr {$address & 0xffffffff}] [expr {$address >> 32}] [expr {4 * $count}]] 0]
        try {
            for {set word 0} {$word < $count} {incr word} { lappend words [hmem read [ts_element $mapped $word]] }
            return $words
        } finally {
            hmem free $mapped
        }
    }

    proc ring_entry {kind ring index} {
        set offset [expr {16 * $index}]
        set paging [ring_register $kind $ring rcb_11_pte_control]
        if {!($paging & 1)} {
            return [host_words [expr {[ring_address $kind $ring rcb_2_3_host_phy_adr0] + $offset}] 4]
        }

        set page_bits [expr {$paging >> 3 & 31}]
        set table [ring_address $kind $ring rcb_0_1_host_pta]
        lassign [host_words [expr {$table + 8 * ($offset >> $page_bits)}] 2] low high
        host_words [expr {($high << 32 | $low) + $offset % (1 << $page_bits)}] 4
    }
}

ts_command decode_ring {tx|rx|cmpl ring {first 0} {count 16}} "Show entries of a ring; FIRST must begin a packet" {
    set kind ${tx|rx|cmpl}
    set state [_hwdbg::ring_state $kind $ring]
    dict with state {}
    if {!$enabled || $size == 0} { error "the chip's registers show no enabled $kind ring $ring" }
    set first [ts_number entry $first [expr {$size - 1}]]
    set count [expr {min([ts_number count $count], $size)}]

    puts "$kind ring $ring: $size entries, producer $producer, consumer $consumer"
    set is_second 0
    for {set done 0} {$done < $count} {incr done} {
        set index [expr {($first + $done) % $size}]
        set decoder [lindex [dict get $_hwdbg::rings $kind decoders] $is_second]
        set text [_decode_mq::$decoder {*}[_hwdbg::ring_entry $kind $ring $index]]
        set is_second [expr {[lindex $text 0] in $_decode_mq::with_second_entry}]
        puts [format "%5d: %s" $index $text]
    }
}

ts_command dump_tx_bds {ring {first 0} {count 16}} "Show a transmit ring" { decode_ring tx $ring $first $count }
ts_command dump_rx_bds {ring {first 0} {count 16}} "Show a receive ring" { decode_ring rx $ring $first $count }
ts_command dump_cmpl_rec {ring {first 0} {count 16}} "Show a completion ring" { decode_ring cmpl $ring $first $count }
