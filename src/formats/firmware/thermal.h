// The structure in which the firmware stores its temperatures. The host can write to it, for example to replace the
// measured values by others for a test.
#pragma once
#include <cstdint>

namespace firmware {

struct thermal_block {
    uint32_t signature, sensor_table;
    uint8_t sensors, temperature;
    uint16_t history_size;
    uint32_t history, polls, host_flags;
};

enum thermal_flag : uint32_t {
    injection_enabled = 1 << 0,
    injection_requested = 1 << 1, // the firmware clears this bit after it has read the values
    statistics_enabled = 1 << 2,
    history_requested = 1 << 3,
};

struct thermal_sensor {
    uint8_t type, temperature;
    uint8_t next_sample, sample_count, samples[10];
    uint8_t last_valid, last_bad;
    uint32_t bad_readings, injected;
};

static_assert(sizeof(thermal_block) == 24 && sizeof(thermal_sensor) == 24);

}
