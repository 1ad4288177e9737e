#include "adapter/faults.h"
#include <algorithm>
#include <cstdlib>

namespace adapter {

namespace {

struct row {
    std::string_view name, numbers, text;
    fault kind;
};

constexpr row rows[] = {
    {"removed", "=N", "the adapter answers all ones, from access N on", fault::removed},
    {"dead", "=N", "the adapter doesn't answer at all, from access N on", fault::dead},
    {"unmapped", "=BAR", "the BAR has no address", fault::unmapped},
    {"silent", "", "the firmware doesn't answer", fault::silent},
    {"error", "=CODE", "the firmware refuses with this code", fault::error},
    {"sequence", "", "the firmware answers with a wrong sequence number", fault::sequence},
    {"invalid", "", "the firmware leaves the valid byte 0", fault::invalid},
    {"length", "=N", "the firmware gives N as the length of its answer", fault::length},
    {"request", "=TYPE", "the firmware's faults hit only requests of this type", fault::request},
    {"stuck", "=ADDRESS:VALUE", "the register always reads this value", fault::stuck},
    {"readonly", "", "the NVRAM can't be written", fault::readonly},
    {"power", "=N", "the power goes after N bytes written to the NVRAM", fault::power},
};

}

bool Faults::add(std::string_view word) {
    const std::string text(word);
    const size_t equals = std::min(text.find('='), text.size());
    const auto found = std::ranges::find(rows, std::string_view(text).substr(0, equals), &row::name);
    if (found == std::end(rows) || (equals == text.size()) != found->numbers.empty()) return false;

    entry added = {found->kind, {}};
    const char* at = text.c_str() + equals;
    for (uint32_t& number : added.numbers) {
        if (*at == '\0') break;
        char* end = nullptr;
        number = static_cast<uint32_t>(std::strtoul(at + 1, &end, 0));
        if (end == at + 1 || (*end != '\0' && *end != ':')) return false;
        at = end;
    }
    if (*at != '\0' || (found->kind == fault::stuck) != (text.find(':') != text.npos)) return false;
    active.push_back(added);
    return true;
}

bool Faults::hits_request(fault kind, uint16_t type) const {
    const uint32_t* const only = find(fault::request);
    return find(kind) && (!only || *only == type);
}

access Faults::next_access() {
    for (entry& e : active) {
        if (e.kind != fault::removed && e.kind != fault::dead) continue;
        if (e.numbers[0] == 0) return e.kind == fault::removed ? access::all_ones : access::fails;
        --e.numbers[0];
    }
    return access::works;
}

uint32_t Faults::writable_bytes(uint32_t size) {
    const auto power = std::ranges::find(active, fault::power, &entry::kind);
    if (power == active.end()) return size;

    const uint32_t written = std::min(size, power->numbers[0]);
    power->numbers[0] -= written;
    if (written < size) active.push_back({fault::removed, {}});
    return written;
}

std::string known_faults() {
    std::string text;
    for (const row& r : rows) {
        std::string line = "  " + std::string(r.name) + std::string(r.numbers);
        line.resize(24, ' ');
        text += line + std::string(r.text) + "\n";
    }
    return text;
}

}
