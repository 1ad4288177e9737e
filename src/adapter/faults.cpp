#include "adapter/faults.h"
#include "formats/text.h"
#include "platform/interrupt.h"
#include <algorithm>
#include <cstdlib>

namespace adapter {

namespace {

struct Definition {
    const Fault* kind;
    std::string_view word, text;
};

std::vector<Definition>& definitions() {
    static std::vector<Definition> defined;
    return defined;
}

std::string_view name_in(std::string_view word) { return word.substr(0, word.find('=')); }

auto numbers_in(std::string_view word) { return std::ranges::count(word, '=') + std::ranges::count(word, ':'); }

}

Fault::Fault(std::string_view word, std::string_view text, Nature its_nature) : nature(its_nature) {
    definitions().push_back({this, word, text});
}

bool Faults::add(std::string_view word) {
    const auto found =
        std::ranges::find(definitions(), name_in(word), [](const Definition& r) { return name_in(r.word); });
    if (found == definitions().end() || numbers_in(word) != numbers_in(found->word)) return false;

    Entry added = {found->kind, {}};
    const std::string numbers(word.substr(name_in(word).size()));
    const char* at = numbers.c_str();
    for (uint32_t& number : added.numbers) {
        if (*at == '\0') break;
        char* end = nullptr;
        number = static_cast<uint32_t>(std::strtoul(at + 1, &end, 0));
        if (end == at + 1 || (*end != '\0' && *end != ':')) return false;
        at = end;
    }
    if (*at != '\0') return false;

    if (added.kind == &fault::after) {
        const auto held =
            std::ranges::stable_partition(active, [](const Entry& e) { return e.kind->nature == Nature::fitting; });
        waiting.insert(waiting.begin(), added);
        waiting.insert(waiting.end(), held.begin(), held.end());
        active.erase(held.begin(), held.end());
    } else {
        (waiting.empty() || added.kind->nature == Nature::fitting ? active : waiting).push_back(added);
    }
    return true;
}

void Faults::clear() {
    active.clear();
    waiting.clear();
}

void Faults::next_request(uint16_t type) {
    ++requests_seen;
    if (!waiting.empty()) {
        const auto only = std::ranges::find(waiting, &fault::request, &Entry::kind);
        const bool counts = only == waiting.end() || only->numbers[0] == type;
        uint32_t& spared = waiting.front().numbers[0];
        if (counts && spared-- == 0) {
            active.insert(active.end(), waiting.begin(), waiting.end());
            waiting.clear();
        }
    }
    if (hits_request(fault::interrupt, type)) platform::interrupt();
}

bool Faults::hits_request(const Fault& kind, uint16_t type) const {
    const uint32_t* const only = find(fault::request);
    return find(kind) && (!only || *only == type);
}

Access Faults::next_access() {
    for (Entry& e : active) {
        if (e.kind != &fault::removed && e.kind != &fault::dead) continue;
        if (e.numbers[0] == 0) return e.kind == &fault::removed ? Access::all_ones : Access::fails;
        --e.numbers[0];
    }
    return Access::works;
}

uint32_t Faults::writable_bytes(uint32_t size) {
    const auto power = std::ranges::find(active, &fault::power, &Entry::kind);
    if (power == active.end()) return size;

    const uint32_t written = std::min(size, power->numbers[0]);
    power->numbers[0] -= written;
    if (written < size) active.push_back({&fault::removed, {}});
    return written;
}

std::string known_faults() {
    std::string text;
    for (const Definition& r : definitions()) {
        text += format("  %-21s %s\n", std::string(r.word).c_str(), std::string(r.text).c_str());
    }
    return text;
}

}
