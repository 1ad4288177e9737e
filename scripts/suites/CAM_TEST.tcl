package provide _cam_search 1.0

# Tests that the TCAMs of a Tavik or Quillet find a key. The key is written to the registers that otherwise take the
# data of a new entry.
namespace eval _cam_search {
    # Searches for KEY. The control register is the one before the select register, and the result is in the one after
    # it.
    proc search {tcam key} {
        set search_enable 0x4
        set control [expr {[dict get $tcam select] - 4}]
        set before [reg read $control]
        ts_finally {
            reg write $control [expr {$before | $search_enable}]
            ::_camtest::write_data $tcam $key
            reg read [expr {[dict get $tcam select] + 4}]
        } {
            reg write $control $before
        }
    }

    # Checks that the first entry is found. A search returns the lowest entry that matches, so no other entry can hide
    # the first one. No frame has the key that is used here.
    proc check_search {tcam} {
        set hit_at_first 0x80000000
        set ones [lrepeat [dict get $tcam data_words] 0xffffffff]
        ::_camtest::with_entry $tcam 0 {
            ::_camtest::write_entry $tcam 0 $ones $ones
            ts_check {[search $tcam $ones] == $hit_at_first} "the search doesn't find the key of the first entry"
            ts_check {[search $tcam [lreplace $ones 0 0 0xfffffffe]] != $hit_at_first} \
                "the search also finds a key that isn't in the entry"
        }
    }

    ts_suite cam_search {-case RANGE} \
        "Checks that the classifier's TCAMs find a key that they contain, and don't find another." {
        if {![IS_TQ] && ![IS_QJ]} { ts_skip "this tool can't search the TCAMs of this chip" }
        ::_l2utils::need_idle_driver
        foreach tcam [::_camtest::tcams] { ts_case [incr number] [dict get $tcam title] { check_search $tcam } }
    }
}
