#include "formats/requests/debug_requests.h"
#include "formats/chip_cfg.h"
#include <iterator>

namespace formats {

namespace {

// The rows are in the order of indirect_access_type.
// clang-format off
constexpr indirect_table tables[][4] = {
    // the other chips             Nimbra B                     Skarrow                      Tavik
    {{ 4, 0xB344F000, 0xB344F010}, { 4, 0xB344F000, 0xB344F010}, { 4, 0xB344F000, 0xB344F010}, { 4, 0x8244F000, 0x8244F010}},
    {{ 8, 0xB344F030, 0xB344F040}, { 8, 0xB344F030, 0xB344F040}, { 8, 0xB344F030, 0xB344F040}, { 8, 0x8244F030, 0x8244F040}},
    {{ 4, 0xB121E000, 0xB121E010}, { 4, 0xB121E000, 0xB121E010}, { 4, 0xB121E000, 0xB121E010}, { 4, 0x8021E000, 0x8021E010}},
    {{ 8, 0xB121E030, 0xB121E040}, { 8, 0xB121E030, 0xB121E040}, { 8, 0xB121E030, 0xB121E040}, { 8, 0x8021E030, 0x8021E040}},
    {{40, 0xB1380600, 0xB1380608}, {40, 0xB1380600, 0xB1380608}, {40, 0xB1380600, 0xB1380608}, {40, 0x80380600, 0x80380608}},
    {{ 8, 0xB30000AC, 0xB3000160}, { 8, 0xB30000AC, 0xB30001C0}, { 8, 0xB30000AC, 0xB30003A0}, { 8, 0x39121104, 0x39121140}},
    {{ 8, 0xB20000AC, 0xB2000160}, { 8, 0xB20000AC, 0xB20001C0}, { 8, 0xB20000AC, 0xB20003A0}, { 8, 0x3A121104, 0x3A121140}},
    {{ 4, 0xB3000110, 0xB3000120}, { 4, 0xB3000110, 0xB3000120}, { 4, 0xB3000110, 0xB3000120}, { 4, 0x39121220, 0x39121230}},
    {{ 4, 0xB2000110, 0xB2000120}, { 4, 0xB2000110, 0xB2000120}, { 4, 0xB2000110, 0xB2000120}, { 4, 0x3A121220, 0x3A121230}},
    {{ 4, 0xB3000484, 0xB30004A0}, { 4, 0xB3000484, 0xB30004A0}, { 4, 0xB3000484, 0xB30004E0}, {}},
    {{ 4, 0xB2000484, 0xB20004A0}, { 4, 0xB2000484, 0xB20004A0}, { 4, 0xB2000484, 0xB20004E0}, {}},
    {{ 4, 0xB3000790, 0xB30007A0}, { 4, 0xB3000790, 0xB30007A0}, { 4, 0xB3000790, 0xB30007A0}, { 4, 0x39127004, 0x39127020}},
    {{},                           { 4, 0xB3016090, 0xB30160B0}, { 4, 0xB3016090, 0xB30160B0}, { 4, 0x3A121304, 0x3A121320}},
    {{},                           { 4, 0xB2016090, 0xB20160B0}, { 4, 0xB2016090, 0xB20160B0}, { 4, 0x39121304, 0x39121320}},
    {{ 4, 0xB300040C, 0xB3000420}, { 4, 0xB3016204, 0xB3016280}, { 4, 0xB3016204, 0xB3016280}, {32, 0x39125004, 0x391250A0}},
    {{ 4, 0xB200040C, 0xB2000420}, { 4, 0xB2016204, 0xB2016280}, { 4, 0xB2016204, 0xB2016280}, {32, 0x3A125004, 0x3A1250A0}},
};
// clang-format on

size_t column_of(uint32_t id) {
    if (id == chip_cfg::nimbra_platform || id == chip_cfg::nimbra_b) return 1;
    if (chip_cfg::is_skarrow(id)) return 2;
    return chip_cfg::is_tavik(id) || id == chip_cfg::quillet_platform ? 3 : 0;
}

}

indirect_table indirect_table_of(uint32_t type, uint32_t chip_cfg_id) {
    return type < std::size(tables) ? tables[type][column_of(chip_cfg_id)] : indirect_table{};
}

}
