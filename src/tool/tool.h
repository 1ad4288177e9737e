#pragma once
#include "platform/platform.h"

namespace tool {

enum class program {
    production, // performs a production run and ends with its result; shows a prompt only with -no_pci
    bench,      // finds the adapters on PCI, then shows the engineer's prompt
};

// Runs the tool from the command line to the end of the process.
[[noreturn]] void run(platform::Host& host, program which, std::span<char* const> words);

}
