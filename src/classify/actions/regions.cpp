#include "classify/actions/regions.h"
#include "classify/state.h"

using namespace classify;
using formats::field;

namespace {

constexpr uint32_t act_arcr0 = 0x1000608, act_ccr = 0x1000664, act_cecr = 0x1000668, act_ntcr = 0x1000684,
                   act_nicr = 0x1000688, act_earcr0 = 0x1016504, actp4_imtcr = 0x1016518, actp4_fmtcr = 0x101651C,
                   actp4_fscr = 0x1016520, actp4_ccr = 0x1016524, actp4_ntcr = 0x1016534, act_nsicr = 0x1016538,
                   act_ndicr = 0x101653C, act_sptcr_l2 = 0x1016540, act_eemacr = 0x1016640, act_eemecr = 0x1016644;

constexpr uint32_t counter_ejection = 0x70064;                           // act_cecr: on, clearing, at a rate of 100
constexpr uint32_t older_counter_type = 4 << 18, count_egress = 1 << 23; // act_ccr
constexpr uint32_t p4_counter_type = 4 << 24;                            // actp4_ccr
constexpr uint32_t reset_groups = 1 << 30;                               // actp4_mgcr
constexpr uint32_t largest_encaps = 6 << 24;                             // act_eemecr: their size class
constexpr uint32_t fewest_flows = 1 << 20, time_out_messages = 1 << 24;  // actp4_fscr

// A row of registers. Each of them describes one region of the same family.
struct region_registers {
    uint32_t first, stride;
    uint32_t unit; // the base is counted in units of this many bytes
    field base, size, kind;
    uint32_t fewest = 0; // the number of entries that size code 1 stands for; each further code doubles it
    uint32_t enable = 0;
    uint32_t count = 4;

    uint32_t address(uint32_t number) const { return first + number * stride; }
    uint32_t entries(uint32_t word) const {
        return formats::get(word, size) ? fewest / 2 << formats::get(word, size) : 0;
    }
};

// clang-format off
//                                       first     stride unit base     size     kind     fewest
constexpr region_registers older_actions{act_arcr0,       4, 2, {0, 16}, {16, 3}, {19, 3}, 256};
constexpr region_registers p4_actions   {act_arcr0,       4, 8, {0, 16}, {16, 3}, {19, 3}, 256};
constexpr region_registers older_encaps {act_ecr0_cfg0,   8, 8, {0, 14}, {17, 3}, {14, 3}, 32};
constexpr region_registers p4_encaps    {actp4_ecr0_cfg0, 4, 8, {0, 16}, {20, 3}, {24, 3}, 32};
constexpr region_registers p4_extended  {act_earcr0,      4, 8, {0, 16}, {},      {19, 5}, 0, 1 << 18};
constexpr region_registers p4_sources   {act_sptcr_l2,    4, 8, {0, 16}, {},      {},      0, 0, 3};
// clang-format on

constexpr uint32_t encap_bytes(uint32_t size_class) { return size_class == 0 ? 2 : 4u << size_class; }

// Returns the size code for a region of COUNT entries: 1 for FEWEST entries, 2 for twice as many, and so on up to 7.
// Returns 0 if there is no code for COUNT.
constexpr uint32_t size_code(uint32_t count, uint32_t fewest) {
    for (uint32_t code = 1; code <= 7; ++code) {
        if (count == fewest / 2 << code) return code;
    }
    return 0;
}

// Divides the action SRAM into regions. Each region begins where the one before it ends.
constexpr sram_plan lay_out(bool p4) {
    sram_plan plan;
    uint32_t end = 0;
    const auto next = [&end](uint32_t count, uint32_t width) {
        end += count * width;
        return cfa_sram_region{end - count * width, count, width};
    };

    plan.actions = {next(256, 2), next(0, p4 ? 1 : 2), next(0, 4), next(256, 4),
                    next(256, 8), next(0, 8),          next(0, 8), next(256, 16)};
    if (p4) plan.extended = {next(256, 8), next(256, 8), next(256, 8), next(256, 8)};
    plan.encaps = {next(32, 2), next(32, 8), next(0, 16), next(0, 32), next(32, 64), next(32, 128)};
    plan.sources = {next(512, 8), next(256, 16), next(128, 24)};
    plan.multicast = next(128, 16);
    plan.counters = next(1024, 8);
    if (!p4) return plan;

    plan.nat = {next(16, 4), next(16, 4), next(16, 16), next(16, 16), next(16, 2), next(16, 2)};
    plan.eem_actions = next(64, 16);
    plan.eem_encaps = next(64, 256);
    plan.flow_state = next(256, 1);
    plan.meter_indexes = next(256, 8);
    plan.meters = next(1024, 8);
    return plan;
}

constexpr sram_plan older_plan = lay_out(false), p4_plan = lay_out(true);
static_assert(size_code(p4_plan.meters.count, 16) != 0, "Incorrect flow meter struct count.");

// Writes the registers that describe these regions to the engine. A region without entries gets no register. If there
// are more regions than registers, the last regions aren't described.
void describe(lm_device& device, engine side, const region_registers& registers,
              std::span<const cfa_sram_region> regions) {
    uint32_t used = 0;
    for (uint32_t kind = 0; kind < regions.size() && used < registers.count; ++kind) {
        if (regions[kind].count == 0) continue;

        std::array word{registers.enable};
        formats::set(word, registers.base, regions[kind].base / registers.unit);
        formats::set(word, registers.size, size_code(regions[kind].count, registers.fewest));
        formats::set(word, registers.kind, kind);
        write(device, side, registers.address(used++), word);
    }
}

std::optional<encap_region> find_region(lm_device& device, engine side, const region_registers& registers,
                                        uint32_t kind, uint32_t width) {
    uint32_t before = 0;
    for (uint32_t number = 0; number < registers.count; ++number) {
        const uint32_t word = read(device, side, registers.address(number)), count = registers.entries(word);
        if ((count != 0 || (word & registers.enable)) && formats::get(word, registers.kind) == kind)
            return encap_region{{formats::get(word, registers.base) * registers.unit, count, width}, before};
        before += count;
    }
    return {};
}

uint32_t lines(const cfa_sram_region& region) { return region.base / 8; }
uint32_t lines(const cfa_sram_region& low, const cfa_sram_region& high) { return lines(high) << 16 | lines(low); }

}

const sram_plan& classify::plan_for(const lm_device& device) { return is_p4(device) ? p4_plan : older_plan; }

uint32_t classify::action_sram(const lm_device& device) { return is_p4(device) ? actp4_action_sram0 : action_sram_a0; }

void classify::write_region_registers(lm_device& device, const sram_plan& plan) {
    for (const engine side : {rx, tx}) {
        describe(device, side, older_actions, plan.actions);
        describe(device, side, older_encaps, plan.encaps);
        if (plan.counters.count == 0) continue;

        const uint32_t modes = older_counter_type | (side == tx ? count_egress : 0);
        write(device, side, act_ccr, lines(plan.counters) | size_code(plan.counters.count, 256) << 15 | modes);
        write(device, side, act_cecr, counter_ejection);
    }
    write(device, tx, act_ntcr, lines(plan.nat[source_port]));
    write(device, tx, act_nicr, lines(plan.nat[source_ipv4], plan.nat[source_ipv6]));
}

void lm_cfa_init_sram_regions_p4(lm_device& device, const sram_plan& plan) {
    for (const engine side : {rx, tx}) {
        describe(device, side, p4_actions, plan.actions);
        describe(device, side, p4_extended, plan.extended);
        describe(device, side, p4_encaps, plan.encaps);
        if (plan.counters.count != 0) {
            const uint32_t size = size_code(plan.counters.count, 256) << 20;
            write(device, side, actp4_ccr, lines(plan.counters) | size | p4_counter_type);
            write(device, side, act_cecr, counter_ejection);
        }
        describe(device, side, p4_sources, plan.sources);
        if (plan.multicast.count != 0) write(device, side, actp4_mgcr, lines(plan.multicast) | reset_groups);

        write(device, side, actp4_ntcr, lines(plan.nat[source_port], plan.nat[destination_port]));
        write(device, side, act_nsicr, lines(plan.nat[source_ipv4], plan.nat[source_ipv6]));
        write(device, side, act_ndicr, lines(plan.nat[destination_ipv4], plan.nat[destination_ipv6]));
        write(device, side, act_eemacr, lines(plan.eem_actions));
        write(device, side, act_eemecr, lines(plan.eem_encaps) | largest_encaps);
        if (side == tx) write(device, side, actp4_fscr, lines(plan.flow_state) | fewest_flows | time_out_messages);
        change(device, side, actp4_imtcr, 0xFFFF, lines(plan.meter_indexes));
        change(device, side, actp4_fmtcr, 0x70FFFF, lines(plan.meters) | size_code(plan.meters.count, 16) << 20);
    }
}

std::optional<cfa_sram_region> lm_cfa_get_ar_region(lm_device& device, engine side, uint8_t format) {
    const uint32_t width = action_layout_of(format, is_p4(device), side == tx).bits / 8u;
    return find_region(device, side, is_p4(device) ? p4_actions : older_actions, format, width);
}

std::optional<encap_region> lm_cfa_get_encap_region(lm_device& device, engine side, uint8_t size_class) {
    if (size_class > (is_p4(device) ? 6 : 5)) return {};
    return find_region(device, side, is_p4(device) ? p4_encaps : older_encaps, size_class, encap_bytes(size_class));
}

std::optional<uint32_t> classify::extended_region_base(lm_device& device, engine side, uint16_t kind) {
    const auto region = find_region(device, side, p4_extended, kind, 0);
    if (!region) return {};
    return region->base;
}

std::optional<uint32_t> classify::nat_table_base(lm_device& device, engine side, nat_table table) {
    constexpr field low{0, 16}, high{16, 16};
    constexpr std::pair<uint32_t, field> places[] = {{act_nsicr, low},  {act_ndicr, low},  {act_nsicr, high},
                                                     {act_ndicr, high}, {actp4_ntcr, low}, {actp4_ntcr, high}};
    const uint32_t base = formats::get(read(device, side, places[table].first), places[table].second) * 8;
    if (base == 0) return {}; // A base of 0 means that there is no such table: the action records are at this address.
    return base;
}

uint32_t lm_cfa_act_rec_base(lm_device& device, engine side, uint32_t address) {
    if (!is_p4(device)) return address / 2;

    uint32_t before = 0;
    for (uint8_t format = 0; format <= full_format; ++format) {
        const auto region = lm_cfa_get_ar_region(device, side, format);
        if (!region) continue;
        if (region->holds(address)) return before + region->index_of(address);
        before += region->count;
    }

    const sram_plan* const plan = tables_of(device, side).plan;
    if (!plan) return 0;
    for (const cfa_sram_region& region : plan->sources) {
        if (region.holds(address)) return region.index_of(address);
    }
    if (plan->multicast.holds(address)) return (address | 0x80000) / 16;

    chip::trace(device, trace_error, "lm_cfa_act_rec_base got a bad address %x\n", address);
    return 0;
}
