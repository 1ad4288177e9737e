package provide _regtest 1.0

namespace eval _regtest {
    ts_suite regtest {-b BLOCK -skipCommon {}} "Writes, reads back and restores the registers of a block, or of all." {
        foreach block [blocks] { test_block $block }
    }
}

ts_command regtest_all {} "Run regtest on all blocks" { regtest }
