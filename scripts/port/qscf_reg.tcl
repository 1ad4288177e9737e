package provide _qscf 1.0

namespace eval _qscf {
    variable groups {
        Main0                       0x9000 0x900e
        pmd_x1                      0x9010 0x9013
        TX_X1_Control0              0x9200 0x9202
        RX_X1_Control0              0x9220 0x9225
        RX_X1_ECC                   0x9230 0x923d
        pmd_x4                      0xc010 0xc019
        sc_x4_control               0xc050 0xc05e
        sc_x4_field_override_enable 0xc060 0xc061
        sc_x4_final_config_status   0xc070 0xc078
        TX_X4_Credit0               0xc100 0xc103
        TX_X4_Control0              0xc110 0xc114
        RX_X4_Control0              0xc130 0xc13d
        RX_X4_Fec_Control           0xc140 0xc143
        ilkn_control0               0xc330 0xc330
    }

    proc lines {} {
        foreach {group first last} $::_qscf::groups {
            lappend lines $group
            for {set register $first} {$register <= $last} {incr register} {
                lappend lines "  [format 0x%04x $register]: [::_serdes::row $::_serdes::pcs $register]"
            }
        }
        join $lines \n
    }
}

ts_command dump_qscf {{file qscf.log}} "Write the PCS registers into a file, by group and lane" {
    set text [_qscf::lines]
    set log [ts_open $file w]
    try { chan puts $log $text } finally { close $log }
}
