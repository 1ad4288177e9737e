// The registers of a processor as it crashed, which its firmware leaves where they outlive a reset.
#pragma once
#include <cstdint>

namespace firmware {

struct crash_record {
    static constexpr uint32_t of_any = 0x434F5245; // signatures
    static constexpr uint32_t of_rodod = 0x43524F43, of_ape = 0x41524F43, of_tang = 0x54524F43, of_kong = 0x4B524F43;
    static constexpr uint32_t rodod_address = 0x60000000, kong_address = 0x60000080; // both as the RodOD sees them

    struct fault {
        uint32_t status, address;
    };

    uint32_t signature, count;
    uint32_t cause; // the vector; the KONG's CPSR
    uint32_t sp, r[13], lr, pc, saved_status;
    uint32_t time;                       // tenths of a second
    fault data_fault, instruction_fault; // of the KONG only
    uint32_t unused[7];
};
static_assert(sizeof(crash_record) == 32 * 4);

}
