#include "adapter/packets/classifier.h"
#include "adapter/lookups/encapsulation.h"
#include "adapter/lookups/lookups.h"
#include "adapter/packets/headers.h"

namespace adapter {

namespace {

using formats::field, formats::get;
using Key = std::array<uint32_t, 6>;

// Registers of an engine, as offsets from its first register.
constexpr uint32_t base_config = 0, context_tcam_control = 0xA8, interface_contexts = 0x280, action_config = 0x604,
                   bridge_tcam_control = 0x78C, context_remaps = 0xA000, bridge_remaps = 0xE000;
constexpr uint32_t engine_on = 2, tcam_on = 1, without_records = 1, bridge_on = 0x200;
constexpr uint32_t receive_interfaces = 0x14AF0D0, receive_priorities = 0x14AF1A4; // 8 and 4 bits for each port

// Returns a search key for the TCAM of the L2 contexts, or for that of the bridge. Both keys begin with the same
// fields. The caller adds the fields that only one of them has.
Key words_of(const Link& link, field tags, field valid) {
    constexpr field inner_vlan{0, 12}, outer_vlan{12, 12}, destination{24, 48};
    Key words{};
    formats::set(words, inner_vlan, link.inner_vlan);
    formats::set(words, outer_vlan, link.outer_vlan);
    formats::set(words, destination, link.destination);
    formats::set(words, tags, link.tags);
    formats::set(words, valid, 1);
    return words;
}

}

Classifier::Classifier(Chip& chip, FlowCounters::Sink host)
    : receive{chip, Engine::receive}, transmit{chip, Engine::transmit}, counters(chip, std::move(host)) {}

Targets Classifier::targets(const Engine& engine, const Subject& subject, const Link& link, uint32_t default_context,
                            OuterHeaders& outer) {
    constexpr uint32_t no_lookup = 1 << 17;
    constexpr field tag_count{156, 2}, narrow_interface{72, 8}, wide_interface{72, 12};              // of the key
    constexpr field number{0, 10}, function{10, 7}, pointer{0, 16}, target{0, 17}, partition{18, 4}; // of a context
    constexpr field descriptor_names_action{10, 1}, source{11, 16}; // of a context's second 32-bit word
    if (!(engine.read(base_config) & engine_on)) return {};

    const field valid = {static_cast<uint16_t>(engine.is_wide() ? 170 : 166), 1};
    Key words = words_of(link, tag_count, valid);
    formats::set(words, engine.is_wide() ? wide_interface : narrow_interface, subject.interface);
    const auto match = engine.read(context_tcam_control) & tcam_on
                           ? lowest_match(engine.tcams.l2_context[engine.side], words, valid)
                           : std::nullopt;

    const uint32_t place = match ? context_remaps + 8 * *match : interface_contexts + 8 * default_context;
    const uint32_t context = engine.read(place), source_context = engine.read(place + 4);
    if (engine.read(action_config) & without_records)
        return context & no_lookup ? Targets{{get(context, target)}} : Targets{};

    uint32_t record = get(context, pointer);
    if (!(context & no_lookup)) {
        Facts facts = facts_of(subject);
        facts[Fact::partition] = get(context, partition);
        facts[Fact::context] = get(context, number);
        if (engine.side == Engine::receive) // here, default_context is the number of the port
            facts[Fact::priority] = engine.chip.registers.read(receive_priorities) >> 4 * default_context & 7;
        record = look_up(engine, facts, get(context, function));
    }
    if (engine.side == Engine::transmit && get(source_context, descriptor_names_action)) record = subject.named_action;
    Actions actions(engine, counters, subject);
    Targets found = actions.act(record);
    if (engine.side == Engine::transmit && actions.encapsulation != 0)
        outer = outer_headers(engine, actions.encapsulation, get(source_context, source));
    return found;
}

std::optional<uint32_t> Classifier::bridge(const Link& link) {
    constexpr field tag_count{72, 2}, valid{79, 1};
    constexpr uint32_t in_use = 0x20;
    if (!(transmit.read(action_config) & bridge_on) || !(transmit.read(bridge_tcam_control) & tcam_on)) return {};

    const auto match = lowest_match(transmit.tcams.veb, words_of(link, tag_count, valid), valid);
    const uint32_t remap = match ? transmit.read(bridge_remaps + 4 * *match) : 0;
    return remap & in_use ? std::optional(remap & (in_use - 1)) : std::nullopt;
}

Targets Classifier::ports_for(const Subject& leaving, uint32_t function, OuterHeaders& outer) {
    const Link link(leaving);
    Targets found = targets(transmit, leaving, link, function, outer);
    if (const auto bridged = found.empty() ? std::nullopt : bridge(link))
        found = {{*bridged, std::move(found.back().translated)}};
    return found;
}

Targets Classifier::vnics_for(Subject arrived, uint32_t port) {
    arrived.interface = receive.chip.registers.read(receive_interfaces) >> 8 * port & 0xFF;
    OuterHeaders none;
    return targets(receive, arrived, Link(arrived), port, none);
}

}
