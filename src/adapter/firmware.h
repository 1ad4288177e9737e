// The adapter's firmware, as far as its request channel shows it.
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

using Window = std::span<const uint8_t, hwrm_window_size>; // of BAR 0, into which a request is written

// One request and its response. The channel adds the response's header and valid byte.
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
    uint16_t error() const { return formats::get<hwrm_resp_hdr_t>(response).error_code; } // once it is answered
    bool from_vf() const;
    uint32_t vf() const; // its place among the virtual functions of the whole chip
    uint8_t port() const;

    std::span<uint8_t> host(uint64_t address, uint64_t size) const;                        // empty outside a live block
    hwrm_error send(uint64_t address, std::span<const uint8_t> data, uint64_t size) const; // with zeros behind the data
};

inline hwrm_error accept(Call&) { return HWRM_ERR_SUCCESS; } // for a request that changes nothing here

class Firmware {
public:
    explicit Firmware(Chip& board) : chip(board) {}

    using Handler = std::function<hwrm_error(Call& call)>;
    void on(uint16_t type, Handler answer); // a second handler for a type stops the start

    using Observer = std::function<void(const Call& call)>;
    void observe(Observer note) { observers.push_back(std::move(note)); } // every request, with its finished response

    bool has_started() const { return state == State::running; }
    bool halted() const { return state == State::halted; }
    bool runs() const; // it has started, and isn't silent
    void halt();
    void restart(uint64_t ns, const std::string& cause); // it is silent so long; also after a halt

    // What it does when it starts, and why: now, for power has come, and after each restart.
    using Starter = std::function<void(const std::string& cause)>;
    void at_start(Starter work);

    // The request of a function, as it lies in its window. It is carried out at once; the response reaches the host's
    // memory later.
    void request(uint8_t function, Window window, bool by_debug_window = false);

private:
    struct Backlog {
        std::optional<uint8_t> function; // whose request waits
        std::array<uint8_t, hwrm_window_size> window;
        bool by_debug_window;
    };
    struct Answer {
        uint64_t address;
        std::vector<uint8_t> bytes;
        uint64_t work_ns; // for the request
    };

    hwrm_error answer(Call& call);
    void send_answer(); // the first of those that wait

    void lose_requests(); // those that it hasn't answered yet

    Chip& chip;
    enum class State { running, starting, halted } state = State::running;
    uint32_t restarts = 0;
    std::vector<Starter> starters;
    std::map<uint16_t, Handler> handlers;
    std::vector<Observer> observers;
    Backlog backlog;
    std::deque<Answer> answers; // in the order of their requests
};

}
