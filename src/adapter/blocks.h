// The list of the simulated chip's blocks. A block is one file in a folder of blocks/. It simulates one part of the
// chip: the state, the registers and the firmware requests of that part. Blocks don't include each other.
#pragma once

namespace adapter {

struct Chip;

// blocks/chip/: the chip's identity, its resets, and what its registers hold at power-on
void add_identity(Chip& chip);
void add_otp(Chip& chip);
void add_pcie(Chip& chip);
void add_power_on(Chip& chip);
void add_resets(Chip& chip);
void add_storage(Chip& chip);

// blocks/nvram/: the ways to read and write the board's NVRAM
void add_flash(Chip& chip);
void add_items(Chip& chip);
void add_manufacturing(Chip& chip);
void add_provisioning(Chip& chip);
void add_variables(Chip& chip);

// blocks/port/: the network ports, from the MAC to the cable
void add_copper(Chip& chip);
void add_pins(Chip& chip);
void add_port_macro(Chip& chip);
void add_serdes(Chip& chip);

// blocks/traffic/: rings, and the engines that frames pass through
void add_bring_up(Chip& chip);
void add_classification(Chip& chip);
void add_datapath(Chip& chip);
void add_flushes(Chip& chip);
void add_packets(Chip& chip);
void add_ring_engines(Chip& chip);

// blocks/processor/: the chip's processors, and what their firmware shows in its memory
void add_ape(Chip& chip);
void add_companions(Chip& chip);
void add_cores(Chip& chip);
void add_history(Chip& chip);
void add_host_dma(Chip& chip);
void add_mailbox(Chip& chip);
void add_memories(Chip& chip);
void add_mutexes(Chip& chip);
void add_operating_system(Chip& chip);
void add_processor(Chip& chip);
void add_records(Chip& chip);
void add_sideband(Chip& chip);
void add_soc(Chip& chip);
void add_thermal(Chip& chip);
void add_timers(Chip& chip);

// The blocks are added to the chip in this order. The order matters, because the simulated processor reads the chip's
// identity when it boots.
// clang-format off
inline constexpr void (*blocks[])(Chip&) = {
    add_identity, add_otp, add_pcie, add_power_on, add_resets, add_storage,
    add_flash, add_items, add_manufacturing, add_provisioning, add_variables,
    add_copper, add_pins, add_port_macro, add_serdes,
    add_bring_up, add_classification, add_datapath, add_flushes, add_packets, add_ring_engines,
    add_ape, add_companions, add_cores, add_history, add_host_dma, add_mailbox, add_memories, add_mutexes,
    add_operating_system, add_processor, add_records, add_sideband, add_soc, add_thermal, add_timers,
};
// clang-format on

}
