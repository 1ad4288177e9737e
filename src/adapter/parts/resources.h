// The resources that the firmware has granted to the PCI functions, such as rings and filters. The settings of these
// resources decide which ring a received frame is written to. chip.own<Resources>() returns the chip's only object of
// this class.
#pragma once
#include "formats/requests/hwrm_driver.h"
#include "platform/platform.h"
#include <array>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <vector>

namespace adapter {

struct Chip;

// A queue in host memory that a driver shares with the chip.
struct Ring {
    uint8_t function = 0;
    // The number by which doorbells name the ring. The numbers of aggregation rings follow those of all other receive
    // rings.
    uint16_t logical_id = 0;
    uint32_t length = 0;                  // number of entries
    uint64_t address = 0;                 // of the entries in host memory, or of their page table
    uint32_t page_size = 0;               // 0 if there is no page table
    uint16_t completion_ring = hwrm_none; // of a transmit ring: where its completions are written
    bool msix = false;                    // of a completion ring: whether it sends interrupts by MSI-X
    uint16_t programmed_id = hwrm_none;   // the ring's number in the chip, if the host set it up through the registers

    static constexpr uint32_t entry_size = 16;
    // Returns an entry of the ring, or nothing if the chip can't reach it.
    std::span<uint8_t> entry(const Chip& chip, uint32_t index) const;
    uint32_t after(uint32_t index) const { return index + 1 == length ? 0 : index + 1; }

    // How far the simulated chip has worked on the ring.
    using Entry = std::array<uint8_t, entry_size>;
    struct Progress {
        uint32_t producer = 0, consumer = 0;
        bool phase = true, armed = true;            // only used for a completion ring
        std::deque<Entry> backlog;                  // completions that aren't written to the host yet
        std::optional<std::vector<uint8_t>> pushed; // a packet that the driver is writing through the doorbell itself
        bool second_used = false;                   // whether the fault `disorder` has used the second buffer first
        std::shared_ptr<char> life;                 // tells delayed work whether the ring still exists
    } progress;

    std::weak_ptr<char> lifetime() {
        if (!progress.life) progress.life = std::make_shared<char>();
        return progress.life;
    }
};

// The rings that receive a frame together. The frame is written to buffers of the receive ring and the aggregation
// ring, and is reported on the completion ring.
struct RingGroup {
    uint8_t function = 0;
    uint16_t completion_ring = 0, receive_ring = 0, aggregation_ring = 0;
};

// The settings that distribute received frames over several ring groups. The hash of a frame selects an entry of the
// table.
struct RssContext {
    uint8_t function = 0;
    uint32_t hash_type = 0;                        // 0 until the driver configures it
    std::array<uint8_t, hwrm_rss_entries> table{}; // N stands for the PCI function's N-th ring group, counted from 0
    std::array<uint8_t, hwrm_rss_key_size> key{};
};

// A virtual network interface of the chip, which receives frames.
struct Vnic {
    uint8_t function = 0;
    uint16_t mru = 0;
    uint16_t default_group = hwrm_none, rss_context = hwrm_none;
    bool joins_flows = false, keeps_segments = false;
};

// Assigns received frames to a VNIC.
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

    size_t count() const;             // how many ids are in use
    void take_back(uint8_t function); // frees everything that a function holds
};

// Returns the resource with this id, or null if there is none.
template <class Resource> Resource* find(Resources::ById<Resource>& table, uint64_t id) {
    const auto found = id <= UINT16_MAX ? table.find(static_cast<uint16_t>(id)) : table.end();
    return found != table.end() ? &found->second : nullptr;
}

}
