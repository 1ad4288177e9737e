// The names of the firmware's tasks, as they were when their list was last read.
#pragma once
#include <cstdint>
#include <string>

std::string cdbg_nu_task_name(uint32_t task); // the task's address in hexadecimal if it wasn't in the list
