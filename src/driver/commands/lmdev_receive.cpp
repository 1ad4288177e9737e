// The options of `lmdev` that set how frames are received, and by which ring.
#include "driver/commands/lmdev.h"
#include "driver/config.h"
#include "driver/steering.h"
#include "host/random.h"
#include "shell/print.h"
#include "traffic/rings/receive.h"
#include <algorithm>
#include <numeric>

namespace {

using shell::args;

constexpr uint32_t last_client = 4;

// The default key for the hash of Receive Side Scaling (RSS).
constexpr std::array<uint8_t, 40> default_rss_key = {0x6d, 0x5a, 0x56, 0xda, 0x25, 0x5b, 0x0e, 0xc2, 0x41, 0x67,
                                                     0x25, 0x3d, 0x43, 0xa3, 0x8f, 0xb0, 0xd0, 0xca, 0x2b, 0xcb,
                                                     0xae, 0x7b, 0x30, 0xb4, 0x77, 0xcb, 0x2d, 0xa3, 0x80, 0x30,
                                                     0xf2, 0x0c, 0x6a, 0x42, 0xb7, 0x3b, 0xbe, 0xac, 0x01, 0xfa};

// Reads a number. If it is larger than a byte, only its lowest eight bits are used.
bool parse_byte(Tcl_Interp* interp, Tcl_Obj* word, uint8_t& byte) {
    uint32_t value;
    if (!shell::number(interp, word, value)) return false;
    byte = static_cast<uint8_t>(value);
    return true;
}

// Reads a hash key. LIST contains all bytes of the key, or one word: "increase" for the bytes 0, 1, 2 and so on, or
// "random" for random bytes.
int parse_key(Tcl_Interp* interp, const char* option, Tcl_Obj* list, std::span<uint8_t> key) {
    args words;
    if (!shell::elements(interp, list, words)) return TCL_ERROR;
    if (words.size() == key.size()) {
        for (size_t i = 0; i < key.size(); ++i) {
            if (!parse_byte(interp, words[i], key[i])) return TCL_ERROR;
        }
        return TCL_OK;
    }

    const std::string forms = format("< increase|random|{%zubytes data} >", key.size());
    if (words.size() != 1)
        return shell::fail_args(interp, format("%s {%s} %s", option, Tcl_GetString(list), forms.c_str()).c_str());

    if (shell::view(words[0]) == "random") {
        std::ranges::generate(key, [] { return static_cast<uint8_t>(host::chance.next()); });
    } else if (shell::view(words[0]) == "increase") {
        std::iota(key.begin(), key.end(), uint8_t{0});
    } else {
        return shell::fail_args(interp, format("%s <key | mode>  %s", Tcl_GetString(words[0]), forms.c_str()).c_str());
    }
    return TCL_OK;
}

std::string braced(std::span<const uint8_t> bytes) {
    std::string text = "{";
    for (const uint8_t byte : bytes) text += format("%d ", byte);
    return text + "}";
}

}

namespace driver {

int set_mtu(Tcl_Interp* interp, args words) {
    uint32_t mtu, client;
    if (!within(interp, words[0], mtu, 576, 9216, "set_mtu <576 - 9216>") ||
        !within(interp, words[1], client, 0, last_client, format("set_mtu %s <0 - 4>", Tcl_GetString(words[0]))))
        return TCL_ERROR;

    msg_printf(no_colour, print_inform, "Setting mtu to %d\n", mtu);
    return apply(interp, "Failed to use dg_lmdev_set_mtu",
                 [&](lm_device& device) { return um_set_mtu(device, mtu, static_cast<uint8_t>(client)); });
}

int get_mtu(Tcl_Interp* interp, args words) {
    uint32_t client;
    if (!within(interp, words[0], client, 0, last_client, format("get_mtu %s <0 - 4>", Tcl_GetString(words[0]))))
        return TCL_ERROR;
    return apply(interp, "Failed to use dg_read_lmdev_mtu",
                 [&](lm_device& device) { return shell::answer_number(interp, device.settings.mtu[client]); });
}

int vlan_remove(Tcl_Interp* interp, args words) {
    uint32_t on;
    if (!within(interp, words[0], on, 0, 1, "vlan_remove <0 or 1>")) return TCL_ERROR;

    msg_printf(no_colour, print_inform, "Setting vlan_remove to %d\n", on);
    return on ? apply(interp, "Failed to use dg_lmdev_enable_vlan_removal", um_enable_vlan_removal)
              : apply(interp, "Failed to use dg_lmdev_disable_vlan_removal", um_disable_vlan_removal);
}

int set_tpa(Tcl_Interp* interp, args words) {
    uint32_t on;
    if (!within(interp, words[0], on, 0, 1, "set_tpa <0 or 1>")) return TCL_ERROR;

    msg_printf(no_colour, print_inform, "Setting tpa to %d\n", on);
    const bool gro = words.size() == 2 && shell::view(words[1]) == "gro";
    const char* const failure = on ? "Failed to use dg_lmdev_enable_tpa" : "Failed to use dg_lmdev_disable_tpa";
    return apply_to_chip(interp, failure, [&](lm_device& device) {
        on ? um_enable_tpa(device, gro) : um_disable_tpa(device);
        return 0;
    });
}

int set_plc(Tcl_Interp* interp, args words) {
    uint32_t offset = 0;
    if (words.size() == 2 && !shell::number(interp, words[1], offset)) return TCL_ERROR;
    return apply_to_chip(interp, "Failed to use dg_lmdev_set_plc",
                         [&](lm_device& device) { return um_set_lmdev_plc(device, shell::view(words[0]), offset); });
}

int set_agg(Tcl_Interp* interp, args words) {
    uint32_t value = 0;
    if (words.size() == 2 && !shell::number(interp, words[1], value)) return TCL_ERROR;
    return apply(interp, "Failed to use dg_lmdev_set_agg",
                 [&](lm_device& device) { return um_set_lmdev_agg(device, shell::view(words[0]), value); });
}

int set_rx(Tcl_Interp* interp, args words) {
    uint32_t ring, value;
    if (!shell::number(interp, words[1], ring) || !shell::number(interp, words[2], value)) return TCL_ERROR;
    return apply(interp, "Failed to use dg_lmdev_set_rx",
                 [&](lm_device& device) { return um_set_lmdev_rx(device, shell::view(words[0]), ring, value); });
}

int set_rx_pad(Tcl_Interp* interp, args words) {
    uint32_t on;
    if (!within(interp, words[1], on, 0, 1, "set_rx_pad <0 or 1>")) return TCL_ERROR;
    return apply(interp, "Failed to use tcl_al_lmdev_set_rx_padding",
                 [&](lm_device& device) { return um_set_rx_padding(device, shell::view(words[0]), on); });
}

int post_buf(Tcl_Interp* interp, args words) {
    uint32_t ring;
    if (!shell::number(interp, words[0], ring)) return TCL_ERROR;
    return apply_to_chip(interp, "tcl_al_lmdev_post_buffer Failed",
                         [&](lm_device& device) { return lm_post_all_buffers(device, ring); });
}

int stop_post(Tcl_Interp* interp, args words) {
    uint8_t stop;
    if (!parse_byte(interp, words[0], stop)) return TCL_ERROR;
    return change(interp, "tcl_al_lmdev_stop_post Failed",
                  [&](lm_device& device) { device.settings.rx_post_stop = stop != 0; });
}

int set_mbuf(Tcl_Interp* interp, args words) {
    chip::ring_kind kind;
    uint32_t mode;
    if (!parse_direction(interp, words[0], kind) || !shell::number(interp, words[1], mode)) return TCL_ERROR;
    return change(interp, "Failed to use tcl_al_lmdev_set_mbuf", [&](lm_device& device) {
        (kind == chip::tx_ring ? device.settings.tx_mbuf : device.settings.rx_mbuf) = mode;
    });
}

int set_rss(Tcl_Interp* interp, args words) {
    std::array<uint8_t, 40> key = default_rss_key;
    args given;
    if (!shell::elements(interp, words[0], given)) return TCL_ERROR;
    if (!given.empty() && parse_key(interp, "set_rss", words[0], key) != TCL_OK) return TCL_ERROR;

    uint32_t context, tuple_index;
    uint8_t tuple_value;
    if (!shell::number(interp, words[1], context) || !shell::number(interp, words[2], tuple_index) ||
        !parse_byte(interp, words[3], tuple_value))
        return TCL_ERROR;
    return apply_to_chip(interp, "Failed to use dg_set_lmdev_rss", [&](lm_device& device) {
        if (um_set_lmdev_rss(device, key, context, tuple_index, tuple_value) != 0) return -1;
        return shell::answer(interp, braced(key) + " " + braced({&tuple_value, 1}));
    });
}

int set_lb(Tcl_Interp* interp, args words) {
    std::array<uint8_t, 42> key;
    uint8_t context, fill;
    if (shell::view(words[0]) == "fix") {
        if (words.size() != 3) return shell::fail_args(interp, "set_lb fix <index> <value>");
        if (!parse_byte(interp, words[2], fill)) return TCL_ERROR;
        key.fill(fill);
    } else if (words.size() != 2) {
        return shell::fail_args(interp, set_lb_words);
    } else if (parse_key(interp, "set_lb", words[0], key) != TCL_OK) {
        return TCL_ERROR;
    }

    if (!parse_byte(interp, words[1], context)) return TCL_ERROR;
    return apply_to_chip(interp, "Failed to use dg_set_lmdev_lb", [&](lm_device& device) {
        return um_set_lmdev_hash_key(device, key, context) == 0 ? shell::answer(interp, braced(key)) : -1;
    });
}

int set_cos(Tcl_Interp* interp, args words) {
    uint8_t config, default_cos, context;
    if (!parse_byte(interp, words[0], config) || !parse_byte(interp, words[1], default_cos) ||
        !parse_byte(interp, words[2], context))
        return TCL_ERROR;
    return apply_to_chip(interp, "Failed to use dg_set_lmdev_cos",
                         [&](lm_device& device) { return um_set_lmdev_cos(device, config, default_cos, context); });
}

int enable_bd_cos_pause(Tcl_Interp* interp, args words) {
    uint8_t value;
    if (!parse_byte(interp, words[0], value)) return TCL_ERROR;
    return change(interp, "tcl_al_lmdev_enable_bd_pause Failed",
                  [&](lm_device& device) { device.settings.bd_cos_pause = value; });
}

}
