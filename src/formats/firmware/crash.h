// The record that a processor's firmware writes when it crashes. It contains the processor's registers, and is in
// memory that a reset doesn't clear. RodOD, APE, TANG and KONG are processors of the chip.
#pragma once
#include <cstdint>

namespace firmware {

struct crash_record {
    // The signature OF_ANY is valid for every processor. Each of the other signatures is valid for one processor.
    static constexpr uint32_t of_any = 0x434F5245;
    static constexpr uint32_t of_rodod = 0x43524F43, of_ape = 0x41524F43, of_tang = 0x54524F43, of_kong = 0x4B524F43;
    // Where the crash records of the RodOD and of the KONG are. Both addresses are those that the RodOD uses.
    static constexpr uint32_t rodod_address = 0x60000000, kong_address = 0x60000080;

    struct fault {
        uint32_t status, address;
    };

    uint32_t signature, count;
    uint32_t cause; // the number of the exception; for the KONG, its register CPSR
    uint32_t sp, r[13], lr, pc, saved_status;
    uint32_t time;                       // in tenths of a second
    fault data_fault, instruction_fault; // only the KONG fills in these two
    uint32_t unused[7];
};
static_assert(sizeof(crash_record) == 32 * 4);

}
