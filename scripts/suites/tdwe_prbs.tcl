package provide _tdwe_prbs 1.0

ts_suite tdwe_prbs_test {} "Sends a pseudo-random bit sequence over the port's lanes." {
    ts_skip "this tool can't access the pattern generator of the lanes"
}
