// The faults of the simulated adapter: options that break it or change it, so that people can see how the tool reacts.
// The environment variable TDWX_BOARD or a test switches on a fault by its name.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace adapter {

// There are two natures of faults. Nature::fault breaks something. Nature::fitting only changes how the board is
// equipped, for example with an optical module. The fault named `after=N` lets the first N requests work, and only then
// switches on the faults that break something. It doesn't delay fittings.
enum class Nature { fault, fitting };

// The definition of a fault. TDWX_BOARD accepts every defined fault, and known_faults() lists it. A fault is defined in
// the table below, or in the file that simulates it.
struct Fault {
    // WORD shows how the fault is written in TDWX_BOARD: "NAME", "NAME=N" or "NAME=N:M". TEXT explains the fault to the
    // user.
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

    // Returns the numbers N and M of a fault ("NAME=N:M"), or null if the fault isn't switched on. A missing number is
    // 0. The faults `removed`, `dead` and `power` count their N down.
    const uint32_t* find(const Fault& kind) const {
        for (const Entry& e : active) {
            if (e.kind == &kind) return e.numbers;
        }
        return nullptr;
    }
    // Returns the value that this register always reads as because of the fault named `stuck`. Returns null if the
    // register works.
    const uint32_t* stuck_register(uint32_t address) const {
        for (const Entry& e : active) {
            if (e.kind == &fault::stuck && e.numbers[0] == address) return &e.numbers[1];
        }
        return nullptr;
    }
    // Must be called for each request that reaches the firmware. Counts the request. If the fault named `after` has
    // delayed other faults until this request, they are switched on.
    void next_request(uint16_t type);
    uint64_t requests() const { return requests_seen; }        // how many requests have reached the firmware
    bool hits_request(const Fault& kind, uint16_t type) const; // whether the fault is on, and affects this request
    Access next_access();                                      // counts an access, and returns whether it works
    // Returns how many of SIZE bytes the NVRAM stores before the power fails.
    uint32_t writable_bytes(uint32_t size);

private:
    struct Entry {
        const Fault* kind;
        uint32_t numbers[2];
    };
    std::vector<Entry> active;
    std::vector<Entry> waiting; // the faults that the fault named `after` delays; the first entry is `after` itself
    uint64_t requests_seen = 0;
};

// Returns a help text that lists all faults, one on each line.
std::string known_faults();

}
