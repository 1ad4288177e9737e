// The attributes of a packet spec take values in several forms, such as decimal numbers or MAC addresses. This file
// reads the value of each form from a text, and converts it back into a text.
#pragma once
#include "traffic/spec/spec.h"
#include <functional>
#include <optional>

namespace traffic {

struct form {
    std::function<bool(l2_spec_t&, const char* text)> read;
    std::function<std::string(const l2_spec_t&)> show;
    std::string possible; // describes the possible values, for the message about a wrong value
};

using plain_member = uint32_t l2_spec_t::*;
using word_member = word l2_spec_t::*;
using number_member = l2_spec_t::number l2_spec_t::*;

// These read a number up to the first character that isn't a digit: "12x" is 12.
uint32_t decimal_in(const char* text);                                           // 0 if there are no digits
std::optional<uint32_t> digits_in(const char* text, uint32_t most = UINT32_MAX); // the text must begin with a digit
std::optional<uint32_t> signed_in(const char* text);                  // blanks and a sign may precede the digits
std::optional<uint32_t> hex_in(const char* text, size_t digits = 16); // reads the digits after the first "0x"

std::string up_to(uint32_t most); // describes the possible values 0 to MOST

namespace forms {

form decimal(plain_member member, uint32_t least, uint32_t most, std::string possible);
form any_decimal(plain_member member, uint32_t mask = UINT32_MAX);
form digits(plain_member member, uint32_t most, std::string possible = "");
form bits(plain_member member, int low, uint32_t most); // a decimal number that is stored in some bits of the member
form hex(plain_member member, size_t digits, uint32_t mask, const char* possible, const char* shown = "0x%x");
form hex16(plain_member member);
form flag_byte(plain_member member);

form one_of(word_member member, std::vector<word> words); // the word may be anywhere in the text
form exactly(word_member member, std::vector<word> words, std::string possible = "");

// These forms also take the value "random".
form tag(number_member member);
form port(number_member member);
form mac_address(l2_spec_t::mac_address l2_spec_t::*member);
form ipv4_address(number_member member);
form ipv6_address(l2_spec_t::ipv6_address l2_spec_t::*member);

form sequence(number_member member); // also takes the value "none"

}

}
