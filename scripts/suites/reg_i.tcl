# Tests the registers. The memory test also uses these procedures.
namespace eval _regtest {
    # Blocks whose names in BLK_LIST and in the tests of the production line differ from those in the register tables.
    # An empty name means that the tables don't have the block.
    variable other_names {
        rodod grc_rodod  ape grc_ape  tang grc_tang  kong grc_kong  bono grc_bono  rxp_filter rxp_mgmt_filter
        txp_0 txp0  txp_1 txp1  txp_2 txp2  txp_3 txp3  txp_4 txp4  unused_blocks {}
    }

    proc all_blocks {} { lmap block $::BLK_LIST { if {[catch { rows_of $block arrays }]} continue; set block } }

    proc blocks {} { expr {[ts_arg_exists -b] ? [list [ts_arg_value -b]] : [all_blocks]} }

    # Returns the registers or the arrays of a block. KIND is `registers` or `arrays`.
    proc rows_of {block kind} {
        variable other_names
        set block [string tolower $block]
        if {[dict exists $other_names $block]} { set block [dict get $other_names $block] }
        if {$block ne {}} { rows $block $kind }
    }

    # Returns the name, the address and the size of everything that a test may write. If a single block was asked for,
    # and it has nothing to write, the test is skipped.
    proc storage_of {block kind} {
        set storage {}
        set others {}
        foreach {name address size what} [rows_of $block $kind] {
            if {$what eq {}} { lappend storage $name $address $size } else { dict set others $what {} }
        }
        if {$storage eq {} && [ts_arg_exists -b]} {
            set reason "no [dict get {registers register arrays memory} $kind] of this block may be written"
            if {$others ne {}} { append reason ": [join [dict keys $others] {, }]" }
            ts_skip $reason
        }
        return $storage
    }

    # Whether the chip has ports 0 to 3, and the loopback as port 4. A Nimbra has ports 0 and 1, and the loopback as
    # port 2. In no-PCI mode the chip isn't known, and the result is false.
    proc has_four_ports {} { regexp {^(KQ|TQ|QJ)} $::current(CHIP_CFG) }

    # Registers that are narrower on a chip with three ports, and how many bits they have there. A chip with three ports
    # has 20 receive queues, so it needn't have the registers of the other queues.
    variable bits_of_three_ports {
        RXQ[23]?_DEMUX 0  RXQ*_DEMUX 12  FC?_TO_PFC_MAP 9  LB_HDR_STRIP_EN 3  WOL_ENABLE 2  WOL_*PKT_*ENABLE_* 2
    }

    proc width_of {name width} {
        variable bits_of_three_ports
        # A Quillet has only 16 receive queues. Without PCI, the chip could be a Quillet, and CHIP_CFG is ZV2.
        if {[regexp {^(QJ|ZV2).*:RXQ(1[6-9]|[23]\d)_DEMUX$} $::current(CHIP_CFG):$name]} { return 0 }
        if {![has_four_ports]} {
            foreach {pattern bits} $bits_of_three_ports { if {[string match $pattern $name]} { return $bits } }
        }
        return [expr {min($width, 32)}]
    }

    # Tests each bit with 0 and with 1, while its neighbours have the opposite value. Returns 0 if the chip doesn't have
    # the register, otherwise 1.
    proc test_register {name address width} {
        variable missing
        if {$width == 0} { return 0 }
        set mask [expr {(1 << $width) - 1}]
        set before [reg read $address]
        ts_finally {
            foreach pattern {0x55555555 0xaaaaaaaa} {
                set written [expr {$before & ~$mask | $pattern & $mask}]
                reg write $address $written
                set read [reg read $address]
                if {$before == $missing && $read == $missing} { return 0 }
                if {($read ^ $written) & $mask} {
                    ts_log_failure [format {%s: wrote 0x%08x to 0x%x, read 0x%08x} $name $written $address $read]
                    return 1
                }
            }
            ts_log_pass
        } {
            reg write $address $before
        }
        return 1
    }

    # The value of a register that the chip doesn't have. A block that doesn't work returns it for all its registers.
    variable missing 0xdeaddead
    proc need_some {block storage there} {
        variable missing
        if {$storage ne {} && !$there} { ts_log_failure "$block reads as $missing everywhere" }
    }

    proc test_block {block} {
        set storage [storage_of $block registers]
        set there 0
        foreach {name address width} $storage { incr there [test_register $name $address [width_of $name $width]] }
        need_some $block $storage $there
    }
}
