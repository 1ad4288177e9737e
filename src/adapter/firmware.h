// The simulated firmware of one processor. It receives requests (HWRM) from the host and sends responses.
#pragma once
#include "formats/bytes.h"
#include "formats/requests/hwrm.h"
#include <array>
#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace adapter {

struct Chip;

// A copy of the part of BAR 0 into which the host has written a request.
using Window = std::array<uint8_t, hwrm_window_size>;

// One request and its response. The request's handler writes only the response's own fields. The class Firmware adds
// the header, and the valid byte that marks the end of a complete response.
struct Call {
    Chip& chip;
    uint8_t function;
    Window request;
    bool by_debug_window = false;
    std::array<uint8_t, 256> response{};
    uint16_t length = 16;

    template <class T> T in() const {
        static_assert(sizeof(T) <= hwrm_window_size);
        return formats::get<T>(request);
    }
    template <class T> void out(const T& fields) {
        static_assert(sizeof fields <= sizeof response);
        formats::put(response, 0, fields);
        length = sizeof fields;
    }
    uint16_t type() const { return in<hwrm_req_hdr_t>().req_type; }
    // Returns the response's error code. It is valid only after the request has been carried out.
    uint16_t error() const { return formats::get<hwrm_resp_hdr_t>(response).error_code; }
    bool from_vf() const;
    uint32_t vf() const; // the virtual function's number, counted over the whole chip
    uint8_t port() const;

    // Returns SIZE bytes of host memory, or nothing if the adapter can't reach all of them.
    std::span<uint8_t> host(uint64_t address, uint64_t size) const;
    // Writes DATA into host memory, and fills the rest of the SIZE bytes with zeros.
    hwrm_error send(uint64_t address, std::span<const uint8_t> data, uint64_t size) const;
};

// The handler of requests that always succeed and change nothing in the simulated adapter.
inline hwrm_error accept(Call&) { return HWRM_ERR_SUCCESS; }

class Firmware {
public:
    explicit Firmware(Chip& board) : chip(board) {}

    using Handler = std::function<hwrm_error(Call& call)>;
    // Sets the handler for a type of request. If two blocks handle the same type, the program aborts.
    void on(uint16_t type, Handler answer);

    using Observer = std::function<void(const Call& call)>;
    // Calls NOTE after each request that has been carried out. The response is complete then.
    void observe(Observer note) { observers.push_back(std::move(note)); }

    bool has_started() const { return state == State::running; }
    bool halted() const { return state == State::halted; }
    bool runs() const; // whether the firmware has started, and isn't silenced by the fault `silent`
    void halt();
    // Starts the firmware again, also after a halt. The firmware doesn't respond for NS nanoseconds. CAUSE says why it
    // is restarted, and is passed to the functions that at_start() has registered.
    void restart(uint64_t ns, const std::string& cause);

    // Registers WORK, a function that does what the firmware must do at each start. at_start() itself calls WORK, with
    // the cause "power-on", because the firmware is already running. After each restart, WORK is called again.
    using Starter = std::function<void(const std::string& cause)>;
    void at_start(Starter work);

    // Receives the request that the host has written into a PCI function's window. The firmware carries out the request
    // immediately, unless the fault named `tardy` delays it. The response is written to host memory some time later.
    void request(uint8_t function, const Window& window, bool by_debug_window = false);

private:
    struct Answer {
        uint64_t address;
        std::vector<uint8_t> bytes;
        uint64_t work_ns; // how long the firmware works on the request
    };

    hwrm_error answer(Call& call);
    void send_answer(); // sends the first of the responses that wait, then the others

    void lose_requests(); // drops the requests that have no response yet

    Chip& chip;
    enum class State { running, starting, halted } state = State::running;
    uint32_t restarts = 0;
    std::vector<Starter> starters;
    std::map<uint16_t, Handler> handlers;
    std::vector<Observer> observers;
    std::optional<Call> backlog; // the request that the fault named `tardy` delays until the next request arrives
    std::deque<Answer> answers;  // the responses that wait, in the order of their requests
};

}
