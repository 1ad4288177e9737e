#include "classify/lookups/tcam.h"

namespace classify {

void write_entry(lm_device& device, engine side, const tcam_registers& tcam, uint32_t index, const ternary& entry) {
    const uint32_t last = tcam.mask_words - 1u;
    write(device, side, tcam.select, index);
    for (uint32_t i = 0; i <= last; ++i) {
        const uint32_t k = tcam.mask_writes == order::upwards ? i : last - i;
        write(device, side, tcam.mask + 4 * k, entry.mask[tcam.mask_layout == order::upwards ? k : last - k]);
    }
    write(device, side, tcam.data, std::span(entry.data).first(tcam.data_words));
}

engine_generation generation_of(const lm_device& device) {
    if (!is_p4(device)) return engine_generation::p3;
    return device.driver_flag & chip::p45 ? engine_generation::p45 : engine_generation::p4;
}

}
