// The blocks of the chip. Each is a file in blocks/ with its state, its registers and its firmware requests; they
// don't include each other.
#pragma once

namespace adapter {

struct Chip;

void add_ape(Chip& chip);
void add_bring_up(Chip& chip);
void add_classification(Chip& chip);
void add_copper(Chip& chip);
void add_cores(Chip& chip);
void add_datapath(Chip& chip);
void add_flash(Chip& chip);
void add_history(Chip& chip);
void add_identity(Chip& chip);
void add_mailbox(Chip& chip);
void add_manufacturing(Chip& chip);
void add_memories(Chip& chip);
void add_nvram(Chip& chip);
void add_operating_system(Chip& chip);
void add_otp(Chip& chip);
void add_packets(Chip& chip);
void add_pcie(Chip& chip);
void add_port_macro(Chip& chip);
void add_power_on(Chip& chip);
void add_processor(Chip& chip);
void add_provisioning(Chip& chip);
void add_records(Chip& chip);
void add_ring_engines(Chip& chip);
void add_rules(Chip& chip);
void add_serdes(Chip& chip);
void add_serial(Chip& chip);
void add_thermal(Chip& chip);
void add_variables(Chip& chip);

// clang-format off
inline constexpr void (*blocks[])(Chip&) = {
    add_ape,
    add_bring_up,
    add_classification,
    add_copper,
    add_cores,
    add_datapath,
    add_flash,
    add_history,
    add_identity,
    add_mailbox,
    add_manufacturing,
    add_memories,
    add_nvram,
    add_operating_system,
    add_otp,
    add_packets,
    add_pcie,
    add_port_macro,
    add_power_on,
    add_processor,
    add_provisioning,
    add_records,
    add_ring_engines,
    add_rules,
    add_serdes,
    add_serial,
    add_thermal,
    add_variables,
};
// clang-format on

}
