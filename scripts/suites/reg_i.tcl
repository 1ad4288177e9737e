# The register test, and what it shares with the memory test.
namespace eval _regtest {
    # Where BLK_LIST and the line's tests name a block otherwise than the register tables, which may not have it.
    variable other_names {
        rodod grc_rodod  ape grc_ape  tang grc_tang  kong grc_kong  bono grc_bono  rxp_filter rxp_mgmt_filter
        txp_0 txp0  txp_1 txp1  txp_2 txp2  txp_3 txp3  txp_4 txp4  unused_blocks {}
    }

    proc all_blocks {} { lmap block $::BLK_LIST { if {[catch { rows_of $block arrays }]} continue; set block } }

    proc blocks {} { expr {[ts_arg_exists -b] ? [list [ts_arg_value -b]] : [all_blocks]} }

    # KIND: registers or arrays.
    proc rows_of {block kind} {
        variable other_names
        set block [string tolower $block]
        if {[dict exists $other_names $block]} { set block [dict get $other_names $block] }
        if {$block ne {}} { rows $block $kind }
    }

    # Name, address and size of what a test may write. The test of a single block without any is skipped.
    proc storage_of {block kind} {
        set storage {}
        set others {}
        foreach {name address size what} [rows_of $block $kind] {
            if {$what eq {}} { lappend storage $name $address $size } else { dict set others $what {} }
        }
        if {$storage eq {} && [ts_arg_exists -b]} {
            set none "no [dict get {registers register arrays memory} $kind] of this block"
            if {$others eq {}} { ts_skip "$none is known" }
            ts_skip "$none may be written: [join [dict keys $others] {, }]"
        }
        return $storage
    }

    # Every bit as 0 and as 1, beside neighbours that have the other value.
    proc test_register {name address width} {
        set mask [expr {(1 << min($width, 32)) - 1}]
        set before [reg read $address]
        ts_finally {
            foreach pattern {0x55555555 0xaaaaaaaa} {
                set written [expr {$before & ~$mask | $pattern & $mask}]
                reg write $address $written
                set read [reg read $address]
                if {($read ^ $written) & $mask} {
                    set text [format {%s: wrote 0x%08x to 0x%x, read 0x%08x} $name $written $address $read]
                    return [ts_log_failure $text]
                }
            }
            ts_log_pass
        } {
            reg write $address $before
        }
    }

    proc test_block {block} {
        foreach {name address width} [storage_of $block registers] { test_register $name $address $width }
    }
}
