// The list of the simulated chip's blocks. A block is one file in a folder of blocks/. It simulates one part of the
// chip: the state, the registers and the firmware requests of that part. Blocks don't include each other.
#pragma once

namespace adapter {

struct Chip;

using Block = void(Chip& chip); // a function that adds one block to the chip

// blocks/chip/: the chip's identity, its resets, and what its registers hold at power-on
Block add_identity, add_otp, add_pcie, add_power_on, add_resets, add_storage;
// blocks/nvram/: the ways to read and write the board's NVRAM, and requests for the production line
Block add_flash, add_items, add_manufacturing, add_provisioning, add_variables;
// blocks/port/: the network ports, from the MAC to the cable
Block add_copper, add_pins, add_port_macro, add_serdes;
// blocks/traffic/: rings, and the engines that frames pass through
Block add_bring_up, add_classification, add_datapath, add_flushes, add_packets;
// blocks/processor/: the chip's processors, and what their firmware shows in its memory
Block add_ape, add_companions, add_cores, add_history, add_host_dma, add_mailbox, add_memories, add_mutexes,
    add_operating_system, add_processor, add_records, add_sideband, add_soc, add_thermal, add_timers;

// The blocks are added to the chip in this order. The order matters, because the simulated processor reads the chip's
// identity when it boots.
// clang-format off
inline constexpr Block* blocks[] = {
    add_identity, add_otp, add_pcie, add_power_on, add_resets, add_storage,
    add_flash, add_items, add_manufacturing, add_provisioning, add_variables,
    add_copper, add_pins, add_port_macro, add_serdes,
    add_bring_up, add_classification, add_datapath, add_flushes, add_packets,
    add_ape, add_companions, add_cores, add_history, add_host_dma, add_mailbox, add_memories, add_mutexes,
    add_operating_system, add_processor, add_records, add_sideband, add_soc, add_thermal, add_timers,
};
// clang-format on

}
