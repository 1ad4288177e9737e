#include "driver/direct.h"
#include "shell/print.h"

namespace {

int missing(const char* what) {
    say("This build can't %s yet.\n", what);
    return 1;
}

}

int lm_init_common_chip_part(lm_device&) {
    say("This build can't program the chip's blocks yet; \"lmdev hwrm on\" leaves that to the firmware.\n");
    return 1;
}

int lm_flush_tx_ring(lm_device&, uint8_t) { return missing("flush a ring"); }
int lm_flush_rx_ring(lm_device&, uint8_t) { return missing("flush a ring"); }
int lm_flush_tgt(lm_device&) { return missing("flush the chip's target interface"); }
int driver::stop_blocks(lm_device&) { return missing("stop the chip's blocks"); }
