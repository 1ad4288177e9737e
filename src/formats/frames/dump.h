// A frame in words, header by header, through its tunnels.
#pragma once
#include "formats/frames/fields.h"

namespace formats {

// Of a frame without its Ethernet CRC. The names of a tunnel's outer headers begin with "t_". A header that isn't
// there whole ends the list.
field_list l2_dump_frame(bytes frame);

std::string numbered(const char* name, size_t number); // "payload007"

}
