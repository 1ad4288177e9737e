package provide _grc 1.0

namespace eval _grc {
    ts_suite grc {-case RANGE} \
        "Writes a word (case 1) and a page (2) through each window of BAR 0, and reads them through the others." {
        if {[is_vf]} { ts_skip "a virtual function can't access these windows. Select the physical function" }
        ts_case 1 word check_word
        ts_case 2 page check_page
    }
}
