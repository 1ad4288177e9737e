# Tests the classification engines: each test programs an entry, and checks that looped frames are treated as the entry
# says.
package provide _cfa_ar 1.0
package provide _cfa_tcam 1.0
package provide _cfa_veb 1.0
package provide _cfa_lk 1.0
package provide _cfa_eem 1.0

namespace eval _cfa_ar {
    variable options {-lb XMAC -case RANGE -link_speed SPEED}

    ts_suite cfa_ar $options "Action records of each format drop and pass frames (cases 1000 to 1007)." {
        looped {{set_act_rec rx} {set_act_rec tx}} action_record_cases
    }
    ts_suite cfa_tcam $options "Filters match by address and tag, and the lowest wins (cases 1 to 8)." {
        looped {{set_act_rec rx} {set_act_rec tx}} tcam_cases
    }
    ts_suite cfa_veb $options "The bridge chooses a frame's ports by address and tag (cases 1 and 2)." {
        looped set_veb_filter bridge_cases
    }
    ts_suite cfa_lk $options "Exact and wildcard keys lead frames to their records (cases 1 to 8)." {
        looped {{set_act_rec rx} {set_act_rec tx}} lookup_cases
    }
    ts_suite cfa_eem $options \
        "Exact keys in host memory lead frames to their records (cases 1 and 2)." { with_host_tables host_key_cases }
    ts_suite cfa_mcr $options "A received frame is copied to each member of a group (cases 1 to 3)." {
        looped {{set_act_rec rx} {set_act_rec tx}} { group_cases rx }
    }
    ts_suite cfa_mcr_tx $options "A sent frame is copied to each member of a group (cases 1 to 3)." {
        looped {{set_act_rec rx} {set_act_rec tx}} { group_cases tx }
    }
    ts_suite cfa_counter $options \
        "A record counts its frames, and the chip reports the count to the host (cases 1 and 2)." {
        if {[IS_TQ]} { ts_skip "the driver has no ring for the counts of this chip" }
        looped {{set_act_rec rx} {set_act_rec tx}} counter_cases
    }
    ts_suite cfa_aging $options "A record that a frame has used is marked (cases 1 to 8)." {
        looped {{set_act_rec rx} {set_act_rec tx}} aging_cases
    }
    unset options
}
