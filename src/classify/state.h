// The state of the classification engines: what the tool remembers for each PCI function, and what all functions of an
// adapter share.
#pragma once
#include "classify/actions/action_layouts.h"
#include "classify/actions/regions.h"
#include "classify/lookups/flow_key.h"

namespace classify {

// The formats of action records, in the numbering of the engineer's commands.
enum act_format : uint8_t { fmt_0, fmt_1, fmt_2, fmt_3, fmt_4, fmt_full, fmt_mg, fmt_5, fmt_6 };

}

struct cfa_act_rec_fields_t {
    bool enable = false;
    std::array<classify::action_values, 9> formats{}; // by act_format
};

// Says which entries of one engine's tables are in use, with one bit for each entry.
struct cfa_dev_state_t {
    template <size_t entries> using bitmap = std::array<uint32_t, entries / 32>;
    struct sram_bitmaps {
        std::array<bitmap<256>, 8> actions{};
        std::array<bitmap<64>, 7> encaps{};
        std::array<bitmap<512>, 3> sources{};
        bitmap<128> multicast{};
        bitmap<1024> counters{};
    };

    const classify::sram_plan* plan = nullptr; // null until a driver is loaded without the firmware
    sram_bitmaps sram;
    bitmap<128> l2_contexts{}, profiles{};
    bitmap<16384> em_records{};
    bitmap<512> wildcards{}, source_properties{};
    std::vector<uint64_t> ipv6_prefixes; // a prefix's index is its short number
};

namespace classify {

// The action record that was activated last. On the receive side, only its format is used.
struct activation {
    uint8_t format = fmt_0;
    uint16_t index = 0, encap_idx = 0, sp_idx = 0;
    bool bd_action = false, spif = false;
    uint8_t vlan_action = 0; // if it is above 1, it says where the VLAN tags of the next packet come from
    bool ttl = false;
};

enum eem_flags : uint8_t { eem_counters = 1, eem_action_in_sram = 2, eem_encap_in_host = 4 };

// An action record for the external exact-match (EEM) tables. It is complete, but no key leads to it yet.
struct eem_staging {
    uint8_t flags = 0;
    action_record action{};
    uint32_t index = 0;                         // the record's index, if it is written to the action SRAM
    std::span<uint8_t> action_at{}, encap_at{}; // where the record and its outer headers are in host memory
};

struct staged_key {
    bool present = false;
    uint32_t mask = 0;
    uint32_t action = 0; // the address of the action record to which the key will lead
};

struct engine_state {
    cfa_act_rec_fields_t fields;
    activation active;

    // The SRAM addresses of the action record and the source record that were written last, and the pointer to the
    // encapsulation record that was written last.
    uint32_t action_address = 0, source_address = 0, encap_pointer = 0;
    uint16_t action_index = 0;             // the index of that action record; its extended record has the same index
    uint32_t filtered_action = 0xFFFFFFFF; // the address of the action record to which a filter leads

    std::array<staged_key, 3> keys{}; // by lookup_kind
    cfa_profile_t profile;

    eem_staging eem;
    uint8_t eem_idx = 0;           // the EEM table to which the next key is added
    uint32_t eem_filter_index = 0; // the L2 context of the filter that was set last for an EEM key
};

struct flow_key { // the engineer's keys: one of each kind, for both directions
    uint8_t key_id = 0;
    uint32_t index = 0;
    cfa_flow_key_t fields;
};

// What the engineer has prepared for the classification engines, and which records were written last. Unloading the
// driver resets this struct, but only after the driver's resources are freed.
struct staging {
    std::array<engine_state, 2> sides{}; // by engine
    std::array<flow_key, 3> keys{};      // by lookup_kind
    bool veb_enable = false;
    std::array<uint32_t, 2> rx_hashes{}; // the CRC and the lookup3 hash of the receive key that was added last
};

struct state : staging {
    std::shared_ptr<std::array<cfa_dev_state_t, 2>> adapter;
};

inline staging& state_of(lm_device& device) { return chip::made(device.classify); }
inline engine_state& state_of(lm_device& device, engine side) { return state_of(device).sides[side]; }
cfa_dev_state_t& tables_of(lm_device& device, engine side);

cfa_lookup_t staged_lookup(lm_device& device, engine side, lookup_kind kind);

}
