// The files inside the program. The build makes them from scripts/, microcode/ and the folder of Tcl's library.
#pragma once
#include <span>
#include <string_view>

namespace shell {

struct embedded {
    std::string_view name, text;
};

extern const std::span<const embedded> library_files; // sorted by name
extern const std::span<const embedded> scripts_files; // in the order in which they are loaded
extern const std::span<const embedded> microcode_files;

}
