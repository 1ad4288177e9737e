# Tests of the production run that are still to be written. Each line goes when its suite comes.
foreach name {
    cfa_ar cfa_tcam cfa_veb
    chdmp_chk
    maclb_test phylb_test extlb_test extlb
    led_test_blind led_test_manual
    omdmi_test
    provision_check
    xtal
} {
    proc $name {args} { ts_remark "this test isn't written yet"; return -1 }
}
unset name
