// The firmware's request types and error codes in words.
#pragma once
#include <cstdint>

// "HWRM_RING_ALLOC" and "INVALID_PARAMS"; "Unknown decode" for a code that has no name.
const char* hwrm_req_name(uint16_t type);
const char* hwrm_err_name(uint16_t error);
