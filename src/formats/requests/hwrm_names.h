// Returns the names of HWRM requests and of the firmware's error codes.
#pragma once
#include <cstdint>

// Return the name of a request or of an error code, for example "HWRM_RING_ALLOC" or "INVALID_PARAMS". If the code has
// no name, they return "Unknown decode".
const char* hwrm_req_name(uint16_t type);
const char* hwrm_err_name(uint16_t error);
