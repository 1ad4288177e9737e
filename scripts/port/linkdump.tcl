package provide _access_phy 1.0

namespace eval _access_phy {
    # For each line: the PCS register, the lowest bit of the value, and its mask. In the line for the FEC, BASE-R FEC
    # has the lowest bit, and RS FEC the other bits.
    variable status {
        "SerDes model"      0x900e 0  0x3f
        "port mode"         0x9000 4  0x7
        "speed id asked"    0xc050 0  0xff
        "speed id running"  0xc070 8  0xff
        "speed change done" 0xc051 1  0x1
        "receiver locked"   0xc012 0  0x1
        "link"              0xc161 1  0x1
        "FEC"               0xc078 1  0x75
        "autoneg enables"   0xc1c0 8  0x7
        "autoneg complete"  0xc1e9 15 0x1
    }

    proc dump_phy {} {
        set lines [lmap {name register low mask} $::_access_phy::status {
            set values [lmap value [::_serdes::row $::_serdes::pcs $register] { expr {$value >> $low & $mask} }]
            if {$name eq "link"} { ;# if bit 2 of 0xc160 is set, the lane has a fault, and no link
                set faults [::_serdes::row $::_serdes::pcs 0xc160]
                set values [lmap value $values fault $faults { expr {$fault & 4 ? 0 : $value} }]
            }
            list $name {*}$values
        }]
        foreach line [list {lane 0 1 2 3} {*}$lines] { puts [format "%-18s %4s %4s %4s %4s" {*}$line] }
        if {[IS_KQ] || [IS_QJ]} return ;# only a Nimbra has this PLL
        puts [format "%-18s %4s" "PLL locked" [expr {[reg read $::IPC(lcpll_e28_lock)] & 1}]]
    }
}
