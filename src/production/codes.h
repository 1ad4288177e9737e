// The diagnostic codes of a production run. The run prints the code of the first failure, and the tool's exit status is
// made from it.
#pragma once

// Returns the text that describes CODE, or "Unknown error".
const char* batch_err_text(int code);

// The diagnostic codes of the steps of a production run. The codes of the tests are in test_tables.cpp.
namespace production::code {

// clang-format off
inline constexpr int pcie_link         =   4;
inline constexpr int bad_option        =  45;
inline constexpr int no_device         =  46;
inline constexpr int two_mac_methods   =  49;
inline constexpr int bad_range_file    =  50;
inline constexpr int range_used_up     =  51;
inline constexpr int range_not_updated =  52;
inline constexpr int mac_input         =  53;
inline constexpr int nvram_image       =  56;
inline constexpr int primary_mac       =  57;
inline constexpr int selection         =  59;
inline constexpr int configuration     =  69;
inline constexpr int next_board        =  70;
inline constexpr int mac_alignment     = 210;
inline constexpr int serial_number     = 212;
inline constexpr int fastboot          = 363;
inline constexpr int bad_input_file    = 447;
inline constexpr int promotion         = 449;
inline constexpr int fru               = 451;
inline constexpr int otp_read          = 453;
inline constexpr int gen1              = 456;
inline constexpr int firmware_crash    = 457;
inline constexpr int blank             = 459;
inline constexpr int vpd               = 460;
inline constexpr int lldp              = 465;
inline constexpr int bmc_mac           = 466;
inline constexpr int seeprom           = 472;
inline constexpr int no_led_answer     = 475;
inline constexpr int provisioning      = 476;
inline constexpr int signing_tool      = 478;
inline constexpr int unknown           = 479;

// clang-format on

// Returns the exit status for CODE. If an exit status has only 8 bits, the code 256 would become 0, which means a good
// board. To prevent that, all codes that are larger than LARGEST, and negative ones, become 255.
constexpr int exit_status(int code, int largest) { return code < 0 || code > largest ? 255 : code; }

}
