package provide _camtest 1.0

# Tests the TCAMs of the classifier. One register selects an entry, and others take its mask and its data. Writing the
# last word of the data stores both. To read an entry of a Nimbra or Skarrow, its rows are read: first the data of GROUP
# entries, and then their masks. On a Tavik or Quillet, GROUP is 0, and the mask is read from the registers that also
# take it.
namespace eval _camtest {
    # The addresses are those of the receive engine. If the mask registers count `down`, the first one has the highest
    # word.
    variable columns {title entries bits select mask mask_words counts data data_words group}
    variable nimbra {
        {L2 context}       1024 167 0x10000ac 0x1000180 6 up   0x10001c0 6 1
        profile            1024 81  0x1016090 0x10160a0 3 up   0x10160b0 4 1
        wildcard           1024 80  0x1016204 0x1016240 3 up   0x1016280 3 4
        {source property}  512  89  0x1000484 0x1000488 3 down 0x10004a0 3 1
        {IPv6 prefix}      256  65  0x1000110 0x1000114 3 down 0x1000120 3 1
    }
    variable skarrow [string map {167 171 89 93 0x10001c0 0x10003a0 0x1000488 0x10004c4 0x10004a0 0x10004e0} $nimbra]
    variable bridge {bridge 1024 80 0x1000790 0x1000794 3 down 0x10007a0 4 1} ;# only the transmit engine has this TCAM
    variable tavik {
        {L2 context} 1024 213 0xba121104 0xba121120 8 up 0xba121140 8 0
        profile      256  94  0xba121304 0xba121310 4 up 0xba121320 4 0
    }
    variable quillet {{L2 context} 128 213 0xba121104 0xba121120 8 up 0xba121140 8 0}

    # Returns a dictionary for each TCAM. Those of the receive engine come first.
    proc tcams {} {
        variable columns
        variable bridge
        switch -glob $::current(CHIP_CFG) {
            NJB_*   { lassign {nimbra 0x1000000} chip transmit }
            KQ_*    { lassign {skarrow 0x1000000} chip transmit }
            TQ_*    { lassign {tavik -0x1000000} chip transmit }
            QJ_*    { lassign {quillet -0x1000000} chip transmit }
            default { ts_skip "this tool can't access the TCAMs of this chip" }
        }
        set tcams {}
        foreach {engine distance rows} [list \
            receive 0 [set ::_camtest::$chip] \
            transmit $transmit [concat [set ::_camtest::$chip] [expr {[RODOD_PRESENT] ? $bridge : {}}]] \
        ] {
            foreach $columns $rows {
                set tcam [dict create title "$engine $title"]
                foreach column {entries bits mask_words counts data_words group} { dict set tcam $column [set $column] }
                foreach column {select mask data} { dict set tcam $column [expr {[set $column] + $distance}] }
                lappend tcams $tcam
            }
        }
        return $tcams
    }

    proc registers {first count} {
        set registers {}
        for {set word 0} {$word < $count} {incr word} { lappend registers [ts_element $first $word] }
        return $registers
    }

    proc mask_registers {tcam} {
        set registers [registers [dict get $tcam mask] [dict get $tcam mask_words]]
        expr {[dict get $tcam counts] eq "up" ? $registers : [lreverse $registers]}
    }

    proc read_row {tcam row} {
        reg write [dict get $tcam select] $row
        ts_register_words [dict get $tcam data] [dict get $tcam mask_words]
    }

    # Returns the data and the mask of an entry, each with the lowest word first.
    proc read_entry {tcam index} {
        set group [dict get $tcam group]
        if {$group == 0} {
            return [list [read_row $tcam $index] [lmap register [mask_registers $tcam] { reg read $register }]]
        }
        set row [expr {$index / $group * 2 * $group + $index % $group}]
        list [read_row $tcam $row] [read_row $tcam [expr {$row + $group}]]
    }

    proc write_data {tcam data} {
        foreach register [registers [dict get $tcam data] [dict get $tcam data_words]] word $data {
            reg write $register [expr {$word eq {} ? 0 : $word}]
        }
    }

    proc write_entry {tcam index data mask} {
        reg write [dict get $tcam select] $index
        foreach register [mask_registers $tcam] word $mask { reg write $register $word }
        write_data $tcam $data
    }

    # Runs SCRIPT, and then restores the entry and the selection.
    proc with_entry {tcam index script} {
        set selected [reg read [dict get $tcam select]]
        set before [read_entry $tcam $index]
        ts_finally { uplevel 1 $script } {
            write_entry $tcam $index {*}$before
            reg write [dict get $tcam select] $selected
        }
    }

    # Returns the bits of data and mask that can be 0 and 1. Neighbouring bits have opposite values during the test. No
    # frame matches such an entry.
    proc kept_bits {tcam index} {
        lassign {0x55555555 0xaaaaaaaa} even odd
        with_entry $tcam $index {
            foreach pattern [list $even $odd] {
                set words [lrepeat [dict get $tcam mask_words] $pattern]
                write_entry $tcam $index $words $words
                lappend seen [concat {*}[read_entry $tcam $index]]
            }
        }
        lmap first [lindex $seen 0] second [lindex $seen 1] {
            expr {$first & ~$second & $even | $second & ~$first & $odd}
        }
    }

    proc check_tcam {tcam} {
        set words [dict get $tcam mask_words]
        set width {}
        for {set bits [dict get $tcam bits]} {[llength $width] < $words} {incr bits -32} {
            lappend width [expr {(1 << max(0, min(32, $bits))) - 1}]
        }
        lappend width {*}$width ;# once for the data, and once for the mask
        for {set index 0} {$index < [dict get $tcam entries]} {incr index} {
            set lost [lmap kept [kept_bits $tcam $index] all $width { format %08x [expr {$all & ~$kept}] }]
            ts_check {[string trim [join $lost {}] 0] eq {}} "entry $index loses bits of its data and mask: $lost"
        }
    }

    ts_suite cam_test {-case RANGE} "Writes, reads back and restores the entries of the classifier's TCAMs, one by one.
A frame that passes meanwhile may miss one. The cases are the receive engine's TCAMs, then the transmit engine's." {
        ::_l2utils::need_idle_driver
        foreach tcam [tcams] { ts_case [incr number] [dict get $tcam title] { check_tcam $tcam } }
    }
}
