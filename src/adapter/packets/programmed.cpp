#include "adapter/packets/programmed.h"
#include "adapter/packets/buffers.h"
#include "formats/bits.h"

namespace adapter {

namespace {

using formats::field, formats::get;

// The addresses of the registers that control the rings. Each type of ring has its own registers. Each address in the
// table is that of the first ring's register, and the registers of the other rings follow it. Registers that hold a
// memory address have 64 bits, the others have 32.
// clang-format off
constexpr struct {
    uint32_t page_table, first_page, control, paging, doorbell_map;
} engines[] = { // in the order of hwrm_ring_type
    {0x30E000, 0x310000, 0x317000, 0x319000, 0x283000},
    {0x084000, 0x086000, 0x08D000, 0x08F000, 0x281000},
    {0x404000, 0x406000, 0x40D000, 0x40F000, 0x282000},
};
// clang-format on
static_assert(hwrm_ring_l2_cmpl == 0 && hwrm_ring_tx == 1 && hwrm_ring_rx == 2);
constexpr uint32_t ring_ids = 1024, enabled = 1;
constexpr uint32_t doorbell_is_valid = 0x80000, doorbell_is_virtual = 0x40000;
constexpr field ring_length = {2, 16};                               // of the control register
constexpr field has_page_table = {0, 1}, page_bits = {3, 5};         // of the paging register
constexpr field doorbell_number = {0, 10}, doorbell_owner = {10, 8}; // of the doorbell map

// The registers that show how far the chip has worked on a ring. For a transmit ring, one register shows which entry
// the chip has fetched, and another which entry it has completed. Both are the same here, because the simulated chip
// completes an entry as soon as it has fetched it.
// clang-format off
constexpr struct {
    hwrm_ring_type type;
    uint32_t row;
    uint32_t Ring::Progress::*index;
} indices[] = {
    {hwrm_ring_l2_cmpl, 0x302000, &Ring::Progress::producer},
    {hwrm_ring_l2_cmpl, 0x303000, &Ring::Progress::consumer},
    {hwrm_ring_tx,      0x090000, &Ring::Progress::producer},
    {hwrm_ring_tx,      0x091000, &Ring::Progress::consumer}, // fetched
    {hwrm_ring_tx,      0x092000, &Ring::Progress::consumer}, // completed
    {hwrm_ring_rx,      0x410000, &Ring::Progress::producer},
    {hwrm_ring_rx,      0x411000, &Ring::Progress::consumer},
    {hwrm_ring_rx,      0x412000, &Ring::Progress::consumer},
};
// clang-format on
constexpr uint32_t ids_with_indices = 512; // the registers after these have other uses

constexpr uint32_t transmit_owner = 0x82000, transmit_queue = 0x102000, transmit_control = 0x103000,
                   transmit_completion = 0x108000, transmit_header = 0x2411000, queue_control = 0x104000;
constexpr uint32_t vector_control = 0x301000, receive_ports = 0x210000;
constexpr uint32_t groups = 0x1444000, wide_groups = 0x1460000;
constexpr uint32_t flow_settings = 0x150C000; // one register for each VNIC
constexpr uint32_t queues_of_port = 10, vnic_ids = 512;

// Returns the number of the internal port, which follows the last real one. A frame that is sent to the internal port
// is received again without leaving the chip.
uint32_t internal_port(const Model& model) { return model.chip == chip_cfg::nimbra_b ? 2 : 4; }

const Ring* granted_ring(Chip& chip, hwrm_ring_type type, uint16_t id) {
    return find(chip.own<Resources>().rings[type], id);
}

// After the firmware has set up a ring by the request HWRM_RING_ALLOC, writes into the registers which function owns
// this ring. A driver that works without the firmware writes the same registers itself. If such a driver already uses a
// ring with this number, nothing is changed.
void note_owner(const Call& call) {
    constexpr uint32_t transmit_arbiter = 0x101000, transmit_function = 0x107000, receive_function = 0x402000;
    if (call.type() != HWRM_RING_ALLOC || call.error()) return;

    const auto asked = call.in<hwrm_ring_alloc_input>();
    const auto id = static_cast<uint32_t>(formats::get<hwrm_alloc_output>(call.response).id);
    const auto in_row = [&](uint32_t row) -> uint32_t& { return call.chip.registers.stored(row + 4 * id); };
    if (id >= ring_ids || in_row(engines[asked.ring_type].control) & enabled) return;

    const bool is_virtual = call.from_vf();
    const uint32_t pf = call.port(), vf = call.vf();
    in_row(engines[asked.ring_type].doorbell_map) = doorbell_is_valid | (is_virtual ? doorbell_is_virtual : 0) |
                                                    (is_virtual ? vf : pf) << doorbell_owner.low |
                                                    get(asked.logical_id, doorbell_number);
    if (asked.ring_type == hwrm_ring_rx) in_row(receive_function) = pf | (is_virtual ? 1u << 31 | vf << 8 : 0);
    if (asked.ring_type != hwrm_ring_tx) return;

    in_row(transmit_function) = pf << 8 | (is_virtual ? 1u << 16 | vf : 0);
    in_row(transmit_arbiter) = id;
}

}

ProgrammedRoutes::ProgrammedRoutes(Chip& board)
    : chip(board), classifier(board, [this](formats::bytes records) { eject(records); }) {
    for (const hwrm_ring_type type : {hwrm_ring_l2_cmpl, hwrm_ring_tx, hwrm_ring_rx}) claim_controls(type);
    claim_indices();
    chip.firmware.observe(note_owner);
}

// Claims the registers that switch rings on. These registers also show the rings that the firmware has set up.
void ProgrammedRoutes::claim_controls(hwrm_ring_type type) {
    const auto id_at = [type](uint32_t at) { return static_cast<uint16_t>((at - engines[type].control) / 4); };
    const auto read_control = [this, type, id_at](uint32_t address) {
        return chip.registers.stored(address) | (granted_ring(chip, type, id_at(address)) ? enabled : 0);
    };
    const auto write_control = [this, type, id_at](uint32_t address, uint32_t value) {
        chip.registers.stored(address) = value;
        control(type, id_at(address), value);
    };
    chip.registers.claim(engines[type].control, 4 * ring_ids, read_control, write_control);
}

void ProgrammedRoutes::claim_indices() {
    for (const auto& each : indices) {
        const uint32_t ids = each.type == hwrm_ring_l2_cmpl ? ring_ids : ids_with_indices;
        chip.registers.claim(each.row, 4 * ids, [this, &each](uint32_t address) {
            const auto id = static_cast<uint16_t>((address - each.row) / 4);
            const Ring* ring = find(rings[each.type], id);
            if (!ring) ring = granted_ring(chip, each.type, id);
            return ring ? ring->progress.*each.index : chip.registers.stored(address);
        });
    }
}

// Called when the driver switches a ring on or off. A ring that is switched on takes its length and address from the
// registers, and starts at its first entry.
void ProgrammedRoutes::control(hwrm_ring_type type, uint16_t id, uint32_t value) {
    rings[type].erase(id);
    const uint32_t length = get(value, ring_length);
    if (!(value & enabled) || length == 0) return;

    const uint32_t paging = chip.registers.latched(engines[type].paging + 4u * id);
    const bool paged = get(paging, has_page_table);
    const uint32_t address = (paged ? engines[type].page_table : engines[type].first_page) + 8u * id;
    const uint32_t page_size = paged ? 1u << get(paging, page_bits) : 0;
    if (paged && page_size < Ring::entry_size) return;

    Ring& ring = rings[type][id];
    ring.programmed_id = id;
    ring.length = length;
    ring.address = uint64_t{read(address, 1)} << 32 | read(address);
    ring.page_size = page_size;
}

Ring* ProgrammedRoutes::ring(hwrm_ring_type type, uint32_t id) {
    Ring* const found = find(rings[type], id);
    const uint32_t map = found ? read(engines[type].doorbell_map, id) : 0;
    if (!(map & doorbell_is_valid)) return nullptr;

    Ring& ring = *found;
    ring.logical_id = static_cast<uint16_t>(get(map, doorbell_number));
    ring.function =
        static_cast<uint8_t>(get(map, doorbell_owner) + (map & doorbell_is_virtual ? chip.model.first_vf() : 0u));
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

Departure ProgrammedRoutes::departure(const Ring& transmit, formats::bytes frame, uint16_t named_action) {
    const uint32_t id = transmit.programmed_id, queue = read(transmit_queue, id) & 0xFF,
                   header = read(transmit_header, id);
    if (!(read(transmit_control, id) & enabled) || !(read(queue_control, queue) & enabled)) return {};

    const Subject leaving = {.frame = frame,
                             .stripped_tag = 0,
                             .configured_tpid = static_cast<uint16_t>(read(tpid_register)),
                             .named_action = named_action,
                             .interface = header & 0xFFF,
                             .priority = header >> 29};
    const uint32_t internal = internal_port(chip.model);
    Departure way = {.completion = ring(hwrm_ring_l2_cmpl, read(transmit_completion, id)),
                     .queue = static_cast<uint8_t>(queue)};
    way.copies = classifier.ports_for(leaving, read(transmit_owner, id) & 3, way.outer);
    if (way.copies.empty()) return way;

    const uint32_t map = way.copies.back().place;
    for (Target& copy : way.copies) copy.place &= (1u << internal) - 1;
    way.ports = way.copies.back().place;
    way.translated = std::move(way.copies.back().translated);
    way.copies.pop_back();
    if (map >> internal & 1) way.turns_back_at = queue / queues_of_port % chip.ports.size();
    return way;
}

std::optional<Destination> ProgrammedRoutes::deliver_to(uint16_t vnic, const Steered& way) {
    const bool wide = chip.model.chip == chip_cfg::skarrow;
    const uint32_t group = way.group;
    const uint64_t packed = uint64_t{read(groups, 2 * group + 1)} << 32 | read(groups, 2 * group);
    enum : uint32_t { aggregation = 1, completion = 2, receive = 3 };
    const auto member = [&](uint32_t n) {
        return wide ? read(wide_groups, 8 * group + n) : static_cast<uint32_t>(packed >> 10 * n & 0x3FF);
    };
    constexpr uint32_t joins_flows = 1 << 19, keeps_segments = 1;
    const uint32_t flows = read(flow_settings, vnic);
    const Destination to = {.completion = ring(hwrm_ring_l2_cmpl, member(completion)),
                            .receive = ring(hwrm_ring_rx, member(receive)),
                            .aggregation = member(aggregation) != 0 ? ring(hwrm_ring_rx, member(aggregation)) : nullptr,
                            .vnic = vnic,
                            .mru = static_cast<uint16_t>(way.mru),
                            .hash = way.hash,
                            .joins_flows = (flows & joins_flows) != 0,
                            .keeps_segments = (flows & keeps_segments) != 0};
    return to.completion && to.receive ? std::optional(to) : std::nullopt;
}

bool ProgrammedRoutes::receives(uint8_t port) { return read(receive_ports) >> port & 1; }

std::vector<Destination> ProgrammedRoutes::destinations(uint8_t port, const Subject& arrived, const Layer& ip) {
    std::vector<Destination> all;
    if (!receives(port)) return all;

    for (Target& target : classifier.vnics_for(arrived, port)) {
        const auto vnic = static_cast<uint16_t>(target.place);
        const auto way = target.place < vnic_ids ? steer(chip, vnic, port, arrived, ip) : std::nullopt;
        auto to = way ? deliver_to(vnic, *way) : std::nullopt;
        if (!to) continue;

        to->translated = std::move(target.translated);
        all.push_back(std::move(*to));
    }
    return all;
}

// Writes the counters of flows into buffers of an aggregation ring, and reports each buffer by a completion. The driver
// has set how many bytes are written into a buffer. If the driver has chosen no ring (0), the counters are lost.
void ProgrammedRoutes::eject(formats::bytes records) {
    constexpr uint32_t block = 0x380000, buffer_bytes = 0x380C00, buffers = 0x380C04, completions = 0x380C08;
    if (!(read(block) & enabled) || read(buffers) == 0) return;

    Ring *const from = ring(hwrm_ring_rx, read(buffers)), *const to = ring(hwrm_ring_l2_cmpl, read(completions));
    if (!from || !to) return;

    while (!records.empty() && from->progress.consumer != from->progress.producer) {
        const auto buffer = read_entry<ring_bd>(chip, *from, from->progress.consumer);
        from->progress.consumer = from->after(from->progress.consumer);
        complete(chip, *to, {STAT_EJECT, fill(chip, buffer, 0, records, read(buffer_bytes)), buffer.opaque});
    }
}

}
