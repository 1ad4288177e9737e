namespace eval _primate_hdma {
    variable test_alias hdma

    ts_suite $test_alias {} "Host DMA, driven by the Dazorez processor's own descriptors." {
        ts_skip "the descriptors aren't known; hdma_test does it through the firmware"
    }
}
