package provide _tdwe_prbs 1.0

ts_suite tdwe_prbs_test {} "Sends a pseudo-random bit sequence over the port's lanes." {
    ts_skip "the registers of the lanes' generator and checker aren't known"
}
