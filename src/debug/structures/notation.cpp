#include "debug/structures/notation.h"
#include <algorithm>
#include <cstdlib>

namespace debug {
namespace {

// Removes the beginning of TEXT, up to the first character END. Returns the removed text, but without END.
std::string_view take_until(std::string_view& text, char end) {
    const std::string_view taken = text.substr(0, text.find(end));
    text.remove_prefix(std::min(taken.size() + 1, text.size()));
    return taken;
}

// Returns the number at the beginning of TEXT. strtoll may read beyond the end of TEXT. This does no harm, because in
// this notation a character that is no digit follows each number.
int64_t number(std::string_view text) { return std::strtoll(text.data(), nullptr, 0); }

}

naming name_in(std::string_view names, int64_t value) {
    naming found;
    while (!names.empty()) {
        const int64_t named = number(take_until(names, '='));
        const std::string_view name = take_until(names, ' ');
        if (named == value) found.name = name;
        found.longest = std::max(found.longest, name.size());
    }
    return found;
}

std::vector<bit_group> bit_groups(const char* groups) {
    std::vector<bit_group> all;
    for (std::string_view rest = groups ? groups : ""; !rest.empty();) {
        bit_group group{.title = rest.substr(0, rest.find(')') + 1)};
        take_until(rest, '(');
        const int64_t high = number(take_until(rest, ':')), low = number(take_until(rest, ')'));
        group.mask = static_cast<uint32_t>((2ull << high) - (1ull << low));
        if (rest.starts_with('{')) group.names = take_until(rest, '}').substr(1);
        group.ends_line = !rest.starts_with(' ');
        if (!rest.empty()) rest.remove_prefix(1);
        all.push_back(group);
    }
    return all;
}

}
