package provide _cpu 1.0

namespace eval _cpu {
    ts_suite cpu {-cpu NAME -b BLOCK -ext_lb {}} "Tests a processor of the chip: rodod, ape, tang, kong or bono.
BLOCK is mutex or timer; for rodod, kong and bono also hdma; for rodod nvram, commchnl, grcreg, flr, apespace, tangspace,
kongspace and bonospace. The line's other blocks tell why they can't be tested." {
        test_block [ts_arg_value -cpu] [ts_arg_value -b]
    }
}
