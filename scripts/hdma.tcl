ts_suite hdma {} "Host DMA, driven by the Dazorez processor's own descriptors." {
    ts_skip "the descriptors aren't known; hdma_test does it through the firmware"
}
