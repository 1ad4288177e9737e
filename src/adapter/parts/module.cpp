#include "adapter/parts/module.h"
#include "adapter/chip.h"
#include <algorithm>
#include <numeric>

namespace adapter {

namespace {

const Fault sfp_plugged{"module", "an optical SFP+ module is in the first port's cage", Nature::fitting};
const Fault qsfp_plugged{"qsfp", "an optical QSFP28 module is in the first port's cage", Nature::fitting};
const Fault damaged{"eeprom=OFFSET:VALUE",
                    "this byte of the module always reads as VALUE; its diagnostics begin at 256"};

void put(std::span<uint8_t> page, size_t offset, std::initializer_list<uint8_t> bytes) {
    std::ranges::copy(bytes, &page[offset]);
}

void put_text(std::span<uint8_t> field, std::string_view text) {
    std::ranges::fill(field, ' ');
    std::ranges::copy(text, field.begin());
}

// Writes a checksum into the last byte of PART. The checksum is the sum of the bytes before it.
void seal(std::span<uint8_t> part) {
    part.back() = static_cast<uint8_t>(std::accumulate(part.begin(), part.end() - 1, 0));
}

// Writes the texts that identify a module, and their checksums. SFP+ and QSFP28 modules have them at the same places.
void finish_ids(std::span<uint8_t> ids, std::string_view part_number) {
    put_text(ids.subspan(20, 16), "SIMULATED");
    put_text(ids.subspan(40, 16), part_number);
    put_text(ids.subspan(56, 2), "A");
    put_text(ids.subspan(68, 16), "0000001");
    put_text(ids.subspan(84, 8), "260101");
    seal(ids.first(64));
    seal(ids.subspan(64, 32));
}

void describe_sfp(std::span<uint8_t> page) {
    put(page, 0, {0x03, 0x04, 0x07, 0x10}); // SFP, with a serial id, an LC connector, 10GBASE-SR
    put(page, 11, {0x06, 103});             // 64B/66B at 10.3 GBd
    put(page, 58, {' ', ' ', 0x03, 0x52});  // 850 nm
    put(page, 64, {0x00, 0x1A});            // a limiting receiver; TX disable, TX fault and loss of signal
    put(page, 92, {0x68, 0x00, 0x03});      // it has diagnostics, which are calibrated internally
    finish_ids(page, "SFP-10G-SIM");
}

// Writes the module's limits for temperature and voltage. Both have four limits: for an alarm (high and low), and for a
// warning (high and low).
void limit(std::span<uint8_t> temperature, std::span<uint8_t> voltage) {
    put(temperature, 0, {75, 0, 0xFB, 0, 70, 0, 0, 0});                // in 1/256 degree
    put(voltage, 0, {0x8C, 0xA0, 0x75, 0x30, 0x88, 0xB8, 0x79, 0x18}); // in 100 uV
}

void measure_sfp(std::span<uint8_t> page) {
    limit(page, page.subspan(8));
    seal(page.first(96));
    put(page, 96, {35, 0, 0x80, 0xE8, 0x0B, 0xB8, 0x13, 0x88, 0x0F, 0xA0}); // 35 degrees, 3.3 V, 6 mA, 0.5 and 0.4 mW
}

void describe_qsfp(std::span<uint8_t> page) {
    put(page, 0, {0x11, 0x08});               // QSFP28, by revision 2.8 of the standard
    put(page, 22, {35, 0, 0, 0, 0x80, 0xE8}); // 35 degrees, 3.3 V
    for (size_t lane = 0; lane < 4; ++lane) {
        put(page, 34 + 2 * lane, {0x0F, 0xA0}); // 0.4 mW received
        put(page, 42 + 2 * lane, {0x0B, 0xB8}); // 6 mA
        put(page, 50 + 2 * lane, {0x13, 0x88}); // 0.5 mW sent
    }
    const std::span<uint8_t> upper = page.subspan(128);
    put(upper, 0, {0x11, 0xCC, 0x0C, 0x80});      // 3.5 W, with retimers; an MPO connector; byte 64 has the type
    put(upper, 11, {0x05, 0xFF});                 // 64B/66B, at the rate in byte 94
    put(upper, 58, {0x42, 0x68, 0x07, 0xD0, 70}); // 850 nm, 10 nm more or less; up to 70 degrees
    put(upper, 64, {0x02});                       // 100GBASE-SR4
    put(upper, 92, {0x0C, 0x00, 103});            // it measures both powers; 25.75 GBd
    finish_ids(upper, "QSFP-100G-SIM");
}

}

Module::Module(Chip& chip) : faults(chip.faults) {
    describe_sfp(identity);
    measure_sfp(diagnostics);
    describe_qsfp(qsfp);
    std::copy_n(qsfp.begin(), 128, qsfp_limits.begin());
    limit(std::span(qsfp_limits).subspan(128), std::span(qsfp_limits).subspan(144));
}

const Module::Page* Module::page_at(uint32_t address, uint8_t upper_page) const {
    if (faults.find(sfp_plugged))
        return address == identity_address ? &identity : address == diagnostics_address ? &diagnostics : nullptr;
    if (!faults.find(qsfp_plugged) || address != identity_address) return nullptr;
    return upper_page == limits_page ? &qsfp_limits : &qsfp;
}

bool Module::read(uint32_t address, uint32_t offset, std::span<uint8_t> bytes, uint8_t upper_page) const {
    const Page* const page = page_at(address, upper_page);
    if (!page) return false;

    const uint32_t* const damage = faults.find(damaged);
    const uint32_t start = page == &identity || page == &qsfp ? 0 : 256;
    for (uint8_t& byte : bytes) {
        const uint32_t at = offset++ % 256;
        byte = damage && damage[0] == start + at ? static_cast<uint8_t>(damage[1]) : (*page)[at];
    }
    return true;
}

}
