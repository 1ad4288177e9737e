package provide _flr 1.0

namespace eval _flr {
    ts_suite flr {-case RANGE} "Resets the selected function. It must keep its ids (case 1) and carry frames (2)." {
        ::_l2utils::need_idle_driver
        ts_case 1 identity check_identity
        ts_case 2 traffic check_traffic
    }
}
