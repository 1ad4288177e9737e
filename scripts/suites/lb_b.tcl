package provide _lb 1.0

namespace eval _lb {
    ts_suite lb {-case RANGE -ext_lb {} -link_speed SPEED} \
        "Loops frames at the MAC (case 1), at the PHY (2) and, with -ext_lb, through a plug (3)." run_cases
}
