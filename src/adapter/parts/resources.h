// What the firmware has granted to the functions, with those of its settings that steer frames.
// chip.own<Resources>() has it.
#pragma once
#include "formats/requests/hwrm_driver.h"
#include "platform/arena.h"
#include <array>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <vector>

namespace adapter {

struct Ring {
    uint8_t function = 0;
    uint16_t logical_id = 0; // names its doorbell; aggregation rings are receive rings behind the chip's last client
    uint32_t length = 0;     // in entries
    uint64_t address = 0;    // of the entries, or of their page table
    uint32_t page_size = 0;  // 0: no page table
    uint16_t completion_ring = hwrm_none; // of a transmit ring
    bool msix = false;                    // of a completion ring
    uint16_t programmed_id = hwrm_none;   // of one that the host set up in the registers

    static constexpr uint32_t entry_size = 16;
    std::span<uint8_t> entry(const platform::Arena& memory, uint32_t index) const; // empty: the host has no such memory
    uint32_t after(uint32_t index) const { return index + 1 == length ? 0 : index + 1; }

    // How far the packet path has got on it.
    using Entry = std::array<uint8_t, entry_size>;
    struct Progress {
        uint32_t producer = 0, consumer = 0;
        bool phase = true, armed = true;            // of a completion ring
        std::deque<Entry> backlog;                  // completions that aren't written yet
        std::optional<std::vector<uint8_t>> pushed; // what has come of a packet through the doorbell
        bool second_used = false;                   // the buffer behind the consumer's, ahead of its turn
        std::shared_ptr<char> life;                 // for what comes to the ring later
    } progress;

    std::weak_ptr<char> lifetime() {
        if (!progress.life) progress.life = std::make_shared<char>();
        return progress.life;
    }
};

struct RingGroup {
    uint8_t function = 0;
    uint16_t completion_ring = 0, receive_ring = 0, aggregation_ring = 0;
};

struct RssContext {
    uint8_t function = 0;
    uint32_t hash_type = 0;                        // 0 until it is configured
    std::array<uint8_t, hwrm_rss_entries> table{}; // n: the function's n-th ring group
    std::array<uint8_t, hwrm_rss_key_size> key{};
};

struct Vnic {
    uint8_t function = 0;
    uint16_t mru = 0;
    uint16_t default_group = hwrm_none, rss_context = hwrm_none;
    bool joins_flows = false, keeps_segments = false;
};

struct Filter {
    uint8_t function = 0;
    uint16_t vnic = 0;
    std::array<uint8_t, 6> address{};
};

struct Resources {
    template <class Resource> using ById = std::map<uint16_t, Resource>;

    std::array<ById<Ring>, 3> rings; // by hwrm_ring_type
    ById<RingGroup> groups;
    ById<RssContext> rss_contexts;
    ById<Vnic> vnics;
    ById<Filter> filters;

    size_t count() const;             // of the ids that are taken
    void take_back(uint8_t function); // all that it has
};

// Null: there is none.
template <class Resource> Resource* find(Resources::ById<Resource>& table, uint64_t id) {
    const auto found = id <= UINT16_MAX ? table.find(static_cast<uint16_t>(id)) : table.end();
    return found != table.end() ? &found->second : nullptr;
}

}
