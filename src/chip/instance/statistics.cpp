#include "chip/instance/statistics.h"
#include "chip/lm_device.h"

void lm_stats_zero_mirror(lm_device& device) { device.stats.mirror_stats = {}; }

void lm_set_stats_enable(lm_device& device, bool on) { device.stats.collecting = on; }

// Does nothing, because no chip of this family has counters that must be read at regular intervals.
void lm_stats_on_timer(lm_device&) {}
