// The names of the firmware's tasks, as the last walk of their list found them.
#pragma once
#include <cstdint>
#include <string>

std::string cdbg_nu_task_name(uint32_t task); // its address in hexadecimal when it wasn't seen
