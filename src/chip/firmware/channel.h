// The requests that the driver itself sends to the firmware, for example to start a function. They differ from the
// requests of the commands (see requests.h): they are kept in a history, they wait on if a response to another request
// arrives, and their warnings are printed only after `output warning`.
#pragma once
#include "chip/firmware/hwrm.h"

// Allocates the buffers that the device still lacks, and empties the history. Returns 0, or 1 if there is no memory.
int hwrm_mem_alloc(lm_device& device);

// The mode says who programs the chip, for all devices. 0: the tool itself. 1: the firmware. 2: the firmware, and the
// requests aren't kept in the history.
uint32_t hwrm_get_mode();
// Sets the mode. Returns 0, or 1 if there is no memory. The mode then stays as it was.
int hwrm_set_mode(lm_device& device, uint32_t mode);

// Prints the last COUNT messages of the history, or all of them if COUNT is less than 1. After `output inform` it
// prints their bytes too. Returns 0, or 1 in mode 0, in which it prints nothing.
int hwrm_dump_history(const lm_device& device, int count);

namespace chip {

// Fills in the header of REQUEST, sends it, and copies the firmware's response to RESPONSE. If the response is shorter
// than RESPONSE, the request counts as refused.
status request(lm_device& device, uint16_t type, std::span<uint8_t> request, std::span<uint8_t> response = {});

// Sends a request for data, which the firmware writes to host memory. ADDRESS is the field of REQUEST that tells the
// firmware where to write. If the request succeeds, DATA receives the data.
status request_data(lm_device& device, uint16_t type, std::span<uint8_t> request, uint64_t& address,
                    std::span<uint8_t> data);

// Prints a warning that begins with the function's place on the PCI bus.
void warn(const lm_device& device, const char* format, ...) __attribute__((format(printf, 2, 3)));

}

// Two requests that both the start of the driver and lm_read_dev_info need. They return false if the firmware refuses
// the request or doesn't respond.
bool send_hwrm_ver_get(lm_device& device, std::span<uint8_t> response);
bool send_hwrm_func_qcaps(lm_device& device, std::span<uint8_t> response); // about DEVICE itself
