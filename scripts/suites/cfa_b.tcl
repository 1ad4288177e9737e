# The tests of the classification engines: an entry is programmed, and looped frames must obey it.
package provide _cfa_ar 1.0
package provide _cfa_tcam 1.0
package provide _cfa_veb 1.0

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
    unset options
}
