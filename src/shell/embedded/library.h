#pragma once
#include <string_view>

namespace shell {

// The folder in which Tcl finds its own library. It exists only inside the program.
inline constexpr std::string_view library_folder = "/tdwxmt/library";

void mount_library(); // call it before the first interpreter is created

}
