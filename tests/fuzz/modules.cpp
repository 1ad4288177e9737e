// The input is a list of optical modules. The result must be a table of the stated length, or an error message.
#include "formats/nvram/modules.h"
#include "target.h"

void fuzz(formats::bytes data) {
    std::string complaints;
    const auto table = tcl_al_read_fmodules(formats::text_in(data), complaints);
    const size_t count = formats::get<uint32_t>(table, 4);
    require(table.empty() ? !complaints.empty() : count <= 32 && table.size() == 8 + 40 * count);
}
