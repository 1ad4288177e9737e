# Reads and writes what the port macro's command block gives access to. The commands qsc_* work on the PCS registers of
# the SerDes core, pmi_* on its PMD registers, and pbus_* on the registers of the port macro and its MACs.
namespace eval _serdes {
    variable core 1 ;# the MDIO address of the SerDes core
    variable pcs 0 pmd 1
    variable control 0x250000 command 0x250004 status 0x250008 address 0x25000c data_in 0x250010 data_out 0x250014

    # Sends 32-bit words to the command block, and returns COUNT words. The firmware uses the block too, so it is
    # reserved first, and always released afterwards.
    proc transact {kind place words count} {
        namespace upvar ::_serdes control control command command address address data_in data_in data_out data_out
        lassign {2 0x20000 0x200 2} request granted release done
        ts_finally {
            reg write $control $request
            ts_await $control $granted $granted "the tool doesn't get access to the port macro"
            reg write $command $kind
            reg write $address $place
            foreach word $words { reg write $data_in $word }
            set reply {}
            while {[llength $reply] < $count} { lappend reply [reg read $data_out] }
            ts_await $::_serdes::status $done $done "the port macro doesn't answer"
            return $reply
        } {
            reg write $control $release
        }
    }

    proc over_mdio {target args} { transact 0x1001 0 [list $target {*}$args] 4 }

    proc target {device lane register} {
        if {[IS_TQ] || [IS_KQ2]} { error "this tool can't access the SerDes of this chip" }
        expr {$device << 27 | $::_serdes::core << 19 | [ts_number lane $lane 3] << 16 |
              [ts_number register $register 0xffff]}
    }

    proc get {device lane register} {
        format 0x%04x [expr {[lindex [over_mdio [target $device $lane $register] 0 0 0] 1] & 0xffff}]
    }

    proc put {device lane register value} {
        over_mdio [target $device $lane $register] [expr {[ts_number value $value 0xffff] << 16}] 1 0
        return
    }

    proc row {device register} { lmap lane {0 1 2 3} { get $device $lane $register } }

    proc show {device first count} {
        set end [expr {[ts_number register $first 0xffff] + [ts_number count $count 0x10000]}]
        for {set register $first} {$register < $end} {incr register} {
            puts "[format 0x%04x $register]: [row $device $register]"
        }
    }

    # Reads or writes a register of the port macro. PORT is a port's number, or `global` for the registers that all
    # ports share. The low word comes first.
    proc over_pbus {port register words count} {
        set of_port [expr {$port eq "global" ? 0x2000000 : [ts_number port $port 3]}]
        transact 0x800 [expr {$of_port | [ts_number register $register 0xffff] << 8}] $words $count
    }
}

ts_command qsc_reg_read {lane register} "Read a PCS register" { _serdes::get $_serdes::pcs $lane $register }
ts_command pmi_reg_read {lane register} "Read a PMD register" { _serdes::get $_serdes::pmd $lane $register }

ts_command qsc_reg_write {lane register value} "Write a PCS register" {
    _serdes::put $_serdes::pcs $lane $register $value
}
ts_command pmi_reg_write {lane register value} "Write a PMD register" {
    _serdes::put $_serdes::pmd $lane $register $value
}

ts_command qsc_reg_show {first {count 1}} "Show PCS registers, lane by lane" {
    _serdes::show $_serdes::pcs $first $count
}
ts_command pmi_reg_show {first {count 1}} "Show PMD registers, lane by lane" {
    _serdes::show $_serdes::pmd $first $count
}

ts_command pbus_reg_read {port register} "Read a 64-bit register of the port macro, of a port or `global`" {
    lassign [_serdes::over_pbus $port $register {} 2] low high
    format 0x%08x%08x $high $low
}
ts_command pbus_reg_write {port register value} "Write a 64-bit register of the port macro" {
    set value [ts_number value $value 0xffffffffffffffff]
    _serdes::over_pbus $port $register [list [expr {$value & 0xffffffff}] [expr {$value >> 32}]] 0
    return
}
ts_command pbus_reg_show {port first {count 1}} "Show 64-bit registers of the port macro" {
    set end [expr {[ts_number register $first 0xffff] + [ts_number count $count 0x10000]}]
    for {set register $first} {$register < $end} {incr register} {
        puts "[format 0x%04x $register]: [pbus_reg_read $port $register]"
    }
}
