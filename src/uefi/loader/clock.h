#pragma once
#include "uefi/firmware.h"
#include <ctime>

namespace uefi {

void start_clock();
int64_t get_date(); // returns the seconds since 1970
int64_t get_time(uint64_t clock, timespec& time);
int64_t wait(const timespec& time); // returns 0, or -EINTR if Ctrl-C is pressed

int64_t seconds(const EFI_TIME& date); // since 1970
EFI_TIME date(int64_t seconds);

}
