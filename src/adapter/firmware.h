// The adapter's firmware, as far as its request channel shows it.
#pragma once
#include "formats/requests/hwrm.h"
#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <map>
#include <span>
#include <vector>

namespace adapter {

struct Chip;

// One request and its response. The channel adds the response's header and valid byte.
struct Call {
    Chip& chip;
    uint8_t function;
    std::span<const std::byte, hwrm_window_size> request;
    std::array<uint8_t, 256> response{};
    uint16_t length = 16;

    template <class T> T in() const {
        static_assert(sizeof(T) <= hwrm_window_size);
        T fields;
        std::memcpy(&fields, request.data(), sizeof fields);
        return fields;
    }
    template <class T> void out(const T& fields) {
        static_assert(sizeof fields <= sizeof response);
        std::memcpy(response.data(), &fields, sizeof fields);
        length = sizeof fields;
    }
    uint16_t type() const { return in<hwrm_req_hdr_t>().req_type; }
    bool from_vf() const;
    uint8_t port() const;

    std::span<uint8_t> host(uint64_t address, uint64_t size) const;                        // empty outside a live block
    hwrm_error send(uint64_t address, std::span<const uint8_t> data, uint64_t size) const; // with zeros behind the data
};

class Firmware {
public:
    explicit Firmware(Chip& board) : chip(board) {}

    using handler = std::function<hwrm_error(Call& call)>;
    void on(uint16_t type, handler answer); // a second handler for a type stops the start

    using observer = std::function<void(const Call& call)>;
    void observe(observer note) { observers.push_back(std::move(note)); } // every request, with its finished response

    bool halted = false;
    bool runs() const; // neither halted nor silent

    // The request of a function, as it lies in its window; the response goes to the host's memory.
    void request(uint8_t function, std::span<const std::byte, hwrm_window_size> window);

private:
    hwrm_error answer(Call& call);

    Chip& chip;
    std::map<uint16_t, handler> handlers;
    std::vector<observer> observers;
};

}
