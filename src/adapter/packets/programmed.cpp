#include "adapter/packets/programmed.h"
#include "formats/rings.h"

namespace adapter {

namespace {

// Each engine has a page for each register of its rings, and two for an address.
constexpr struct {
    uint32_t page_table, first_page, control, paging, doorbell_map;
} engines[] = {
    // by hwrm_ring_type
    {0x30E000, 0x310000, 0x317000, 0x319000, 0x283000},
    {0x84000, 0x86000, 0x8D000, 0x8F000, 0x281000},
    {0x404000, 0x406000, 0x40D000, 0x40F000, 0x282000},
};
static_assert(hwrm_ring_l2_cmpl == 0 && hwrm_ring_tx == 1 && hwrm_ring_rx == 2);
constexpr uint32_t ring_ids = 1024;

// Where the rings tell how far they are. An entry that has been fetched is completed at once.
constexpr struct {
    hwrm_ring_type type;
    uint32_t row;
    uint32_t Ring::Progress::*index;
} indices[] = {
    {hwrm_ring_l2_cmpl, 0x302000, &Ring::Progress::producer}, {hwrm_ring_l2_cmpl, 0x303000, &Ring::Progress::consumer},
    {hwrm_ring_tx, 0x90000, &Ring::Progress::producer},       {hwrm_ring_tx, 0x91000, &Ring::Progress::consumer},
    {hwrm_ring_tx, 0x92000, &Ring::Progress::consumer},       {hwrm_ring_rx, 0x410000, &Ring::Progress::producer},
    {hwrm_ring_rx, 0x411000, &Ring::Progress::consumer},      {hwrm_ring_rx, 0x412000, &Ring::Progress::consumer},
};
constexpr uint32_t ids_with_indices = 512; // behind them a page has other registers

constexpr uint32_t transmit_owner = 0x82000, transmit_queue = 0x102000, transmit_control = 0x103000,
                   transmit_completion = 0x108000, transmit_header = 0x2411000, queue_control = 0x104000;
constexpr uint32_t vector_control = 0x301000, receive_ports = 0x210000;
constexpr uint32_t vnics = 0x1401000, groups = 0x1444000, wide_vnics = 0x1448000, wide_groups = 0x1460000;
constexpr uint32_t queues_of_port = 10, vnic_ids = 512;

// The port behind the last one leads straight to the receive side.
uint32_t internal_port(const Model& model) { return model.name == "nimbra" ? 2 : 4; }

}

ProgrammedRoutes::ProgrammedRoutes(Chip& board) : chip(board), classifier(board) {
    for (const hwrm_ring_type type : {hwrm_ring_l2_cmpl, hwrm_ring_tx, hwrm_ring_rx}) {
        chip.registers.claim(engines[type].control, 4 * ring_ids, {}, [this, type](uint32_t address, uint32_t value) {
            chip.registers.stored(address) = value;
            control(type, static_cast<uint16_t>((address - engines[type].control) / 4), value);
        });
    }
    for (const auto& each : indices) {
        const uint32_t ids = each.type == hwrm_ring_l2_cmpl ? ring_ids : ids_with_indices;
        chip.registers.claim(each.row, 4 * ids, [this, &each](uint32_t address) {
            const auto found = rings[each.type].find(static_cast<uint16_t>((address - each.row) / 4));
            return found != rings[each.type].end() ? found->second.progress.*each.index
                                                   : chip.registers.stored(address);
        });
    }
}

// A ring is read in when it is switched on, and starts at its first entry.
void ProgrammedRoutes::control(hwrm_ring_type type, uint16_t id, uint32_t value) {
    rings[type].erase(id);
    const uint32_t length = value >> 2 & 0xFFFF;
    if (!(value & 1) || length == 0) return;

    const uint32_t paging = chip.registers.latched(engines[type].paging + 4u * id);
    const uint32_t address = (paging & 1 ? engines[type].page_table : engines[type].first_page) + 8u * id;
    const uint32_t page_size = paging & 1 ? 1u << (paging >> 3 & 31) : 0;
    if (paging & 1 && page_size < Ring::entry_size) return;

    Ring& ring = rings[type][id];
    ring.programmed_id = id;
    ring.length = length;
    ring.address = uint64_t{read(address, 1)} << 32 | read(address);
    ring.page_size = page_size;
}

Ring* ProgrammedRoutes::ring(hwrm_ring_type type, uint32_t id) {
    constexpr uint32_t valid = 0x80000, is_virtual = 0x40000;
    const auto found = id < ring_ids ? rings[type].find(static_cast<uint16_t>(id)) : rings[type].end();
    const uint32_t map = found != rings[type].end() ? read(engines[type].doorbell_map, id) : 0;
    if (!(map & valid)) return nullptr;

    Ring& ring = found->second;
    ring.logical_id = map & 0x3FF;
    ring.function = static_cast<uint8_t>((map >> 10) + (map & is_virtual ? first_vf(chip.model, 0) : 0u));
    ring.msix = type == hwrm_ring_l2_cmpl && read(vector_control, id) >> 31;
    return &ring;
}

Ring* ProgrammedRoutes::ring_of_doorbell(uint8_t function, hwrm_ring_type type, uint32_t number) {
    for (const auto& [id, unused] : rings[type]) {
        Ring* const each = ring(type, id);
        if (each && each->function == function && each->logical_id == number) return each;
    }
    return nullptr;
}

Departure ProgrammedRoutes::departure(const Ring& transmit, formats::bytes frame) {
    const uint32_t id = transmit.programmed_id, queue = read(transmit_queue, id) & 0xFF;
    if (!(read(transmit_control, id) & 1) || !(read(queue_control, queue) & 1)) return {};

    const L2Key key(frame, 0, static_cast<uint16_t>(read(tpid_register)));
    const uint32_t map = classifier.ports_for(key, read(transmit_owner, id) & 3, read(transmit_header, id) & 0xFF);
    const uint32_t internal = internal_port(chip.model);
    Departure way = {ring(hwrm_ring_l2_cmpl, read(transmit_completion, id)), map & ((1u << internal) - 1)};
    if (map >> internal & 1) way.turns_back_at = queue / queues_of_port % chip.ports.size();
    return way;
}

// No hash is made here: a VNIC that spreads its frames gives all to the first group.
std::optional<Destination> ProgrammedRoutes::deliver_to(uint16_t vnic) {
    struct {
        bool by_default_ring, spreads;
        uint32_t default_ring, mru;
    } entry;
    const bool wide = chip.model.name == "skarrow";
    if (wide) {
        const uint32_t at = wide_vnics + 32u * vnic;
        const auto word = [&](uint32_t n) { return chip.registers.latched(at + 4 * n); }; // the window may have moved
        entry = {word(2) >> 31 != 0, word(2) >> 29 & 3 || word(1) >> 31, word(0) & 0xFFF, word(4) & 0xFFFF};
    } else {
        const uint32_t low = read(vnics, 2u * vnic), high = read(vnics, 2u * vnic + 1);
        entry = {(high & 0x800) != 0, (high & 0x601) != 0, low & 0x3FF, low >> 10 & 0x3FFF};
    }
    if (!entry.by_default_ring && !entry.spreads) return {};

    const uint32_t group = entry.spreads ? 0 : entry.default_ring;
    const uint64_t packed = uint64_t{read(groups, 2 * group + 1)} << 32 | read(groups, 2 * group);
    const auto member = [&](uint32_t n) {
        return wide ? read(wide_groups, 8 * group + n) : static_cast<uint32_t>(packed >> 10 * n & 0x3FF);
    };
    const Destination to = {.completion = ring(hwrm_ring_l2_cmpl, member(2)),
                            .receive = ring(hwrm_ring_rx, member(3)),
                            .aggregation = member(1) != 0 ? ring(hwrm_ring_rx, member(1)) : nullptr,
                            .vnic = vnic,
                            .mru = static_cast<uint16_t>(entry.mru)};
    return to.completion && to.receive ? std::optional(to) : std::nullopt;
}

std::optional<Destination> ProgrammedRoutes::destination(uint8_t port, formats::bytes frame, uint32_t stripped_tag) {
    if (!(read(receive_ports) >> port & 1)) return {};

    const auto vnic = classifier.vnic_for({frame, stripped_tag, static_cast<uint16_t>(read(tpid_register))}, port);
    return vnic && *vnic < vnic_ids ? deliver_to(*vnic) : std::nullopt;
}

}
