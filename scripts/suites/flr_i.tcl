namespace eval _flr {
    proc identity {} { list [pcicfg read 0] [pcicfg read 0x10] [reg read $::GRC(chip_num)] }

    proc check_identity {} {
        set before [identity]
        reset mac
        set after [identity]
        ts_check {$after eq $before} "ids, BAR and chip number were $before and are $after"
        ts_check {[ping_rodod] == 0} "the firmware doesn't answer"
    }

    # Sends frames before and after a reset. The reset must clear whatever the first frames have left in the chip.
    proc check_traffic {} {
        ::_l2test::check_traffic mac
        reset mac
        ::_l2test::check_traffic mac
    }
}
