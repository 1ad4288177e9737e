// The codes in the firmware's logs in words: commands of the management protocols, and the NVRAM's item types.
// Requests and their errors are named in formats/requests/hwrm_names.h.
#pragma once
#include <cstdint>
#include <string>

std::string ncsi_cmd_name(uint8_t command);     // 12 characters wide
std::string ncsi_oem_cmd_name(uint8_t command); // the same behind the set's prefix
std::string mctp_cmd_name(uint8_t command);
std::string mctp_cc_name(uint8_t completion_code);
std::string pldm_cmd_name(uint8_t type_byte, uint8_t command);

std::string cdbg_nvm_dir_type_name(uint32_t type);
