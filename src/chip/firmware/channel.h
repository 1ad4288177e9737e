// The driver core's own road to the firmware. Unlike the tools' requests it keeps a history, waits out an answer to
// something else, and tells its troubles only from `output warning` on.
#pragma once
#include "chip/firmware/hwrm.h"

int hwrm_mem_alloc(lm_device& device); // the buffers that it lacks, and an empty history; 1: no memory

// For all devices: 0 the tool programs the chip itself, 1 the firmware does, 2 the same without a history.
uint32_t hwrm_get_mode();
int hwrm_set_mode(lm_device& device, uint32_t mode); // 1: no memory, and the mode stays

// From `output inform` on with the messages themselves. 1 in mode 0, which has none to show.
int hwrm_dump_history(const lm_device& device, int count);

namespace chip {

// The header of REQUEST is filled in here. An answer shorter than RESPONSE is a refusal.
status request(lm_device& device, uint16_t type, std::span<uint8_t> request, std::span<uint8_t> response = {});

// The firmware puts DATA where ADDRESS, a field of the request, is made to point.
status request_data(lm_device& device, uint16_t type, std::span<uint8_t> request, uint64_t& address,
                    std::span<uint8_t> data);

void warn(const lm_device& device, const char* format, ...) __attribute__((format(printf, 2, 3)));

}

// What both the bring-up and the reader of the device's information ask. False: no good answer.
bool send_hwrm_ver_get(lm_device& device, std::span<uint8_t> response);
bool send_hwrm_func_qcaps(lm_device& device, std::span<uint8_t> response); // of the function itself
