// The management firmware's shared memory, from which its ports, functions and temperatures are found.
#pragma once
#include <cstdint>
#include <vector>

namespace debug {

struct management_memory {
    uint32_t address = 0;       // 0: the firmware's header doesn't tell it
    std::vector<uint8_t> bytes; // a mgmt_shmem; empty when none is there
};
management_memory find_management_memory();

}
