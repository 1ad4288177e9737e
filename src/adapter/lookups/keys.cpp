#include "adapter/lookups/keys.h"

namespace adapter {

namespace {

using enum Fact;

// clang-format off
constexpr KeyPart exact_0[] = {
    {partition, 8, 4, 0}, {interface, 12, 8, 1}, {to_mac, 20, 48, 2}, {inner_vlan, 68, 12, 3}, {type, 80, 16, 4},
    {priority, 96, 3, 5}};
constexpr KeyPart exact_0_wide[] = {
    {partition, 8, 4, 0}, {interface, 12, 12, 1}, {to_mac, 24, 48, 2}, {inner_vlan, 72, 12, 3}, {type, 84, 16, 4},
    {priority, 100, 3, 5}};
constexpr KeyPart exact_1[] = {
    {partition, 8, 4, 0}, {interface, 12, 8, 1}, {to_mac, 20, 48, 2}, {from_mac, 68, 48, 3}, {outer_vlan, 116, 12, 4},
    {inner_vlan, 128, 12, 5}, {type, 140, 16, 6}, {to_ipv4, 156, 32, 7}, {transport, 188, 8, 8}, {priority, 196, 3, 9}};
constexpr KeyPart exact_1_wide[] = {
    {partition, 8, 4, 0}, {interface, 12, 12, 1}, {to_mac, 24, 48, 2}, {from_mac, 72, 48, 3}, {outer_vlan, 120, 12, 4},
    {inner_vlan, 132, 12, 5}, {type, 144, 16, 6}, {to_ipv4, 160, 32, 7}, {transport, 192, 8, 8}, {priority, 200, 3, 9}};
constexpr KeyPart exact_2[] = {
    {context, 8, 10, 0}, {from_ipv4, 18, 32, 1}, {to_ipv4, 50, 32, 2}, {transport, 82, 8, 3}, {to_port, 90, 16, 4},
    {priority, 106, 3, 5}};
constexpr KeyPart exact_3[] = {
    {context, 8, 10, 0}, {from_mac, 18, 48, 1}, {from_ipv4, 66, 32, 2}, {to_ipv4, 98, 32, 3}, {transport, 130, 8, 4},
    {from_port, 138, 16, 5}, {to_port, 154, 16, 6}, {priority, 170, 3, 7}};
constexpr KeyPart exact_4[] = {
    {context, 8, 10, 0}, {to_mac, 18, 48, 1}, {from_ipv4, 66, 32, 2}, {to_ipv4, 98, 32, 3}, {transport, 130, 8, 4},
    {from_port, 138, 16, 5}, {to_port, 154, 16, 6}, {priority, 170, 3, 7}};
constexpr KeyPart exact_5[] = {
    {context, 8, 10, 0}, {from_number, 18, 8, 1}, {from_host, 26, 64, 1}, {to_number, 90, 8, 2}, {to_host, 98, 64, 2},
    {transport, 162, 8, 3}, {from_port, 170, 16, 4}, {to_port, 186, 16, 5}, {priority, 202, 3, 6}};
constexpr KeyPart exact_6[] = {
    {context, 8, 10, 0}, {to_mac, 18, 48, 1}, {from_mac, 66, 48, 2}, {from_number, 114, 8, 3}, {from_host, 122, 64, 3},
    {to_number, 186, 8, 4}, {to_host, 194, 64, 4}, {transport, 258, 8, 5}, {from_port, 266, 16, 6}, {to_port, 282, 16, 7},
    {priority, 298, 3, 8}};
constexpr KeyPart exact_7[] = {
    {context, 8, 10, 0}, {to_mac, 18, 48, 1}, {from_mac, 66, 48, 2}, {from_prefix, 114, 64, 3}, {from_host, 178, 64, 3},
    {to_prefix, 242, 64, 4}, {to_host, 306, 64, 4}, {transport, 370, 8, 5}, {from_port, 378, 16, 6},
    {to_port, 394, 16, 7}, {priority, 410, 3, 8}};
constexpr KeyPart exact_8[] = {
    {context, 8, 10, 0}, {tunnel, 18, 4, 1}, {tunnel_flags, 22, 3, 2}, {tunnel_id, 25, 24, 3}, {to_mac, 49, 48, 4},
    {inner_vlan, 97, 12, 5}};
constexpr KeyPart exact_9[] = {
    {context, 8, 10, 0}, {tunnel, 18, 4, 1}, {tunnel_flags, 22, 3, 2}, {tunnel_id, 25, 32, 3},
    {tunnel_context, 57, 32, 4}, {priority, 89, 3, 5}};
constexpr KeyPart exact_10[] = { // the context replaces the lower five bits of the profile's byte
    {context, 3, 10, 0}, {from_ipv4, 13, 32, 1}, {to_ipv4, 45, 32, 2}, {from_port, 77, 16, 3}, {to_port, 93, 16, 4}};
constexpr KeyPart exact_11[] = {
    {context, 8, 10, 0}, {tunnel, 18, 4, 1}, {tunnel_flags, 22, 3, 2}, {tunnel_id, 25, 24, 3}, {from_mac, 49, 48, 4},
    {inner_vlan, 97, 12, 5}};
constexpr KeyPart exact_12[] = {
    {context, 8, 10, 0}, {to_mac, 18, 48, 1}, {inner_vlan, 66, 12, 2}, {type, 78, 16, 3}, {priority, 94, 3, 4}};
constexpr KeyPart exact_13[] = {
    {context, 8, 10, 0}, {outer(to_mac), 18, 48, 1}, {outer(inner_vlan), 66, 12, 2}, {outer(type), 78, 16, 3}};
constexpr KeyPart exact_14[] = {
    {context, 8, 10, 0}, {outer(to_mac), 18, 48, 1}, {outer(outer_vlan), 66, 12, 2}, {outer(inner_vlan), 78, 12, 3},
    {tunnel_id, 90, 32, 4}, {to_mac, 122, 48, 5}, {outer_vlan, 170, 12, 6}, {inner_vlan, 182, 12, 7},
    {priority, 194, 3, 8}, {tunnel, 197, 4, 9}};
constexpr KeyPart exact_16[] = {
    {context, 8, 10, 0}, {outer(from_ipv4), 18, 32, 1}, {outer(to_ipv4), 50, 32, 2}, {from_ipv4, 82, 32, 3},
    {to_ipv4, 114, 32, 4}, {transport, 146, 8, 5}, {from_port, 154, 16, 6}, {to_port, 170, 16, 7},
    {priority, 186, 3, 8}};
constexpr KeyPart exact_17[] = {
    {context, 8, 10, 0}, {outer(from_ipv4), 18, 32, 1}, {outer(to_ipv4), 50, 32, 2}, {from_number, 82, 8, 3},
    {from_host, 90, 64, 3}, {to_number, 154, 8, 4}, {to_host, 162, 64, 4}, {transport, 226, 8, 5},
    {from_port, 234, 16, 6}, {to_port, 250, 16, 7}, {priority, 266, 3, 8}};
constexpr KeyPart exact_18[] = {
    {context, 8, 10, 0}, {outer(from_number), 18, 8, 1}, {outer(from_host), 26, 64, 1}, {outer(to_number), 90, 8, 2},
    {outer(to_host), 98, 64, 2}, {from_ipv4, 162, 32, 3}, {to_ipv4, 194, 32, 4}, {transport, 226, 8, 5},
    {from_port, 234, 16, 6}, {to_port, 250, 16, 7}, {priority, 266, 3, 8}};
constexpr KeyPart exact_19[] = {
    {context, 8, 10, 0}, {outer(from_number), 18, 8, 1}, {outer(from_host), 26, 64, 1}, {outer(to_number), 90, 8, 2},
    {outer(to_host), 98, 64, 2}, {from_number, 162, 8, 3}, {from_host, 170, 64, 3}, {to_number, 234, 8, 4},
    {to_host, 242, 64, 4}, {transport, 306, 8, 5}, {from_port, 314, 16, 6}, {to_port, 330, 16, 7},
    {priority, 346, 3, 8}};
constexpr KeyPart exact_20[] = {
    {context, 8, 10, 0}, {tunnel_id, 18, 24, 1}, {outer(from_mac), 42, 48, 2}, {outer(from_ipv4), 90, 32, 3},
    {outer(to_ipv4), 122, 32, 4}, {outer(transport), 154, 8, 5}, {outer(from_port), 162, 16, 6},
    {outer(to_port), 178, 16, 7}, {priority, 194, 3, 8}};
constexpr KeyPart exact_21[] = {
    {context, 8, 10, 0}, {tunnel_id, 18, 24, 1}, {from_mac, 42, 48, 2}, {from_ipv4, 90, 32, 3}, {to_ipv4, 122, 32, 4},
    {transport, 154, 8, 5}, {from_port, 162, 16, 6}, {to_port, 178, 16, 7}, {priority, 194, 3, 8}};
constexpr KeyPart exact_22[] = {
    {context, 8, 10, 0}, {tunnel_id, 18, 24, 1}, {outer(from_mac), 42, 48, 2}, {outer(from_number), 90, 8, 3},
    {outer(from_host), 98, 64, 3}, {outer(to_number), 162, 8, 4}, {outer(to_host), 170, 64, 4},
    {outer(transport), 234, 8, 5}, {outer(from_port), 242, 16, 6}, {outer(to_port), 258, 16, 7}, {priority, 274, 3, 8}};
constexpr KeyPart exact_23[] = {
    {context, 8, 10, 0}, {tunnel_id, 18, 24, 1}, {from_mac, 42, 48, 2}, {from_number, 90, 8, 3}, {from_host, 98, 64, 3},
    {to_number, 162, 8, 4}, {to_host, 170, 64, 4}, {transport, 234, 8, 5}, {from_port, 242, 16, 6},
    {to_port, 258, 16, 7}, {priority, 274, 3, 8}};
constexpr KeyPart exact_24[] = {
    {context, 8, 10, 0}, {tunnel_id, 18, 24, 1}, {outer(from_mac), 42, 48, 2}, {outer(from_prefix), 90, 64, 3},
    {outer(from_host), 154, 64, 3}, {outer(to_prefix), 218, 64, 4}, {outer(to_host), 282, 64, 4},
    {outer(transport), 346, 8, 5}, {outer(from_port), 354, 16, 6}, {outer(to_port), 370, 16, 7}, {priority, 386, 3, 8}};
constexpr KeyPart exact_25[] = {
    {context, 8, 10, 0}, {tunnel_id, 18, 24, 1}, {from_mac, 42, 48, 2}, {from_prefix, 90, 64, 3},
    {from_host, 154, 64, 3}, {to_prefix, 218, 64, 4}, {to_host, 282, 64, 4}, {transport, 346, 8, 5},
    {from_port, 354, 16, 6}, {to_port, 370, 16, 7}, {priority, 386, 3, 8}};

constexpr KeyPart wildcard_0[] = {
    {context, 18, 10}, {tunnel, 28, 4}, {tunnel_id, 32, 24}, {from_ipv4, 56, 32}, {to_ipv4, 88, 32},
    {transport, 120, 8}, {from_port, 128, 16}, {to_port, 144, 16}};
constexpr KeyPart wildcard_1[] = {
    {context, 10, 10}, {tunnel, 20, 4}, {tunnel_id, 24, 24}, {from_number, 48, 8}, {from_host, 56, 64},
    {transport, 120, 8}, {from_port, 128, 16}, {to_port, 144, 16}};
constexpr KeyPart wildcard_2[] = {
    {context, 10, 10}, {tunnel, 20, 4}, {tunnel_id, 24, 24}, {to_number, 48, 8}, {to_host, 56, 64},
    {transport, 120, 8}, {from_port, 128, 16}, {to_port, 144, 16}};
constexpr KeyPart wildcard_3[] = {
    {context, 10, 10}, {tunnel, 20, 4}, {from_ipv4, 24, 32}, {transport, 56, 8}, {to_port, 64, 16}};
constexpr KeyPart wildcard_4[] = {
    {context, 10, 10}, {tunnel, 20, 4}, {to_ipv4, 24, 32}, {transport, 56, 8}, {to_port, 64, 16}};
constexpr KeyPart wildcard_5[] = {
    {context, 10, 10}, {tunnel, 20, 4}, {from_ipv4, 24, 32}, {transport, 56, 8}, {from_port, 64, 16}};
constexpr KeyPart wildcard_6[] = {
    {context, 10, 10}, {tunnel, 20, 4}, {to_ipv4, 24, 32}, {transport, 56, 8}, {from_port, 64, 16}};
constexpr KeyPart wildcard_7[] = {
    {context, 10, 10}, {tunnel, 20, 4}, {from_prefix, 24, 64}, {from_host, 88, 64}, {to_prefix, 152, 64},
    {to_host, 216, 64}, {transport, 280, 8}, {from_port, 288, 16}, {to_port, 304, 16}};

constexpr KeyLayout exact_keys[] = { // by type; there is no type 15
    {99, exact_0}, {199, exact_1}, {109, exact_2}, {173, exact_3}, {173, exact_4}, {205, exact_5}, {301, exact_6},
    {413, exact_7}, {109, exact_8}, {92, exact_9}, {109, exact_10}, {109, exact_11}, {97, exact_12}, {97, exact_13},
    {201, exact_14}, {}, {189, exact_16}, {269, exact_17}, {269, exact_18}, {349, exact_19}, {197, exact_20},
    {197, exact_21}, {277, exact_22}, {277, exact_23}, {389, exact_24}, {389, exact_25}};
constexpr KeyLayout wide_exact_keys[] = {{103, exact_0_wide}, {203, exact_1_wide}};
constexpr KeyLayout wildcard_keys[] = {
    {160, wildcard_0}, {160, wildcard_1}, {160, wildcard_2}, {80, wildcard_3}, {80, wildcard_4}, {80, wildcard_5},
    {80, wildcard_6}, {320, wildcard_7}};
// clang-format on

KeyLayout nth(std::span<const KeyLayout> layouts, uint32_t type) {
    return type < layouts.size() ? layouts[type] : KeyLayout{};
}

}

KeyLayout exact_key_layout(uint32_t type, bool wide_interfaces) {
    return nth(wide_interfaces && type < std::size(wide_exact_keys) ? std::span<const KeyLayout>(wide_exact_keys)
                                                                    : exact_keys,
               type);
}

KeyLayout wildcard_key_layout(uint32_t type) { return nth(wildcard_keys, type); }

}
