# Only what the working firmware does on request can be tested: the rest takes a test firmware on each processor.
namespace eval _cpu {
    proc test_block {processor block} {
        if {$processor ni {rodod ape tang kong bono}} { error "unknown processor \"$processor\"" }
        switch -- $processor/$block {
            rodod/hdma  { ts_check {[hdma_test 0 0 0 0] eq "0"} "the firmware doesn't copy the host's memory" }
            rodod/nvram { ts_check {[nvram_test] == 0} "the firmware doesn't write and read the NVRAM" }
            default     { ts_skip "the tool has no test firmware for this processor" }
        }
    }
}
