#include "port/serdes/qsce/qsce.h"
#include <algorithm>

namespace serdes {
namespace {

constexpr uint16_t first_set = 0x9270, set_size = 0x10, set_count = 4;
constexpr bits id_in_set = pcs(first_set, 15, 8);

struct field_override {
    uint32_t type;
    bits field, enable;
    bits in_set; // the field's place in the first of the four sets
};

// clang-format off
// The fields of the PCS that can be overridden, each with the bit that enables its override.
constexpr field_override overrides[] = {
  // type, field              enable           in a set
    { 5, pcs(0xC113, 15, 14), pcs(0xC060, 11), pcs(0x9272, 11, 10)},
    { 6, pcs(0xC111, 4, 2),   pcs(0xC060, 9),  pcs(0x9272, 2, 0)},
    { 7, pcs(0xA023, 10),     pcs(0xC060, 2),  pcs(0x9274, 10)},
    { 8, pcs(0xC134, 2, 0),   pcs(0xC060, 0),  pcs(0x9274, 6, 4)},
    { 9, pcs(0xC136, 1),      pcs(0xC061, 12), pcs(0x9274, 1)},
    {10, pcs(0xC136, 0),      pcs(0xC061, 11), pcs(0x9274, 0)},
    {11, pcs(0xC130, 15, 14), pcs(0xC060, 8),  pcs(0x9273, 15, 14)},
    {12, pcs(0xC130, 13, 11), pcs(0xC060, 7),  pcs(0x9273, 13, 11)},
    {13, pcs(0xC130, 10, 8),  pcs(0xC060, 6),  pcs(0x9273, 10, 8)},
    {14, pcs(0xC130, 7, 5),   pcs(0xC060, 5),  pcs(0x9273, 7, 5)},
    {15, pcs(0xC130, 4, 3),   pcs(0xC060, 4),  pcs(0x9273, 4, 3)},
    {16, pcs(0xC130, 1),      pcs(0xC060, 3),  pcs(0x9273, 1)},
    // The transmitter's credits.
    {17, pcs(0xC100, 15),     pcs(0xC061, 10), pcs(0x9275, 15)},
    {18, pcs(0xC100, 13, 0),  pcs(0xC061, 8),  pcs(0x9275, 13, 0)},
    {19, pcs(0xC101, 7, 0),   pcs(0xC061, 7),  pcs(0x9276, 7, 0)},
    {20, pcs(0xC102, 13, 6),  pcs(0xC061, 6),  pcs(0x9277, 13, 6)},
    {21, pcs(0xC102, 5, 0),   pcs(0xC061, 5),  pcs(0x9277, 5, 0)},
    {22, pcs(0xC103, 12, 0),  pcs(0xC061, 4),  pcs(0x9278, 12, 0)},
    {23, pcs(0xC104, 15),     pcs(0xC061, 3),  pcs(0x9279, 15)},
    {24, pcs(0xC104, 14),     pcs(0xC061, 2),  pcs(0x9279, 14)},
    {25, pcs(0xC104, 13, 0),  pcs(0xC061, 1),  pcs(0x9279, 13, 0)},
    {26, pcs(0xC105, 12, 0),  pcs(0xC061, 0),  pcs(0x927A, 12, 0)},

    {27, pcs(0xC253, 14),     pcs(0xC061, 13), pcs(0x9272, 9)},
    {28, pcs(0xC055, 2, 0),   pcs(0xC060, 14), pcs(0x9270, 2, 0)},
    {29, pcs(0xC137, 6, 3),   pcs(0xC060, 12), pcs(0x9272, 15, 12)},
    {30, pcs(0xC113, 10),     pcs(0xC060, 10), pcs(0x9272, 8)},
};
// clang-format on

const field_override* override_of(const lanes& on, uint32_t type) {
    const field_override* const row = std::ranges::find(overrides, type, &field_override::type);
    if (row != std::end(overrides)) return row;

    on.fail(PHYHUB_E_UNAVAILABLE);
    return nullptr;
}

}

void qsce_pcs_field_override_set(const lanes& on, uint32_t type, uint32_t value) {
    if (type == qsce_speed_id) return; // only a set has a speed id
    if (type == qsce_all_fields) return on.set({{pcs(0xC060), 0}, {pcs(0xC061, 13, 11), 0}});
    if (type == qsce_all_credits) return on.set(pcs(0xC061), 0);

    if (const field_override* const row = override_of(on, type)) {
        on.set(row->field, value);
        on.set(row->enable, 1);
    }
}

void qsce_pcs_field_override_clear(const lanes& on, qsce_field type) {
    if (const field_override* const row = override_of(on, type)) on.set(row->enable, 0);
}

// Writes a field of an override set. A set contains a speed id, and replaces the PCS's configuration of that speed. The
// fields in a set need no enable bits.
void qsce_pcs_speed_override_set(const lanes& on, uint32_t set, uint32_t type, uint32_t value) {
    bits field = id_in_set;
    if (type != qsce_speed_id && type != qsce_all_fields) {
        const field_override* const row = override_of(on, type);
        if (!row) return;
        field = row->in_set;
    }
    field.address += set * set_size;
    if (set < set_count) on.set(field, value);
}

void qsce_phy_pcs_userspeed_set(const phy& port, const phyhub_pcs_userspeed_t& request) {
    if (request.type > qsce_last_of_slot) return port.on.fail(PHYHUB_E_UNAVAILABLE);
    if (request.is_main) return qsce_pcs_field_override_set(port.on, request.type, request.value);
    qsce_pcs_speed_override_set(port.on, request.set, request.type, request.value);
}

}
