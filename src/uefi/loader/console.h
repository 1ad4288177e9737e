// The console of the firmware: its text screens, its serial terminals and their keyboards.
#pragma once
#include "uefi/calls.h"
#include "uefi/firmware.h"
#include <string_view>

namespace uefi {

// Finds out whether the shell has redirected the input or the output. The program then uses a file, not the console.
void find_redirections(const EFI_SHELL_PARAMETERS_PROTOCOL& parameters);
bool is_redirected(int file); // FILE is 0 for the input, 1 for the output, or 2 for error messages

int64_t write_console(uint64_t file, const char* text, uint64_t size); // FILE is 1 or 2
int64_t read_key(Key& key, int milliseconds);                          // as the call read_key in calls.h
void store_keys(); // reads all keys that were pressed: passes them to see_key(), and keeps the others for read_key()

void print(std::string_view text); // writes a message of the loader
void print_number(uint64_t number);

}
