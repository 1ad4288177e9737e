// Finds the management firmware's shared memory, which leads to its data on ports, functions and temperatures.
#pragma once
#include <cstdint>
#include <vector>

namespace debug {

struct management_memory {
    uint32_t address = 0;       // 0 if the firmware's header doesn't contain the address
    std::vector<uint8_t> bytes; // a copy of the structure mgmt_shmem; empty if there is none
};
management_memory find_management_memory();

}
