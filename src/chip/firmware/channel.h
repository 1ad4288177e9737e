// The requests that the driver itself sends to the firmware, for example to start a PCI function. They differ in three
// ways from the requests that commands send (see requests.h):
// - The driver's requests are kept in a history.
// - If a response to another request arrives, the driver goes on waiting for its own.
// - Their warnings are printed only if the print level is at least `warning` (see the command `output`).
#pragma once
#include "chip/firmware/hwrm.h"

// Allocates the buffers for requests and responses that the device doesn't have yet, and empties the history. Returns
// 0, or 1 if there is no memory.
int hwrm_mem_alloc(lm_device& device);

// Returns the mode, which says who programs the chips. It is the same for all devices. In mode 0, the tool programs
// them itself. In mode 1, the firmware does so. Mode 2 is like mode 1, but the requests to the firmware aren't kept in
// the history.
uint32_t hwrm_get_mode();
// Sets the mode. Returns 0, or 1 if there is no memory. In that case the mode doesn't change.
int hwrm_set_mode(lm_device& device, uint32_t mode);

// Prints the last COUNT messages of the history, or all of them if COUNT is less than 1. If the print level is at least
// `inform`, the bytes of each message are printed too. Returns 0. In mode 0 it prints nothing and returns 1.
int hwrm_dump_history(const lm_device& device, int count);

namespace chip {

// Fills in the header of REQUEST, sends it, and copies the firmware's response to RESPONSE. If the response is shorter
// than RESPONSE, the request counts as refused.
status request(lm_device& device, uint16_t type, std::span<uint8_t> request, std::span<uint8_t> response = {});

// Sends a request for data, which the firmware writes to host memory. ADDRESS is the field of REQUEST that tells the
// firmware where to write. If the request succeeds, DATA receives the data.
status request_data(lm_device& device, uint16_t type, std::span<uint8_t> request, uint64_t& address,
                    std::span<uint8_t> data);

// Prints a warning that begins with the PCI function's place on the PCI bus.
void warn(const lm_device& device, const char* format, ...) __attribute__((format(printf, 2, 3)));

}

// Ask the firmware for its version, and for the capabilities of the PCI function. They return false if the firmware
// refuses the request or doesn't respond.
bool send_hwrm_ver_get(lm_device& device, std::span<uint8_t> response);
bool send_hwrm_func_qcaps(lm_device& device, std::span<uint8_t> response); // about DEVICE itself
