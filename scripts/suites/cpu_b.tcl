package provide _cpu 1.0

namespace eval _cpu {
    ts_suite cpu {-cpu NAME -b BLOCK -ext_lb {}} "Tests a processor of the chip: rodod, ape, tang, kong or bono." {
        test_block [ts_arg_value -cpu] [ts_arg_value -b]
    }
}
