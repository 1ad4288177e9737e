// What can go wrong with the board, switched on by name.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace adapter {

enum class Nature { fault, fitting }; // a fitting is there from the start: `after` holds back faults only

// A kind of fault. Defining one makes its word known: in the table below, or in the one block that it concerns.
struct Fault {
    // WORD: "NAME", "NAME=N" or "NAME=N:M", as the help shows it
    Fault(std::string_view word, std::string_view text, Nature nature = Nature::fault);
    Fault(const Fault&) = delete;

    const Nature nature;
};

// clang-format off
namespace fault {
inline const Fault removed   {"removed=N",           "the adapter answers all ones, from access N on"};
inline const Fault dead      {"dead=N",              "the adapter doesn't answer at all, from access N on"};
inline const Fault unmapped  {"unmapped=BAR",        "the BAR has no address; with `port`, only that function's"};
inline const Fault silent    {"silent",              "the firmware doesn't answer"};
inline const Fault error     {"error=CODE",          "the firmware refuses with this code"};
inline const Fault sequence  {"sequence",            "the firmware answers with a wrong sequence number"};
inline const Fault invalid   {"invalid",             "the firmware leaves the valid byte 0"};
inline const Fault length    {"length=N",            "the firmware gives N as the length of its answer"};
inline const Fault interrupt {"interrupt",           "Ctrl-C comes during a request"};
inline const Fault request   {"request=TYPE",        "the firmware's faults, and `after`, heed only requests of this type"};
inline const Fault after     {"after=N",             "N requests are spared: the other faults begin with the next one"};
inline const Fault stuck     {"stuck=ADDRESS:VALUE", "the register always reads this value"};
inline const Fault readonly  {"readonly",            "the NVRAM can't be written"};
inline const Fault flip      {"flip=OFFSET",         "a bit of this byte of the NVRAM flips whenever it is written"};
inline const Fault power     {"power=N",             "the power goes after N bytes written to the NVRAM"};
}
// clang-format on

enum class Access { works, all_ones, fails };

class Faults {
public:
    bool add(std::string_view word); // "NAME", "NAME=N" or "NAME=N:M"; false: there is no such fault
    void clear();
    bool none() const { return active.empty(); }

    const uint32_t* find(const Fault& kind) const { // its numbers N and M; null: not switched on
        for (const Entry& e : active) {
            if (e.kind == &kind) return e.numbers;
        }
        return nullptr;
    }
    const uint32_t* stuck_register(uint32_t address) const { // the value that it reads; null: it works
        for (const Entry& e : active) {
            if (e.kind == &fault::stuck && e.numbers[0] == address) return &e.numbers[1];
        }
        return nullptr;
    }
    void next_request(uint16_t type);                          // one has come to the firmware
    uint64_t requests() const { return requests_seen; }        // how many have
    bool hits_request(const Fault& kind, uint16_t type) const; // a fault of the firmware, for this request
    Access next_access();                                      // how the adapter answers the next access
    uint32_t writable_bytes(uint32_t size);                    // of a write to the NVRAM, until the power goes

private:
    struct Entry {
        const Fault* kind;
        uint32_t numbers[2];
    };
    std::vector<Entry> active;
    std::vector<Entry> waiting; // all of them, while `after` holds them back
    uint64_t requests_seen = 0;
};

std::string known_faults();

}
