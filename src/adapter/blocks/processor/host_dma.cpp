// The DMA engines by which the processors KONG, BONO and Dazorez access the host's memory. A descriptor says what to
// copy. Writing the descriptor's command starts the copy.
#include "adapter/chip.h"
#include <list>

namespace adapter {

namespace {

struct Place {
    uint32_t registers, descriptors;
    uint32_t local, size; // the processor's memories: their address for the engine, and their size
    uint32_t memory;      // their address for the management processor
};

// KONG's engine sees KONG's memory at address 0. BONO's engine sees BONO's memory at the same address as the host.
constexpr Place places[] = {{0x3909000, 8, 0, 0x40000, 0x61400000}, {0x3B09000, 8, 0x3A00000, 0x40000, 0x61600000}};
constexpr Place dazorez_place = {0xC0028000, 12, 0, 0x20400000, 0};

// Offsets from the first register of the engine.
constexpr uint32_t status = 0x00, finished = 0x08, more_status = 0x14, first_descriptor = 0x40, descriptor_size = 0x40;
// The 32-bit words of a descriptor.
enum descriptor : uint32_t { source_high, source, target_high, target, function, command = 11 };

class HostDma {
public:
    HostDma(Chip& board, const Place& place) : chip(board), where(place) {
        for (uint32_t i = 0; i < where.descriptors; ++i) {
            bus.claim(where.registers + first_descriptor + i * descriptor_size + command * 4, 4, {},
                      [this, i](uint32_t address, uint32_t value) {
                          bus.stored(address) = value;
                          start(i);
                      });
        }
        bus.claim(where.registers + finished, 4, {},
                  [this](uint32_t address, uint32_t value) { bus.stored(address) &= ~value; });
    }

private:
    enum state : uint32_t { complete, pending, failed };

    void start(uint32_t descriptor) {
        constexpr uint64_t longest_ns = 20'000;
        show(descriptor, pending);
        chip.later(chip.duration(1000, longest_ns), [this, descriptor] {
            show(descriptor, copy(descriptor) ? complete : failed);
            bus.stored(where.registers + finished) |= 1u << descriptor;
        });
    }

    void show(uint32_t descriptor, state now) {
        constexpr uint32_t in_a_register = 8;
        uint32_t& word = bus.stored(where.registers + (descriptor < in_a_register ? status : more_status));
        const uint32_t shift = descriptor % in_a_register * 2;
        word = (word & ~(3u << shift)) | now << shift;
    }

    uint32_t word(uint32_t descriptor, uint32_t index) const {
        return bus.latched(where.registers + first_descriptor + descriptor * descriptor_size + index * 4);
    }

    bool copy(uint32_t descriptor) {
        constexpr uint32_t from_host = 0, to_host = 2, flush = 3, longest = 4096;
        const uint32_t order = word(descriptor, command), type = order >> 30;
        if (type == flush) return true;
        if (type != from_host && type != to_host) return false;

        const uint32_t size = order % longest ? order % longest : longest;
        const uint32_t host = type == to_host ? target : source, local = type == to_host ? source : target;
        const uint32_t own = word(descriptor, local);
        const uint64_t high = word(descriptor, host - 1);
        const auto bytes = chip.host_memory(high << 32 | word(descriptor, host), size);
        if (word(descriptor, function) >= chip.model.functions || bytes.size() != size) return false;
        if (word(descriptor, local - 1) != 0 || own < where.local) return false;
        const uint32_t offset = own - where.local;
        if (offset > where.size || size > where.size - offset) return false;

        for (uint32_t at = 0; at < size; at += 4) {
            const uint32_t there = where.memory + offset + at;
            if (type == to_host) {
                formats::put(bytes, at, chip.processor.read(there));
            } else {
                chip.processor.write(there, formats::get<uint32_t>(bytes, at));
            }
        }
        return true;
    }

    Chip& chip;
    Bus& bus = chip.registers;
    const Place where;
};

}

void add_host_dma(Chip& chip) {
    auto& engines = chip.own<std::list<HostDma>>();
    if (chip.model.has_dazorez()) {
        engines.emplace_back(chip, dazorez_place);
    } else {
        for (const Place& place : places) engines.emplace_back(chip, place);
    }
}

}
