// What can go wrong with the board, switched on by name.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace adapter {

enum class fault { removed, dead, unmapped, silent, error, sequence, invalid, length, request, stuck, readonly, power };

enum class access { works, all_ones, fails };

class Faults {
public:
    bool add(std::string_view word); // "NAME", "NAME=N" or "NAME=N:M"; false: there is no such fault
    void clear() { active.clear(); }
    bool none() const { return active.empty(); }

    const uint32_t* find(fault kind) const { // its numbers N and M; null: not switched on
        for (const entry& e : active) {
            if (e.kind == kind) return e.numbers;
        }
        return nullptr;
    }
    const uint32_t* stuck_register(uint32_t address) const { // the value that it reads; null: it works
        for (const entry& e : active) {
            if (e.kind == fault::stuck && e.numbers[0] == address) return &e.numbers[1];
        }
        return nullptr;
    }
    bool hits_request(fault kind, uint16_t type) const; // a fault of the firmware, for this request
    access next_access();                               // how the adapter answers the next access
    uint32_t writable_bytes(uint32_t size);             // of a write to the NVRAM, until the power goes

private:
    struct entry {
        fault kind;
        uint32_t numbers[2];
    };
    std::vector<entry> active;
};

std::string known_faults();

}
