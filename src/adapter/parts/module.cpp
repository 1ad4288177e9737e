#include "adapter/parts/module.h"
#include "adapter/chip.h"
#include <algorithm>
#include <numeric>

namespace adapter {

namespace {

const Fault plugged{"module", "an optical SFP+ module is in the cage", Nature::fitting};
const Fault damaged{"eeprom=OFFSET:VALUE", "this byte of the module always reads so; its diagnostics begin at 256"};

void put(std::span<uint8_t> page, size_t offset, std::initializer_list<uint8_t> bytes) {
    std::ranges::copy(bytes, &page[offset]);
}

void put_text(std::span<uint8_t> field, std::string_view text) {
    std::ranges::fill(field, ' ');
    std::ranges::copy(text, field.begin());
}

// The last byte is the sum of the others.
void seal(std::span<uint8_t> part) {
    part.back() = static_cast<uint8_t>(std::accumulate(part.begin(), part.end() - 1, 0));
}

void describe(std::span<uint8_t> page) {
    put(page, 0, {0x03, 0x04, 0x07, 0x10}); // SFP, with a serial id, an LC connector, 10GBASE-SR
    put(page, 11, {0x06, 103});             // 64B/66B at 10.3 GBd
    put_text(page.subspan(20, 16), "SIMULATED");
    put_text(page.subspan(40, 16), "SFP-10G-SIM");
    put_text(page.subspan(56, 4), "A");
    put(page, 60, {0x03, 0x52}); // 850 nm
    put(page, 64, {0x00, 0x1A}); // a limiting receiver; TX disable, TX fault and loss of signal
    put_text(page.subspan(68, 16), "0000001");
    put_text(page.subspan(84, 8), "260101");
    put(page, 92, {0x68, 0x00, 0x03}); // it has diagnostics, calibrated inside
    seal(page.first(64));
    seal(page.subspan(64, 32));
}

// Limits: the high and the low alarm, then the high and the low warning.
void measure(std::span<uint8_t> page) {
    put(page, 0, {75, 0, 0xFB, 0, 70, 0, 0, 0});                    // 1/256 degree
    put(page, 8, {0x8C, 0xA0, 0x75, 0x30, 0x88, 0xB8, 0x79, 0x18}); // 100 uV
    seal(page.first(96));
    put(page, 96, {35, 0, 0x80, 0xE8, 0x0B, 0xB8, 0x13, 0x88, 0x0F, 0xA0}); // 35 degrees, 3.3 V, 6 mA, 0.5 and 0.4 mW
}

}

Module::Module(Chip& chip) : faults(chip.faults) {
    describe(identity);
    measure(diagnostics);
}

bool Module::read(uint32_t address, uint32_t offset, std::span<uint8_t> bytes) const {
    if (!faults.find(plugged) || (address != identity_address && address != diagnostics_address)) return false;

    const uint32_t* const damage = faults.find(damaged);
    const auto& page = address == identity_address ? identity : diagnostics;
    const uint32_t start = address == identity_address ? 0 : 256;
    for (uint8_t& byte : bytes) {
        const uint32_t at = offset++ % 256;
        byte = damage && damage[0] == start + at ? static_cast<uint8_t>(damage[1]) : page[at];
    }
    return true;
}

}
