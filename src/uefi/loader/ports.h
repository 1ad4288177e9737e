// Answers the program's calls for serial ports. They are described in calls.h.
#pragma once
#include <cstdint>

namespace uefi::ports {

int64_t count();
int64_t speed(uint64_t port);
int64_t write(uint64_t port, const uint8_t* bytes, uint64_t size);
int64_t read(uint64_t port, uint8_t* bytes, uint64_t size);
void close();

}
