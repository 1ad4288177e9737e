#pragma once
#include <string_view>

namespace shell {

// Where the interpreter finds its own library: a folder that exists only inside the program.
inline constexpr std::string_view library_folder = "/tdwxmt/library";

void mount_library(); // before the first interpreter

}
