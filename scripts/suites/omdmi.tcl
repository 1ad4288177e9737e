package provide _omdmi 1.0

namespace eval _omdmi {
    variable command 0x85900 address 0x85904 data {0x85920 0x85924 0x85928 0x8592c} ;# of the serial controller

    # Whether the module has acknowledged it, for which it has 10 ms.
    proc transfer {word} {
        variable command
        reg write $command $word
        for {set tries 0} {$tries < 100} {incr tries} {
            set status [reg read $command]
            if {$status == 0xffffffff} { error "the adapter doesn't answer" }
            if {($status >> 16 & 3) == 1} { return 1 }
            delay us 100
        }
        return 0
    }

    # Sixteen bytes; none: nobody answers.
    proc read_line {page offset} {
        variable command
        variable address
        variable data
        reg write $command 0x80000000 ;# the controller is on before it gets to do something
        reg write $address [expr {$page << 16 | $offset}]
        if {![transfer 0xa0000000] || ![transfer 0x90000010]} return
        binary scan [binary format i* [lmap register $data { reg read $register }]] cu* bytes
        return $bytes
    }

    # The 96 bytes that have checksums.
    proc read_page {page {first 0}} {
        for {set offset $first} {$offset < $first + 96} {incr offset 16} {
            if {[set line [read_line $page $offset]] eq {}} {
                error "the module doesn't answer at $page, offset $offset"
            }
            lappend bytes {*}$line
        }
        return $bytes
    }

    # The last byte is the sum of the others.
    proc check_sum {name bytes} {
        set sum [expr {[tcl::mathop::+ {*}[lrange $bytes 0 end-1]] & 0xff}]
        ts_check {$sum == [lindex $bytes end]} \
            [format {the %s add up to 0x%02x, not 0x%02x} $name $sum [lindex $bytes end]]
    }

    # A QSFP has its ids in the upper half of its one page, where other pages can show too.
    ts_suite omdmi_test {} "Reads the EEPROM of an SFP+ or QSFP module, and checks its sums." {
        lassign {3 {12 13 17} {24 25 30}} sfp qsfps newer
        set type [lindex [read_line 0xa0 0] 0]
        if {$type eq {}} { ts_skip "there is no module" }
        if {$type in $newer} { ts_skip "the pages of a module of type $type aren't known" }

        set is_qsfp [expr {$type in $qsfps}]
        if {$is_qsfp && [lindex [read_page 0xa0 32] end] != 0} { ts_skip "the QSFP module shows another page than its ids" }

        set identity [read_page 0xa0 [expr {$is_qsfp ? 128 : 0}]]
        lassign [expr {$is_qsfp ? [list $qsfps "a QSFP"] : [list $sfp "an SFP"]}] types name
        ts_check {[lindex $identity 0] in $types} "the module's type is [lindex $identity 0], not that of $name"
        check_sum "base ids" [lrange $identity 0 63]
        check_sum "extended ids" [lrange $identity 64 95]
        set has_diagnostics [expr {!$is_qsfp && [lindex $identity 92] & 0x40}]
        if {$has_diagnostics} { check_sum "limits of the diagnostics" [read_page 0xa2] }
    }
}
