// Returns the names of HWRM requests and of the firmware's error codes.
#pragma once
#include <cstdint>

// They return, for example, "HWRM_RING_ALLOC" and "INVALID_PARAMS", or "Unknown decode" if the code has no name.
const char* hwrm_req_name(uint16_t type);
const char* hwrm_err_name(uint16_t error);
