// The connections between the APE processor and the board's management controller.
#pragma once
#include "debug/sections/lines.h"

namespace debug {

inline constexpr uint32_t ape_uart_func_decode = 0x2050; // tells which PCIe function is the APE's serial port

// clang-format off
inline constexpr const char* smbus_protocols[] = {
    "QuickCmd", "SendByte", "RecvByte",     "WriteByte",  "ReadByte", "WriteWd", "ReadWd", "BlkWrite",
    "BlkRead",  "ProcCall", "BWBRprocCall", "HostNotify", "res_c",    "res_d",   "res_e",  "res_f"};
inline constexpr const char* smbus_master_states[] = {
    "OK", "lostArb", "nack1", "nackN", ">TOmin", ">Tlm5", ">Tlm6", "res_7"};
// clang-format on

// Whether the tool knows this chip's connections between the APE and the management controller. If not, this function
// prints a message.
bool knows_sideband();

}
