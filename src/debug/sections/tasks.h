// Returns the names of the firmware's tasks. They are known from the last time that the list of tasks was read.
#pragma once
#include <cstdint>
#include <string>

std::string cdbg_nu_task_name(uint32_t task); // the task's address in hexadecimal if it wasn't in the list
