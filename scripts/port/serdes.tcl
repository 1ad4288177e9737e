# The registers of the SerDes core, through the port macro's command block: qsc_* are the PCS's, pmi_* the PMD's.
namespace eval _serdes {
    variable core 1 ;# its MDIO address
    variable pcs 0 pmd 1
    variable control 0x250000 command 0x250004 status 0x250008 address 0x25000c data_in 0x250010 data_out 0x250014

    # Sends four words and answers four. The block is shared with the firmware: asked for, and given back in any case.
    proc transact {words} {
        namespace upvar ::_serdes control control command command address address data_in data_in data_out data_out
        lassign {2 0x20000 0x200 0x1001 2} request granted release mdio done
        reg write $control $request
        try {
            ts_await $control $granted $granted "the port macro isn't granted"
            reg write $command $mdio
            reg write $address 0
            foreach word $words { reg write $data_in $word }
            set reply [lmap word $words { reg read $data_out }]
            ts_await $::_serdes::status $done $done "the port macro doesn't answer"
            return $reply
        } finally {
            reg write $control $release
        }
    }

    proc target {device lane register} {
        if {[IS_TQ] || [IS_KQ2]} { error "the way to this chip's SerDes isn't known" }
        expr {$device << 27 | $::_serdes::core << 19 | [ts_number lane $lane 3] << 16 |
              [ts_number register $register 0xffff]}
    }

    proc get {device lane register} {
        format 0x%04x [expr {[lindex [transact [list [target $device $lane $register] 0 0 0]] 1] & 0xffff}]
    }

    proc put {device lane register value} {
        transact [list [target $device $lane $register] [expr {[ts_number value $value 0xffff] << 16}] 1 0]
        return
    }

    proc row {device register} { lmap lane {0 1 2 3} { get $device $lane $register } }

    proc show {device first count} {
        set end [expr {[ts_number register $first 0xffff] + [ts_number count $count 0x10000]}]
        for {set register $first} {$register < $end} {incr register} {
            puts "[format 0x%04x $register]: [row $device $register]"
        }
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
