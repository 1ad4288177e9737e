#include "traffic/spec/forms.h"
#include "formats/text.h"
#include "shell/print.h"
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace traffic {

namespace {

using spec = l2_spec_t;
using maybe = std::optional<uint32_t>;

maybe converted(const char* text, int base) {
    char* end;
    const auto number = static_cast<uint32_t>(std::strtol(text, &end, base));
    return end != text ? maybe(number) : std::nullopt;
}

bool begins_with_digit(const char* text) { return std::isdigit(static_cast<unsigned char>(*text)) != 0; }

bool says_random(const char* text) { return l2_main_find_value_name(text) == word::random; }

form plain(plain_member member, std::function<maybe(const char*)> parse, std::string possible,
           const char* shown = "%u") {
    const auto read = [=](spec& s, const char* text) {
        const maybe value = parse(text);
        if (value) s.*member = *value;
        return value.has_value();
    };
    return {read, [=](const spec& s) { return format(shown, s.*member); }, std::move(possible)};
}

form worded(word_member member, std::vector<word> words, word (*look_up)(std::string_view), std::string possible) {
    if (possible.empty()) {
        for (const word choice : words) possible.append(possible.empty() ? "" : ", ").append(name_of(choice));
    }
    const auto read = [=](spec& s, const char* text) {
        s.*member = look_up(text);
        return std::ranges::count(words, s.*member) != 0;
    };
    return {read, [=](const spec& s) { return std::string(name_of(s.*member)); }, std::move(possible)};
}

// Returns a form that also takes the value "random". PARSE reads any other text, and returns false if the text isn't a
// valid value.
template <class Choice> form random_or(Choice spec::*member, auto parse, auto show, std::string possible) {
    const auto read = [=](spec& s, const char* text) {
        (s.*member).mode = says_random(text) ? word::random : word::specified;
        return says_random(text) || parse(text, s.*member);
    };
    return {read, [=](const spec& s) { return (s.*member).mode == word::random ? "random" : show(s.*member); },
            std::move(possible)};
}

bool store(maybe value, spec::number& number) {
    if (value) number.value = *value;
    return value.has_value();
}

}

uint32_t decimal_in(const char* text) { return converted(text, 10).value_or(0); }

maybe digits_in(const char* text, uint32_t most) {
    return begins_with_digit(text) && decimal_in(text) <= most ? maybe(decimal_in(text)) : std::nullopt;
}

maybe signed_in(const char* text) { return converted(text, 10); }

maybe hex_in(const char* text, size_t digits) {
    const char* const mark = std::strstr(text, "0x");
    return mark ? converted(std::string(mark + 2).substr(0, digits).c_str(), 16) : std::nullopt;
}

std::string up_to(uint32_t most) { return format("positive value less than or equal to %d", most); }

form forms::decimal(plain_member member, uint32_t least, uint32_t most, std::string possible) {
    const auto parse = [=](const char* text) {
        const uint32_t value = decimal_in(text);
        return value >= least && value <= most ? maybe(value) : std::nullopt;
    };
    return plain(member, parse, std::move(possible));
}

form forms::any_decimal(plain_member member, uint32_t mask) {
    return plain(
        member, [=](const char* text) { return decimal_in(text) & mask; }, "", "%d");
}

form forms::digits(plain_member member, uint32_t most, std::string possible) {
    return plain(
        member, [=](const char* text) { return digits_in(text, most); }, possible.empty() ? up_to(most) : possible);
}

form forms::bits(plain_member member, int low, uint32_t most) {
    const auto read = [=](spec& s, const char* text) {
        s.*member = (s.*member & ~(most << low)) | decimal_in(text) << low;
        return decimal_in(text) <= most;
    };
    return {read, {}, up_to(most)};
}

form forms::hex(plain_member member, size_t digits, uint32_t mask, const char* possible, const char* shown) {
    const auto parse = [=](const char* text) {
        const maybe value = hex_in(text, digits);
        return value ? *value & mask : value;
    };
    return plain(member, parse, possible, shown);
}

form forms::hex16(plain_member member) { return hex(member, 4, 0xFFFF, "any 16-bit value", "0x%04x"); }

form forms::flag_byte(plain_member member) {
    return plain(
        member, [](const char* text) { return signed_in(text) ? maybe(decimal_in(text) & 0xFF) : std::nullopt; }, "1");
}

form forms::one_of(word_member member, std::vector<word> words) {
    return worded(member, std::move(words), l2_main_find_value_name, "");
}

form forms::exactly(word_member member, std::vector<word> words, std::string possible) {
    return worded(member, std::move(words), l2_main_match_value_name, std::move(possible));
}

form forms::tag(number_member member) {
    const auto parse = [](const char* text, spec::number& tag) { return store(hex_in(text, 4), tag); };
    const auto show = [](const spec::number& tag) { return format("0x%04x", tag.value); };
    return random_or(member, parse, show, "any 16-bit value");
}

form forms::port(number_member member) {
    const auto parse = [](const char* text, spec::number& port) { return store(digits_in(text, 0xFFFF), port); };
    const auto show = [](const spec::number& port) { return std::to_string(port.value); };
    return random_or(member, parse, show, up_to(0xFFFF));
}

form forms::mac_address(spec::mac_address spec::*member) {
    const auto parse = [](const char* text, spec::mac_address& mac) {
        uint8_t* const b = mac.bytes.data();
        return std::sscanf(text, "%2hhx:%2hhx:%2hhx:%2hhx:%2hhx:%2hhx", b, b + 1, b + 2, b + 3, b + 4, b + 5) == 6;
    };
    const auto show = [](const spec::mac_address& mac) { return formats::mac_text(mac.bytes); };
    return random_or(member, parse, show, "random, 6-byte values in the form of xx:xx:xx:xx:xx:xx");
}

form forms::ipv4_address(number_member member) {
    const auto parse = [](const char* text, spec::number& address) {
        uint8_t* const b = formats::bytes_of(address.value).data();
        return std::sscanf(text, "%hhu.%hhu.%hhu.%hhu", b + 3, b + 2, b + 1, b) == 4;
    };
    const auto show = [](const spec::number& address) { return formats::dotted_bytes(address.value); };
    return random_or(member, parse, show, "random, 4-byte values in the form of xx.xx.xx.xx");
}

form forms::ipv6_address(spec::ipv6_address spec::*member) {
    const auto parse = [](const char* text, spec::ipv6_address& address) {
        uint16_t* const w = address.words.data();
        return std::sscanf(text, "%hx:%hx:%hx:%hx:%hx:%hx:%hx:%hx", w, w + 1, w + 2, w + 3, w + 4, w + 5, w + 6,
                           w + 7) == 8;
    };
    const auto show = [](spec::ipv6_address address) {
        for (uint16_t& part : address.words) part = formats::swapped(part);
        return formats::ipv6_text(formats::bytes_of(address.words));
    };
    return random_or(member, parse, show, "8 words (of 16 bits) ini hex e.g FEDC:AB19:12FE:0234:98EF:1178:8891:CAFF");
}

form forms::sequence(number_member member) {
    const auto read = [=](spec& s, const char* text) {
        (s.*member).mode = begins_with_digit(text) ? word::specified : word::none;
        return begins_with_digit(text) ? store(converted(text, 0), s.*member)
                                       : l2_main_find_value_name(text) == word::none;
    };
    const auto show = [=](const spec& s) {
        return (s.*member).mode == word::none ? "none" : format("0x%08x", (s.*member).value);
    };
    return {read, show, "value, none"};
}

}
