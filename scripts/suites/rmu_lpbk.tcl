package provide _rmu_lpbk 1.0

ts_suite rmu_lpbk {} "Loops frames through the management port." {
    ts_skip "the tool has no test firmware that sends on this port"
}
