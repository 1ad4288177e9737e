// Describes a frame in words, header by header. If the frame contains a tunnel, the headers inside it are described,
// too.
#pragma once
#include "formats/frames/fields.h"

namespace formats {

// Returns the name and the value of each header field. FRAME must not include the Ethernet CRC. If the frame contains a
// tunnel, the names of the outer headers' fields begin with "t_". The fields of the outer Ethernet header have this
// prefix only if the tunnel contains an Ethernet frame. The list ends at the first incomplete header.
field_list l2_dump_frame(bytes frame);

std::string numbered(const char* name, size_t number); // returns, for example, "payload007"

}
