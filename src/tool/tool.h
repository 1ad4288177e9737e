#pragma once
#include "platform/platform.h"

namespace tool {

enum class program {
    production, // runs the line's batch and ends with its verdict; a prompt only without PCI
    bench,      // the engineer's shell: adapters on PCI, then the prompt
};

// From the command line to the end of the process.
[[noreturn]] void run(platform::Host& host, program which, std::span<char* const> words);

}
