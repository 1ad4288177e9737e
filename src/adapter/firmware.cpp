#include "adapter/firmware.h"
#include "adapter/chip.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace adapter {

bool Call::from_vf() const { return function >= chip.model.functions; }

uint8_t Call::port() const {
    return from_vf() ? static_cast<uint8_t>((function - first_vf(chip.model, 0)) / chip.model.vfs) : function;
}

std::span<uint8_t> Call::host(uint64_t address, uint64_t size) const { return chip.memory.at(address, size); }

hwrm_error Call::send(uint64_t address, std::span<const uint8_t> data, uint64_t size) const {
    const auto target = host(address, size);
    if (target.size() != size) return HWRM_ERR_INVALID_PARAMS;

    const size_t copied = std::min(data.size(), target.size());
    std::copy_n(data.begin(), copied, target.begin());
    std::ranges::fill(target.subspan(copied), 0);
    return HWRM_ERR_SUCCESS;
}

void Firmware::on(uint16_t type, handler answer) {
    if (handlers.try_emplace(type, std::move(answer)).second) return;

    std::fprintf(stderr, "Two blocks of the simulated adapter answer the request 0x%X.\n", type);
    std::abort();
}

hwrm_error Firmware::answer(Call& call) {
    const auto found = handlers.find(call.type());
    if (found == handlers.end()) return HWRM_ERR_CMD_NOT_SUPPORTED;

    const Faults& faults = chip.faults;
    if (faults.hits_request(fault::error, call.type())) return static_cast<hwrm_error>(*faults.find(fault::error));
    return found->second(call);
}

void Firmware::request(uint8_t function, std::span<const std::byte, hwrm_window_size> window) {
    Call call = {chip, function, window};
    const Faults& faults = chip.faults;
    const auto asked = call.in<hwrm_req_hdr_t>();
    chip.faults.next_request(asked.req_type);
    if (halted || faults.hits_request(fault::silent, asked.req_type)) return;

    const hwrm_error status = answer(call);
    const uint32_t* const removed = faults.find(fault::removed);
    const auto target = call.host(asked.resp_addr, call.length);
    if ((removed && *removed == 0) || target.empty()) return; // no power, or nowhere to answer

    hwrm_resp_hdr_t header = {status, asked.req_type, asked.seq_id, call.length};
    if (faults.hits_request(fault::sequence, asked.req_type)) ++header.seq_id;
    if (faults.hits_request(fault::length, asked.req_type))
        header.resp_len = static_cast<uint16_t>(*faults.find(fault::length));
    std::memcpy(call.response.data(), &header, sizeof header);
    call.response[call.length - 1u] = !faults.hits_request(fault::invalid, asked.req_type);
    std::copy_n(call.response.begin(), call.length, target.begin());
    for (const observer& note : observers) note(call);
}

bool Firmware::runs() const {
    return !halted && (!chip.faults.find(fault::silent) || chip.faults.find(fault::request));
}

}
