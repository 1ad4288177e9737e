// The requests by which functions take ids and give them back.
#include "adapter/chip.h"
#include <algorithm>

namespace adapter {

namespace {

// Ids that functions take and give back, and where the request that gives one back has it.
struct id_row {
    uint16_t alloc, free;
    resource kind;
    uint8_t offset, size;
};

constexpr id_row ids[] = {
    {HWRM_VNIC_ALLOC, HWRM_VNIC_FREE, resource::vnic, 16, 4},
    {HWRM_RING_ALLOC, HWRM_RING_FREE, resource::completion_ring, 18, 2}, // the first of three kinds of ring
    {HWRM_RING_GRP_ALLOC, HWRM_RING_GRP_FREE, resource::ring_group, 16, 4},
    {HWRM_VNIC_RSS_COS_LB_CTX_ALLOC, HWRM_VNIC_RSS_COS_LB_CTX_FREE, resource::rss_context, 16, 2},
    {HWRM_CFA_L2_FILTER_ALLOC, HWRM_CFA_L2_FILTER_FREE, resource::l2_filter, 16, 8},
};

// Rings are counted by their type, which the request has at this offset.
resource kind_of(const Call& call, const id_row& row, size_t ring_type) {
    if (row.kind != resource::completion_ring) return row.kind;
    return static_cast<resource>(std::min(std::to_integer<int>(call.request[ring_type]), 2));
}

hwrm_error take_id(Call& call, const id_row& row) {
    struct {
        hwrm_resp_hdr_t hdr;
        uint64_t id;
        uint8_t unused[7], valid;
    } out = {};

    const int64_t id = call.chip.firmware.take(kind_of(call, row, 20), call.function);
    if (id < 0) return HWRM_ERR_RESOURCE_ALLOC_ERROR;

    uint16_t logical_id = 0;
    if (row.alloc == HWRM_RING_ALLOC) std::memcpy(&logical_id, &call.request[44], sizeof logical_id);
    out.id = static_cast<uint64_t>(id) | uint64_t{logical_id} << 16;
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

hwrm_error give_id(Call& call, const id_row& row) {
    uint64_t id = 0;
    std::memcpy(&id, &call.request[row.offset], row.size);
    return call.chip.firmware.give(kind_of(call, row, 16), id) ? HWRM_ERR_SUCCESS : HWRM_ERR_INVALID_PARAMS;
}

hwrm_error reset_function(Call& call) {
    call.chip.firmware.give_all(call.function);
    return HWRM_ERR_SUCCESS;
}

}

void add_resources(Chip& chip) {
    for (const id_row& row : ids) {
        chip.firmware.on(row.alloc, [&row](Call& call) { return take_id(call, row); });
        chip.firmware.on(row.free, [&row](Call& call) { return give_id(call, row); });
    }
    chip.firmware.on(HWRM_FUNC_RESET, reset_function);
}

}
