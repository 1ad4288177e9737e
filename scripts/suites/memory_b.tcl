package provide _memtest 1.0

namespace eval _memtest {
    ts_suite memtest {-b BLOCK -skipCommon {}} "Writes, reads back and restores the memories of a block, or of all." {
        foreach block [::_regtest::blocks] { memory_test $block }
    }
}
