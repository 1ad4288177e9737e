namespace eval _flr {
    proc identity {} { list [pcicfg read 0] [pcicfg read 0x10] [reg read $::GRC(chip_num)] }

    proc check_identity {} {
        set before [identity]
        reset mac
        set after [identity]
        ts_check {$after eq $before} "ids, BAR and chip number were $before and are $after"
        ts_check {[ping_rodod] == 0} "the firmware doesn't answer"
    }

    # Whatever the first run left in the chip, the second must work after the reset.
    proc check_traffic {} {
        ::_l2test::check_traffic mac
        reset mac
        ::_l2test::check_traffic mac
    }
}
