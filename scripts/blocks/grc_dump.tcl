package provide _debug 1.0

ts_command is_fastboot_mode {} "Return 1 if the host has loaded the running firmware, or 0 if it comes from the NVRAM" {
    if {![_hwdbg::has_dazorez]} { return [expr {[reg read $::RODOD(bpe_stat)] >> 5 & 1}] } ;# the type of the last boot
    # A Dazorez stays in fast-boot mode until the power is switched off. The debug UART reads the mode at 0x4000e000.
    expr {$::sys(NO_PCI) ? [reg cread 0x4000e000] >> 2 & 1 : [is_fastboot_enabled]}
}

namespace eval _debug {
    variable elsewhere {GRCPF GRCVF XLMAC} ;# the numbers in these blocks aren't addresses of the chip

    proc blocks {pattern} {
        set found [lmap block [lsearch -all -inline -nocase $::BLK_LIST $pattern] {
            if {$block in $::_debug::elsewhere} continue
            set block
        }]
        if {$found eq {}} { error "no block matches \"$pattern\": BLK_LIST names them" }
        return $found
    }

    # Returns the name, the address and the size in bytes of each register in an array of names, sorted by address.
    proc entries {array} {
        upvar #0 $array addresses
        set found {}
        foreach {name address} [array get addresses] {
            if {[regexp {_UNUSED$|_addr_offset$} $name] || $address % 4} continue
            set last [expr {[info exists addresses(${name}_UNUSED)] ? $addresses(${name}_UNUSED) : $address + 3}]
            lappend found $name $address [expr {$last + 1 - $address}]
        }
        lsort -stride 3 -index 1 -integer $found
    }

    proc show_register {array name address} {
        puts [format "%07x %08x %s(%s)" $address [reg read $address] $array $name]
    }

    proc show_registers {array} {
        foreach {name address bytes} [entries $array] { if {$bytes == 4} { show_register $array $name $address } }
    }

    proc quick_grc_dump_all {{blocks *}} { foreach block [blocks $blocks] { show_registers $block } }
    proc pcie_grc_dump {} { show_registers PCIE }

    proc debug_sel_dump {{blocks *}} {
        foreach block [blocks $blocks] { if {[multiplexer $block] ne {}} { show_multiplexer $block } }
    }

    proc grc_dump_all {{blocks *}} {
        foreach block [blocks $blocks] {
            show_registers $block
            foreach {name address bytes} [entries $block] {
                if {$bytes <= 4} continue
                puts "${block}($name):"
                reg show $address $bytes
            }
        }
    }
}

ts_command grc_dump_all {{blocks *}} "Show the registers and tables of all blocks, or of those that match" {
    _debug::grc_dump_all $blocks
}
ts_command quick_grc_dump_all {{blocks *}} "Show the blocks' registers without their tables" {
    _debug::quick_grc_dump_all $blocks
}
ts_command pcie_grc_dump {} "Show the registers of the PCI Express end point" { _debug::pcie_grc_dump }

ts_command debug_sel_dump {{blocks *}} "Show the debug multiplexers of all blocks, or of those that match" {
    _debug::debug_sel_dump $blocks
}
