// The action SRAM is the memory in which an engine keeps its action records and what they point to. This file describes
// the regions into which it is divided.
#pragma once
#include "classify/engine.h"

struct cfa_sram_region {
    uint32_t base = 0, count = 0, width = 0; // base and width in bytes; a region with a count of 0 doesn't exist

    constexpr uint32_t address(uint32_t index) const { return base + index * width; }
    constexpr uint32_t index_of(uint32_t at) const { return (at - base) / width; }
    constexpr bool holds(uint32_t at) const { return at >= base && at < address(count); }
};

namespace classify {

enum nat_table : uint8_t {
    source_ipv4,
    destination_ipv4,
    source_ipv6,
    destination_ipv6,
    source_port,
    destination_port
};

struct sram_plan {                              // the same for both engines
    std::array<cfa_sram_region, 8> actions{};   // by format
    std::array<cfa_sram_region, 32> extended{}; // by kind
    std::array<cfa_sram_region, 6> encaps{};    // by size class
    std::array<cfa_sram_region, 3> sources{};   // a MAC address alone, with an IPv4 address, with an IPv6 address
    std::array<cfa_sram_region, 6> nat{};
    cfa_sram_region multicast{}, counters{}, eem_actions{}, eem_encaps{}, flow_state{}, meter_indexes{}, meters{};
};

const sram_plan& plan_for(const lm_device& device);
void write_region_registers(lm_device& device, const sram_plan& plan); // only for chips before p4
uint32_t action_sram(const lm_device& device);                         // returns the address of the action SRAM

struct encap_region : cfa_sram_region {
    // The encapsulation records of all regions are numbered one after the other. A pointer to such a record is the
    // record's number. This member is the number of the region's first record.
    uint32_t first_pointer = 0;
};
std::optional<uint32_t> extended_region_base(lm_device& device, engine side, uint16_t kind);
std::optional<uint32_t> nat_table_base(lm_device& device, engine side, nat_table table);

}

void lm_cfa_init_sram_regions_p4(lm_device& device, const classify::sram_plan& plan);

// Each of these returns the region that the engine's registers describe for this format or size class, or nothing if
// they describe none. The records of the size classes 0 to 6 have 2, 8, 16, 32, 64, 128 and 256 bytes.
std::optional<cfa_sram_region> lm_cfa_get_ar_region(lm_device& device, classify::engine side, uint8_t format);
std::optional<classify::encap_region> lm_cfa_get_encap_region(lm_device& device, classify::engine side,
                                                              uint8_t size_class);

// Lookups and contexts don't name a record by its address, but by a pointer. Returns this pointer for the record at
// ADDRESS of the action SRAM. On p4 chips, returns 0 if the address is in no region.
uint32_t lm_cfa_act_rec_base(lm_device& device, classify::engine side, uint32_t address);
