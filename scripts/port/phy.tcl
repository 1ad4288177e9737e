# Reads and writes the PHYs inside and outside the chip, and the optical module of the port.
package provide _access_phy 1.0

namespace eval _access_phy {
    variable clause22 0x7000 clause45 0x7008
    variable operations {address 0 write 1 read 2}

    # Carries out one access on the MDIO bus. PART is the number of the register in clause 22, and of the PHY's device
    # in clause 45.
    proc cycle {clause operation phy part data} {
        set mii_command $::IPC(nw_serdes_mdio_comm)
        set running 0x20000000
        set word [expr {[dict get $::_access_phy::operations $operation] << 26 | [ts_number address $phy 31] << 21 |
                        [ts_number "register or device" $part 31] << 16 | [ts_number value $data 0xffff]}]
        reg write $::IPC(nw_serdes_mdio_mode) $clause
        reg write $mii_command [expr {$running | $word}]
        ts_await $mii_command $running 0 "the access to the PHY's registers doesn't end"
        # The register has the result only after the cycle has ended.
        format 0x%04x [expr {[reg read $mii_command] & 0xffff}]
    }

    # Reads or writes a register of an external PHY. REGISTER is a number for clause 22, or DEVICE.NUMBER for clause 45.
    proc external {operation phy register {value 0}} {
        variable clause22
        variable clause45
        if {![regexp {^(.*)\.(.*)$} $register - device number]} {
            return [cycle $clause22 $operation $phy $register $value]
        }
        cycle $clause45 address $phy $device $number
        cycle $clause45 $operation $phy $device $value
    }

    proc check_words {operation value} {
        ts_choice operation $operation {read {} write {}}
        if {($operation eq "write") != ($value ne {})} {
            error "Refused: a write needs a value, and a read must have none"
        }
    }
}

ts_command phy {read|write lane device.register {value {}}} "Access the SerDes: device 0 is its PCS, 1 its PMD" {
    _access_phy::check_words ${read|write} $value
    if {![regexp {^([01])\.(.*)$} ${device.register} - device register]} {
        error "bad register \"${device.register}\": should be 0.NUMBER or 1.NUMBER"
    }
    if {$value eq {}} { _serdes::get $device $lane $register } else { _serdes::put $device $lane $register $value }
}

ts_command extphy {read|write address register {value {}}} \
    "Access an external PHY; DEVICE.REGISTER stands for a register of clause 45" {
    _access_phy::check_words ${read|write} $value
    if {$value eq {}} { return [_access_phy::external read $address $register] }
    _access_phy::external write $address $register $value
    return
}

ts_command extphy_dump {address {device {}}} "Show the first 32 registers of an external PHY or of its device" {
    for {set register 0} {$register < 32} {incr register} {
        set name [join [concat $device $register] .]
        puts [format "%5s: %s" $name [extphy read $address $name]]
    }
}

ts_command gphy_dump {address} "Show the registers of an external gigabit PHY" { extphy_dump $address }

ts_command phy_dump {} "Show the PCS registers, by group and lane" { puts [_qscf::lines] }
ts_command linkdump {} "Show the state of the SerDes and its link, lane by lane" { _access_phy::dump_phy }

ts_command read_sfp_eeprom {} "Show the ids of the port's optical module, as the firmware has read them" {
    set bytes [binary format c* [lindex [_omdmi::read_ids] 1]]
    for {set offset 0} {$offset < 256} {incr offset 16} {
        set line [string range $bytes $offset $offset+15]
        set pairs [regsub -all .. [binary encode hex $line] {& }]
        puts [format "%02x: %s %s" $offset $pairs [regsub -all {[^ -~]} $line .]]
    }
}
