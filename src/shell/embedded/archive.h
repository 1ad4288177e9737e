// Files that the program carries inside itself; the build writes them from scripts/, microcode/ and from the
// interpreter's library folder.
#pragma once
#include <span>
#include <string_view>

namespace shell {

struct embedded {
    std::string_view name, text;
};

extern const std::span<const embedded> library_files; // sorted by name
extern const std::span<const embedded> scripts_files; // in load order
extern const std::span<const embedded> microcode_files;

}
