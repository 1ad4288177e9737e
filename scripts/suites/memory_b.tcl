package provide _memtest 1.0

namespace eval _memtest {
    foreach name {memtest cammemtest} {
        ts_suite $name {-b BLOCK -skipCommon {}} \
            "Writes, reads back and restores the memories of a block, or of all; not the TCAMs behind their windows." {
            need_idle_adapter
            foreach block [::_regtest::blocks] { memory_test $block }
        }
    }
    unset name
}
