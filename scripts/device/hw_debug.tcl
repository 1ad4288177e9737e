package provide _hwdbg 1.0

ts_command fwutil {{what ""}} "Check that the firmware accepts requests. With nocfg, its configuration isn't changed" {
    if {$what ni {"" nocfg}} { error "fwutil: unknown option \"$what\", should be nocfg" }
    if {[ping_rodod]} { error "fwutil: [_hwrm2util::silence]" }
}

namespace eval _hwdbg {
    variable halt 0x2 ;# a bit of the register RODOD(bpe_mode)

    proc set_bits {address bits} { ts_write $address [expr {[reg read $address] | $bits}] }

    proc unlock_grcp {} {
        lassign {0x261600 0x10} protection open_to_host
        set_bits $protection $open_to_host
        return
    }

    proc is_halted {} { expr {([reg read $::RODOD(bpe_mode)] & $::_hwdbg::halt) != 0} }
}

ts_command tmon2 {{readings 1} {samples 1}} "Read the Kelvo temperature sensor. This tool can't do this" {
    puts "tmon2: this tool can't read the Kelvo temperature sensor"
}

ts_command halt_cpu {name} "Halt a processor: RODOD. `rodod run` restarts it, and so does the end of the tool" {
    ts_choice processor $name {RODOD {}}
    ts_at_end { if {[_hwdbg::is_halted]} { reset rodod } }
    _hwdbg::set_bits $::RODOD(bpe_mode) $_hwdbg::halt
    return
}

ts_command unlock_grcp {} \
    "Give the host access to watchpoints and to the firmware's controls and counters" _hwdbg::unlock_grcp
ts_command dump_primate_trace {} "Show the firmware's trace, as `primate trace` does" { primate trace }

ts_command is_4port_mode {} "Return 1 if the chip has four ports, else 0" { expr {$::current(PORT_MAX) == 4} }

ts_command fw_sync {} "Make the firmware update the second copies of its images" {
    # HWRM_FW_SYNC takes long because it writes the flash memory; it has no fields
    lassign {0x00c3 50000} request patience_ms
    ts_with_patience $patience_ms { send_hwrm_req $request }
    return
}

# Values that can be written only once: the CRID, and the lowest revisions of the firmware parts SRT and CRT that the
# chip starts.
namespace eval _hwdbg {
    proc otp_values {} {
        # The firmware returns only the values that are asked for, so this asks for all of them.
        set burnt [test_hwrm_mfg_otp_qcfg -quiet -enables 0xf]
        dict map {name field} {crid crid srtrid srt_rev_id crtrid crt_rev_id} { dict get $burnt $field }
    }
}

ts_command get_otp_vals {} "Show the one-time values" { get_otp }

ts_command promote_otp_vals {args} \
    "Burn `crid N srtrid N crtrid N`; 0 leaves a value unchanged. Returns 0, or 1 if the board already had the values" {
    set wanted [_hwdbg::otp_values]
    set burnt {crid 0 srtrid 0 crtrid 0}
    dict for {name value} $args {
        if {![dict exists $burnt $name] || ![regexp {^(0|[1-9]\d{0,4})$} $value] || $value > 0xffff} {
            error "bad value \"$name $value\": should be crid, srtrid or crtrid, and a decimal number up to 65535"
        }
        if {$value == 0 || $value == [dict get $wanted $name]} continue
        dict set wanted $name $value
        dict set burnt $name $value
    }
    if {[dict values $burnt] eq {0 0 0}} { return 1 }

    if {[set_otp {*}[dict values $burnt]] != 0} { error "the firmware hasn't burnt the values" }
    if {[set has [_hwdbg::otp_values]] ne $wanted} { error "the board has $has, and not $wanted" }
    return 0
}

ts_command promote {what} "Burn the next CRID. This always fails: use promote_otp_vals" {
    error "promote $what: nothing was burnt, because this tool doesn't know the value. Give it with -promote_otp"
}

ts_command get_crid {} "Return the CRID that is burnt into the chip" { dict get [_hwdbg::otp_values] crid }

apply {{} {
    foreach {name pattern chip} {
        IS_TQ  TQ_*  {a Tavik}     IS_TQ_A  TQ_A  {a Tavik in silicon}     IS_TQ_E  TQ_E  {an emulated Tavik}
        IS_KQ2 KQ2_* {a Skarrow2}  IS_KQ2_A KQ2_A {a Skarrow2 in silicon}  IS_KQ2_E KQ2_E {an emulated Skarrow2}
        IS_KQ  KQ_*  {a Skarrow}   IS_QJ    QJ_*  {a Quillet}
    } {
        ts_command $name {} "Return 1 if the chip is $chip, else 0" "string match $pattern \$::current(CHIP_CFG)"
    }
}}
ts_command IS_EMULATION {} "Return 1 if the chip is emulated, else 0" { expr {$::current(CHIP_BUILD) ne "ASIC"} }
ts_command PRIMATE_PRESENT {} "Return 1 if the command `primate` works with this chip, else 0" {
    expr {[IS_TQ] || [IS_QJ] || [IS_KQ2]}
}
ts_command RODOD_PRESENT {} "Return 1 if the command `rodod` works with this chip, else 0" { expr {![PRIMATE_PRESENT]} }

ts_command fw_status {} \
    "Return whether the firmware is halted, whether the host has loaded it, and whether it responds" {
    set halted [_hwdbg::is_halted]
    dict create halted $halted fastboot [is_fastboot_mode] answers [expr {!$halted && ![ping_rodod]}]
}

ts_command erase_nvram {} "Erase all of the NVRAM, as `nvm clear` does" { nvm clear }

ts_command write_nvram {file {offset 0}} "Program a raw image into the NVRAM, as `nvm prg` does" {
    nvm prg [ts_number offset $offset] [file normalize $file]
}

ts_command rodod_nvm_read {offset {words 1}} "Return 32-bit words of the NVRAM, as the firmware reads them" {
    set bytes [expr {4 * [ts_number count $words 1024]}]
    ts_with_buffer buffer 4096 {
        test_hwrm_nvm_raw_dump -quiet -host_dest_addr $buffer -offset $offset -len $bytes
        ts_host_words $buffer $words
    }
}

ts_command change_pf_mac {address} \
    "Store the selected function's MAC address, and return the address that the NVRAM then contains" {
    nvm cfg 1=[insert_colons $address] 1=
}

ts_command debug_chip_cfg {} "Show the parameters of the selected chip" {
    uplevel #0 [list parray $::current(CHIP_CFG)]
}
ts_command hw_diagnostic {} "Check the chip's blocks, as `cdbg hwdiag` does" { cdbg hwdiag }
ts_command check_rx_path {} \
    "List the stuck blocks of the receive engine, and return their number" { _detect::stuck receive_work }
ts_command check_tx_path {} \
    "List the stuck blocks of the transmit engine, and return their number" { _detect::stuck transmit_work }

ts_command check_aer_errs {} "Show the errors that PCI Express has recorded, and return the number of their kinds" {
    _pcietools::need_function
    set count 0
    foreach {kind register} {uncorrectable uc_err_status correctable corr_err_status} {
        set status [pcicfg read $::PCIE($register) 4]
        if {$status == 0} continue
        if {$status == 0xffffffff} { error "the function's configuration space can't be read" }
        puts [format "%s errors: 0x%08x" $kind $status]
        incr count
    }
    return $count
}

# Shows the chip's registers of a ring. The rings have the chip's own numbers.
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

    # Returns the value of a ring's register. WORDS is the size of a ring's entry in the table, in 32-bit words, and
    # WORD is the one to read.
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
        set mapped [ts_whole [hmem map {*}[ts_halves $address] [expr {4 * $count}]]]
        try { ts_host_words $mapped $count } finally { hmem free $mapped }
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
