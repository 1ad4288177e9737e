namespace eval _lb {
    proc run_cases {} {
        ts_case 1 MAC { ::_l2test::check_traffic mac }
        ts_case 2 PHY { ::_l2test::check_traffic phy }
        if {[ts_arg_exists -ext_lb]} { ts_case 3 plug { ::_l2test::check_traffic plug } }
    }
}
