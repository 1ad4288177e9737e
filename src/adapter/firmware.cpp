#include "adapter/firmware.h"
#include "adapter/chip.h"
#include "formats/requests/debug_requests.h"
#include <algorithm>
#include <cstdio>
#include <cstdlib>

namespace adapter {

namespace {

const Fault tardy{"tardy", "the firmware carries out a request only when the next request comes"};
const Fault slow{"slow=MS", "the firmware needs MS milliseconds for each request"};

bool has_power(const Faults& faults) {
    const uint32_t* const removed = faults.find(fault::removed);
    return !removed || *removed != 0;
}

void finish(Call& call, hwrm_error status) {
    const Faults& faults = call.chip.faults;
    const auto asked = call.in<hwrm_req_hdr_t>();
    hwrm_resp_hdr_t header = {status, asked.req_type, asked.seq_id, call.length};
    if (faults.hits_request(fault::sequence, asked.req_type)) ++header.seq_id;
    if (faults.hits_request(fault::length, asked.req_type))
        header.resp_len = static_cast<uint16_t>(*faults.find(fault::length));
    formats::put(call.response, 0, header);
    call.response[call.length - 1u] = !faults.hits_request(fault::invalid, asked.req_type);
}

}

bool Call::from_vf() const { return function >= chip.model.functions; }

uint32_t Call::vf() const { return function - uint32_t{chip.model.first_vf()}; }

uint8_t Call::port() const { return from_vf() ? static_cast<uint8_t>(vf() / chip.model.vfs) : function; }

std::span<uint8_t> Call::host(uint64_t address, uint64_t size) const { return chip.host_memory(address, size); }

hwrm_error Call::send(uint64_t address, std::span<const uint8_t> data, uint64_t size) const {
    const auto target = host(address, size);
    if (target.size() != size) return HWRM_ERR_INVALID_PARAMS;

    const size_t copied = std::min(data.size(), target.size());
    std::copy_n(data.begin(), copied, target.begin());
    std::ranges::fill(target.subspan(copied), 0);
    return HWRM_ERR_SUCCESS;
}

void Firmware::on(uint16_t type, Handler answer) {
    if (handlers.try_emplace(type, std::move(answer)).second) return;

    std::fprintf(stderr, "Two blocks of the simulated adapter handle the request 0x%X.\n", type);
    std::abort();
}

hwrm_error Firmware::answer(Call& call) {
    const Faults& faults = chip.faults;
    if (faults.hits_request(fault::error, call.type())) return static_cast<hwrm_error>(*faults.find(fault::error));
    if (debug_request::is_one(call.type()) && !call.by_debug_window) return HWRM_ERR_CMD_NOT_SUPPORTED;

    const auto found = handlers.find(call.type());
    return found != handlers.end() ? found->second(call) : HWRM_ERR_CMD_NOT_SUPPORTED;
}

// Writes the first waiting response into host memory: first its header, and a little later the rest. On Linux, nothing
// is written if the host has freed that memory by then. If the host has already used the memory for something else, the
// response overwrites it, as a real adapter would.
void Firmware::send_answer() {
    constexpr uint64_t until_header = 3'000'000, until_end = 50'000;
    constexpr size_t header_size = sizeof(hwrm_resp_hdr_t);
    const auto write = [this](size_t first, size_t end) {
        const Answer& answer = answers.front();
        const auto target = chip.host_memory(answer.address + first, end - first);
        if (!has_power(chip.faults) || target.empty()) return;
        std::ranges::copy(std::span(answer.bytes).first(end).subspan(first), target.begin());
    };
    chip.later(answers.front().work_ns + chip.duration(0, until_header), [this, write] {
        write(0, header_size);
        chip.later(chip.duration(0, until_end), [this, write] {
            write(header_size, answers.front().bytes.size());
            answers.pop_front();
            if (!answers.empty()) send_answer();
        });
    });
}

void Firmware::request(uint8_t function, const Window& window, bool by_debug_window) {
    const auto carry_out = [this](Call call) {
        const hwrm_error status = answer(call);
        if (!has_power(chip.faults)) return;

        finish(call, status);
        const std::span response = std::span(call.response).first(call.length);
        const uint64_t work_ms = chip.faults.hits_request(slow, call.type()) ? *chip.faults.find(slow) : 0;
        answers.push_back(
            {call.in<hwrm_req_hdr_t>().resp_addr, {response.begin(), response.end()}, work_ms * 1'000'000});
        if (answers.size() == 1) send_answer();
        for (const Observer& note : observers) note(call);
    };

    const Call call = {chip, function, window, by_debug_window};
    chip.faults.next_request(call.type());
    if (state != State::running || chip.faults.hits_request(fault::silent, call.type())) return;

    if (backlog) carry_out(*backlog);
    backlog.reset();
    if (!chip.faults.hits_request(tardy, call.type())) return carry_out(call);
    backlog.emplace(call);
}

bool Firmware::runs() const {
    return state == State::running && (!chip.faults.find(fault::silent) || chip.faults.find(fault::request));
}

void Firmware::lose_requests() {
    backlog.reset();
    for (Answer& answer : answers) answer.address = 0;
}

void Firmware::halt() {
    lose_requests();
    state = State::halted;
}

void Firmware::restart(uint64_t ns, const std::string& cause) {
    lose_requests();
    state = State::starting;
    chip.later(ns, [this, cause, number = ++restarts] {
        if (state != State::starting || number != restarts) return;

        state = State::running;
        if (!runs()) return;
        for (const Starter& work : starters) work(cause);
    });
}

void Firmware::at_start(Starter work) {
    work("power-on");
    starters.push_back(std::move(work));
}

}
