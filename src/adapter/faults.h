// The faults of the simulated adapter. TDWX_BOARD or a test switches them on by their names.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace adapter {

// A fault breaks something. A fitting only changes the board, such as a plugged module. Fittings are there from the
// start, so the fault `after` delays only the others.
enum class Nature { fault, fitting };

// A kind of fault. Each one that is defined can be used in TDWX_BOARD, and is listed in the help. A fault that concerns
// only one block is defined in that block's file, the others in the table below.
struct Fault {
    // WORD is the fault's name and its numbers as the help shows them: "NAME", "NAME=N" or "NAME=N:M". TEXT explains
    // it.
    Fault(std::string_view word, std::string_view text, Nature nature = Nature::fault);
    Fault(const Fault&) = delete;

    const Nature nature;
};

// clang-format off
namespace fault {
inline const Fault removed   {"removed=N",           "after N accesses, every read from the adapter returns all ones"};
inline const Fault dead      {"dead=N",              "after N accesses, every access to the adapter fails"};
inline const Fault unmapped  {"unmapped=BAR",        "this BAR has no address; with `port=N`, only the BAR of function N"};
inline const Fault silent    {"silent",              "the firmware doesn't respond to requests"};
inline const Fault error     {"error=CODE",          "the firmware refuses every request with this error code"};
inline const Fault sequence  {"sequence",            "the firmware's responses have a wrong sequence number"};
inline const Fault invalid   {"invalid",             "the firmware's responses are never marked as valid"};
inline const Fault length    {"length=N",            "the firmware's responses give N as their length"};
inline const Fault interrupt {"interrupt",           "Ctrl-C is pressed during every request"};
inline const Fault request   {"request=TYPE",        "the firmware's faults, and `after`, apply only to requests of this type"};
inline const Fault after     {"after=N",             "the first N requests work; the other faults begin with the next request"};
inline const Fault stuck     {"stuck=ADDRESS:VALUE", "the register at ADDRESS always reads as VALUE"};
inline const Fault readonly  {"readonly",            "the NVRAM can't be written"};
inline const Fault flip      {"flip=OFFSET",         "whenever this byte of the NVRAM is written, one of its bits is wrong"};
inline const Fault power     {"power=N",             "the power fails after N bytes have been written to the NVRAM"};
}
// clang-format on

enum class Access { works, all_ones, fails };

class Faults {
public:
    // Switches on a fault that is written as "NAME", "NAME=N" or "NAME=N:M". Returns false if there is no such fault.
    bool add(std::string_view word);
    void clear();
    bool none() const { return active.empty(); }

    // Returns the numbers N and M of a fault, or null if the fault isn't switched on.
    const uint32_t* find(const Fault& kind) const {
        for (const Entry& e : active) {
            if (e.kind == &kind) return e.numbers;
        }
        return nullptr;
    }
    // Returns the value that this register always reads because of the fault `stuck`, or null if it works.
    const uint32_t* stuck_register(uint32_t address) const {
        for (const Entry& e : active) {
            if (e.kind == &fault::stuck && e.numbers[0] == address) return &e.numbers[1];
        }
        return nullptr;
    }
    // Must be called for each request that reaches the firmware. Counts the request, and switches on the faults that
    // `after` has delayed until now.
    void next_request(uint16_t type);
    uint64_t requests() const { return requests_seen; }        // how many requests have reached the firmware
    bool hits_request(const Fault& kind, uint16_t type) const; // whether the fault is on, and affects this request
    Access next_access();                                      // counts an access, and returns whether it works
    uint32_t writable_bytes(uint32_t size);                    // how much of an NVRAM write the power lasts for

private:
    struct Entry {
        const Fault* kind;
        uint32_t numbers[2];
    };
    std::vector<Entry> active;
    std::vector<Entry> waiting; // the faults that `after` delays; `after` itself is the first of them
    uint64_t requests_seen = 0;
};

// Returns the help for all faults, one line for each.
std::string known_faults();

}
