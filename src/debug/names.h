// Names for the codes in the firmware's logs: the commands of the management protocols, and the types of NVRAM items.
// The names of HWRM requests and of their errors are in formats/requests/hwrm_names.h.
#pragma once
#include <cstdint>
#include <string>

std::string ncsi_cmd_name(uint8_t command);     // padded to 12 characters
std::string ncsi_oem_cmd_name(uint8_t command); // the same, after the prefix "ovra."
std::string mctp_cmd_name(uint8_t command);
std::string mctp_cc_name(uint8_t completion_code);
std::string pldm_cmd_name(uint8_t type_byte, uint8_t command);

std::string cdbg_nvm_dir_type_name(uint32_t type);
