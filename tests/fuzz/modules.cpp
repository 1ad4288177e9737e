// A list of optical modules: a table as long as it says, or a complaint.
#include "formats/nvram/modules.h"
#include "target.h"

void fuzz(formats::bytes data) {
    std::string complaints;
    const auto table = tcl_al_read_fmodules(formats::text_in(data), complaints);
    const size_t count = formats::get<uint32_t>(table, 4);
    require(table.empty() ? !complaints.empty() : count <= 32 && table.size() == 8 + 40 * count);
}
