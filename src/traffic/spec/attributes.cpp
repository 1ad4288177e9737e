// The table of a packet spec's attributes. It says which values each attribute takes, and how `l2spec dump` shows them.
#include "host/random.h"
#include "shell/print.h"
#include "traffic/packet.h"
#include "traffic/spec/forms.h"
#include <cstdio>
#include <cstring>

namespace {

using namespace traffic;
using namespace traffic::forms;
using enum traffic::word;
using spec = l2_spec_t;

bool always(const spec&) { return true; }

struct attribute {
    const char* name;
    traffic::form form;
    bool (*dumped)(const spec&) = always;
    void (*also)(spec&) = nullptr; // called after the attribute was set
};

// Each row has two attributes that are the lowest and the highest value of a range.
constexpr struct {
    plain_member least, most;
} ranges[] = {{&spec::minPktLen, &spec::maxPktLen}, {&spec::minIPG, &spec::maxIPG}};

std::optional<uint32_t> behind_colon(const char* text) {
    const char* const colon = std::strchr(text, ':');
    return colon ? digits_in(colon + 1) : std::nullopt;
}

bool read_length_mode(spec& s, const char* text) {
    const word mode = l2_main_find_value_name(text);
    s.pktLenMode.mode = mode;
    if (mode == increment) s.pktLenMode.value = std::max(behind_colon(text).value_or(1), 1u);
    return mode == increment || mode == fixed || mode == word::random;
}

std::string show_length_mode(const spec& s) {
    return s.pktLenMode.mode == increment ? format("increment:%d", s.pktLenMode.value) : name_of(s.pktLenMode.mode);
}

bool read_serial(spec& s, const char* text) {
    s.SN.mode = l2_main_find_value_name(text);
    if (s.SN.mode == none) return true;

    s.SN.value = behind_colon(text).value_or(0);
    return (s.SN.mode == automatic || s.SN.mode == specified) && behind_colon(text);
}

std::string show_serial(const spec& s) {
    return s.SN.mode == none ? "none" : format("%s:%u", name_of(s.SN.mode), s.SN.value);
}

bool read_pattern(spec& s, const char* text) {
    constexpr word patterns[] = {word::random, increment, zeros, ones, aa55, x55aa};

    s.payloadPttn.mode = l2_main_find_value_name(text);
    if (std::ranges::count(patterns, s.payloadPttn.mode) != 0) return true;

    s.payloadPttn = {specified, hex_in(text, 2).value_or(0) & 0xFF};
    return hex_in(text, 2).has_value();
}

std::string show_pattern(const spec& s) {
    return s.payloadPttn.mode == specified ? format("%02x", s.payloadPttn.value) : name_of(s.payloadPttn.mode);
}

bool read_pfc(spec& s, const char* text) {
    const char* const mark = std::strstr(text, "0x");
    uint16_t classes, time;
    if (!mark || std::sscanf(mark + 2, "%hx: %hu", &classes, &time) != 2) return false;

    s.pfc_classes = classes;
    for (size_t i = 0; i < s.pfc_times.size(); ++i) {
        if (classes >> i & 1) s.pfc_times[i] = time;
    }
    return true;
}

std::string show_pfc(const spec& s) {
    const auto& t = s.pfc_times;
    return format("0x%x: %u,%u,%u,%u,%u,%u,%u,%u", s.pfc_classes, t[0], t[1], t[2], t[3], t[4], t[5], t[6], t[7]);
}

bool read_push(spec& s, const char* text) {
    if (const auto every = signed_in(text)) {
        s.tcpPush = {specified, *every & 0xFFFF};
        return true;
    }
    s.tcpPush.mode = l2_main_find_value_name(text);
    return s.tcpPush.mode == none;
}

std::string show_push(const spec& s) { return std::to_string(s.tcpPush.mode == none ? 0 : s.tcpPush.value); }

bool read_ttl(spec& s, const char* text) {
    s.ipTTL = hex_in(text, 2).value_or(decimal_in(text));
    return s.ipTTL <= 0xFF;
}

std::string show_ttl(const spec& s) { return std::to_string(s.ipTTL); }

bool read_tunnel_port(spec& s, const char* text) {
    constexpr uint32_t for_random = 2;

    const auto port = l2_main_find_value_name(text) == word::random ? for_random : digits_in(text, 0xFFFF);
    s.tunnelL3DP = port.value_or(0);
    return port.has_value();
}

std::string show_tunnel_port(const spec& s) { return std::to_string(s.tunnelL3DP); }

// Fills the list of IPv6 extension headers from a preset. If the preset is shorter than the list, the rest of the list
// stays as it was.
bool read_extensions(spec& s, const char* text) {
    const std::vector<word> presets[] = {{},
                                         {options},
                                         {options, hop_by_hop},
                                         {hop_by_hop, options48},
                                         {options16, hop_by_hop, options48, options16},
                                         {options, options48, options48},
                                         {options16, options48, hop_by_hop, options48},
                                         {options48, options48, authentication, options48},
                                         {fragment},
                                         {fragment1},
                                         {fragment2}};
    if (decimal_in(text) < std::size(presets)) std::ranges::copy(presets[decimal_in(text)], s.extensions.begin());
    return true;
}

bool read_log_name(spec& s, const char* text) {
    constexpr size_t longest = 15;
    s.pktlog = text;
    return s.pktlog.size() <= longest;
}

bool ignore(spec&, const char*) { return true; }

std::string show_protocol(const spec& s) {
    return s.ipType == tcp ? "6" : s.ipType == udp ? "17" : s.ipType == icmp ? "1" : "random";
}

// If the member MODE is "random", the attribute accepts any text and ignores it, because the value is then chosen anew
// for each packet.
form unless_random(word_member mode, form value) {
    value.read = [=, read = value.read](spec& s, const char* text) { return s.*mode == word::random || read(s, text); };
    return value;
}

// Always shows the bytes, even if this address is "random". The tunnel then gets the frame's own address, and the bytes
// aren't used.
form tunnel_mac(spec::mac_address spec::*member) {
    form address = mac_address(member);
    address.show = [=](const spec& s) { return formats::mac_text((s.*member).bytes); };
    return address;
}

form yes_or_no(word_member member) { return one_of(member, {on, off}); }
form made_by(word_member member) { return one_of(member, {software, hardware, specified}); }

void follow_l3(spec& s) { s.tunnell3Type = s.l3Type; }

void become_control_frame(spec& s, word kind) {
    s.l3Type = s.tunnell3Type = kind;
    s.macDA = {specified, {0x01, 0x80, 0xC2, 0x00, 0x00, 0x01}};
}

void become_pause(spec& s) { become_control_frame(s, flow); }
void become_pfc(spec& s) { become_control_frame(s, pfc); }
void cut_hop_limit(spec& s) { s.ipv6HopLimit &= 0xFF; }
void make_precedence(spec& s) { s.tos = s.tos << 5 & 0xFF; }
void seed(spec& s) { host::chance.seed(s.randomSeed); }

bool never(const spec&) { return false; }
bool with_torix(const spec& s) { return s.torixHdrType != none; }
bool with_own_torix(const spec& s) { return with_torix(s) && s.torixValMode == specified; }
bool with_vntag(const spec& s) { return s.vntagType != none; }
bool with_own_vntag(const spec& s) { return with_vntag(s) && s.vntagValMode == specified; }

// The attributes are in the order in which `l2spec dump` shows them.
std::span<const attribute> attributes() {
    constexpr char any_32_bits[] = "any 32-bit value", up_to_255[] = "positive value less than and equal to 255";
    constexpr word random = word::random;

    // clang-format off
    static const attribute table[] = {
        {"pktCnt",            decimal(&spec::pktCnt, 1, 10000, "positive value <= 10000")},
        {"maxPktLen",         any_decimal(&spec::maxPktLen)},
        {"minPktLen",         decimal(&spec::minPktLen, 1, 65536, "positive value <= 65536")},
        {"pktLenMode",        {read_length_mode, show_length_mode, "increment:x, fixed, random, where x is # of bytes"}},
        {"encapMode",         one_of(&spec::encapMode, {ethernet_ii, raw, llc, snap, random})},
        {"vlanMode",          one_of(&spec::vlanMode, {off, random, specified})},
        {"vlanTag",           tag(&spec::vlanTag)},
        {"vlanHwInsert",      one_of(&spec::vlanHwInsert, {software, hardware, hard_soft, soft_soft})},
        {"torixHdrType",      one_of(&spec::torixHdrType, {none, torix, torix2})},
        {"torixValMode",      one_of(&spec::torixValMode, {specified, random}), with_torix},
        {"torixHdrVal",       unless_random(&spec::torixValMode, hex(&spec::torixHdrVal, 16, 0xFF, "any 8-bit value")),
                              with_own_torix},
        {"vntagType",         one_of(&spec::vntagType, {none, vntag})},
        {"vntagValMode",      one_of(&spec::vntagValMode, {specified, random}), with_vntag},
        {"vntagVal",          unless_random(&spec::vntagValMode, hex(&spec::vntagVal, 16, UINT32_MAX, any_32_bits)),
                              with_own_vntag},
        {"macDA",             mac_address(&spec::macDA)},
        {"macSA",             mac_address(&spec::macSA)},
        {"tunnel",            exactly(&spec::tunnel, {none, ip, gre, nvgre, vxlan, nge, mpls_u, mpls_m, mpls_2u,
                                                      mpls_2m, l2gre}, "gre, nvgre, vxlan, nge")},
        {"tunnelIpChksumGen", exactly(&spec::tunnelIpChksumGen, {software, hardware, specified})},
        {"tunnelIpChksumVal", hex16(&spec::tunnelIpChksumVal)},
        {"tunnelL3DP",        {read_tunnel_port, show_tunnel_port, up_to(0xFFFF)}},
        {"tunnelmacSA",       tunnel_mac(&spec::tunnelmacSA)},
        {"tunnelmacDA",       tunnel_mac(&spec::tunnelmacDA)},
        {"l3Type",            exactly(&spec::l3Type, {none, ip, ipv6, arp, rarp, flow, random, pfc, fcoe, fcoe_vft,
                                                      roce, ptp}), always, follow_l3},
        {"ipType",            one_of(&spec::ipType, {udp, tcp, icmp, random})},
        {"ipDA",              ipv4_address(&spec::ipDA)},
        {"ipSA",              ipv4_address(&spec::ipSA)},
        {"ipOptionSize",      digits(&spec::ipOptionSize, 255, up_to_255)},
        {"ipRandOption",      yes_or_no(&spec::ipRandOption)},
        {"ipChksumGen",       made_by(&spec::ipChksumGen)},
        {"ipChksumVal",       hex16(&spec::ipChksumVal)},
        {"ipTTL",             {read_ttl, show_ttl, "any 8-bit value"}},
        {"ipProtocol",        {ignore, show_protocol}},
        {"ipv6Priority",      digits(&spec::ipv6Priority, 255, up_to_255)},
        {"ipv6FlowLabel",     hex(&spec::ipv6FlowLabel, 6, UINT32_MAX, "any 24-bit value in 0x format", "0x%06x")},
        {"ipv6NextHdr",       exactly(&spec::ipv6NextHdr, {udp, tcp, hop_by_hop, ip_header, routing, fragment, itr,
                                                           resource, security, authentication, icmp, none, options, bth})},
        {"ipv6HopLimit",      decimal(&spec::ipv6HopLimit, 1, 256, "positive value <= 256"), always, cut_hop_limit},
        {"ipv6DA",            ipv6_address(&spec::ipv6DA)},
        {"ipv6SA",            ipv6_address(&spec::ipv6SA)},
        {"tcpDP",             port(&spec::tcpDP)},
        {"tcpSP",             port(&spec::tcpSP)},
        {"tcpOptionSize",     digits(&spec::tcpOptionSize, 255)},
        {"tcpRandOption",     yes_or_no(&spec::tcpRandOption)},
        {"tcpChksumGen",      made_by(&spec::tcpChksumGen)},
        {"tcpChksumVal",      hex16(&spec::tcpChksumVal)},
        {"tcpSeq",            sequence(&spec::tcpSeq)},
        {"tcpAck",            sequence(&spec::tcpAck)},
        {"tcpPush",           {read_push, show_push, "value, nones"}},
        {"SN",                {read_serial, show_serial, "auto:x, specified:x, none, where x is a 32-bit value"}},
        {"crcGen",            made_by(&spec::crcGen)},
        {"crcVal",            hex(&spec::crcVal, 8, UINT32_MAX, any_32_bits, "0x%08x")},
        {"filtered",          yes_or_no(&spec::filtered)},
        {"minIPG",            digits(&spec::minIPG, 200)},
        {"maxIPG",            digits(&spec::maxIPG, 200)},
        {"ipgMode",           one_of(&spec::ipgMode, {increment, fixed, random})},
        {"pauseTime",         digits(&spec::pauseTime, 0xFFFF), always, become_pause},
        {"pfcPause",          {read_pfc, show_pfc,
                               "8-bit enable mask (in hex) follows by pause value less than or equal to 65535"},
                              always, become_pfc},
        {"payloadPttn",       {read_pattern, show_pattern, "random, increment, 0x00, 0xff, aa55, 55aa, any 8-bit value"}},
        {"maxBDs",            digits(&spec::maxBDs, most_pieces)},
        {"randBDs",           yes_or_no(&spec::randBDs)},
        {"minBdSize",         decimal(&spec::minBdSize, 1, UINT32_MAX, "any positive values")},
        {"coalesceNow",       yes_or_no(&spec::coalesceNow)},
        {"TsStamp",           yes_or_no(&spec::TsStamp)},

        {"ringID",             any_decimal(&spec::ringID),                                           never},
        {"randomSeed",         any_decimal(&spec::randomSeed),                                       never, seed},
        {"pktlog",             {read_log_name, {}, "file names of up to 15 characters"},             never},
        {"vlanType",           hex16(&spec::vlanType),                                               never},
        {"vlanQoSVal",         decimal(&spec::vlanQoSVal, 0, 7, "positive value 0~7"),               never},
        {"ptpType",            digits(&spec::ptpType, 16, "positive value less than and equal to 16\n"), never},
        {"ptpUDPMode",         any_decimal(&spec::ptpUDPMode, 0xFF),                                 never},
        {"RoCEv2Mode",         any_decimal(&spec::RoCEv2Mode, 0xFF),                                 never},
        {"fcoeCrc",            made_by(&spec::fcoeCrc),                                              never},
        {"roceCrc",            made_by(&spec::roceCrc),                                              never},
        {"ipFragGen",          one_of(&spec::ipFragGen, {increment, specified}),                     never},
        {"ipFragId",           hex(&spec::ipFragId, 16, 0xFFFF, any_32_bits),                        never},
        {"ipFlagsFragOffset",  hex(&spec::ipFlagsFragOffset, 16, 0xFFFF, any_32_bits),               never},
        {"ipTosId",            digits(&spec::tos, 255),                                              never, make_precedence},
        {"ipECN",              bits(&spec::tos, 0, 3),                                               never},
        {"ipDSCP",             bits(&spec::tos, 2, 63),                                              never},
        {"ipv6ExtHdrNum",      {read_extensions},                                                    never},
        {"tcpOptionType",      exactly(&spec::tcpOptionType, {nop, mss, ws, ts, sack, all}, "nop, mss, ws ,ts , sack"), never},
        {"tcpOptionTsVal",     any_decimal(&spec::tcpOptionTsVal),                                   never},
        {"tcpTSType",          digits(&spec::tcpTSType, 8, "positive value less than and equal to 8"), never},
        {"tcpFin",             flag_byte(&spec::tcpFin),                                             never},
        {"tcpCwr",             flag_byte(&spec::tcpCwr),                                             never},
        {"tcpEce",             flag_byte(&spec::tcpEce),                                             never},
        {"tcpFSyn",            flag_byte(&spec::tcpFSyn),                                            never},
        {"tcpFAck",            flag_byte(&spec::tcpFAck),                                            never},
        {"tcpFUrg",            flag_byte(&spec::tcpFUrg),                                            never},
        {"tcpFRst",            flag_byte(&spec::tcpFRst),                                            never},
        {"tunnelHwInsert",     one_of(&spec::tunnelHwInsert, {software, hardware}),                  never},
        {"tunnell3Type",       exactly(&spec::tunnell3Type, {ip, ipv6}),                             never},
        {"tunnelID",           any_decimal(&spec::tunnelID),                                         never},
        {"tunnelFlag",         any_decimal(&spec::tunnelFlag, 0xFF),                                 never},
        {"badFormat",          any_decimal(&spec::badFormat, 0xFF),                                  never},
        {"tunnelIpFragId",     hex(&spec::tunnelIpFragId, 16, 0xFFFF, any_32_bits),                  never},
        {"tunnelIpECN",        bits(&spec::tunnel_tos, 0, 3),                                        never},
        {"tunnelIpDSCP",       bits(&spec::tunnel_tos, 2, 63),                                       never},
        {"tunnelIpv6Priority", digits(&spec::tunnelIpv6Priority, 255, up_to_255),                    never},
        {"tunnelvlanMode",     one_of(&spec::tunnelvlanMode, {off, random, specified}),              never},
        {"tunnelvlanTag",      tag(&spec::tunnelvlanTag),                                            never},
        {"tunnelvlanType",     hex16(&spec::tunnelvlanType),                                         never},
        {"tunnelvlanQoSVal",   decimal(&spec::tunnelvlanQoSVal, 0, 7, "positive value 0~7"),         never},
    };
    // clang-format on
    return table;
}

void l2_main_report_invalid_value(const attribute& row, const char* text) {
    say("Invalid %s: %s; possible values are %s.\n", row.name, text, row.form.possible.c_str());
}

bool keeps_ranges(const spec& before, const spec& after, const char* text) {
    for (const auto [least, most] : ranges) {
        if (after.*least <= after.*most) continue;

        if (after.*least != before.*least) {
            say("%s larger than maximum %d\n", text, after.*most);
        } else {
            say("%s smaller than minimum %d\n", text, after.*least);
        }
        return false;
    }
    return true;
}

}

bool l2_main_set_spec_attr(l2_spec_t& spec, const char* name, const char* value) {
    const auto row =
        std::ranges::find_if(attributes(), [&](const attribute& a) { return formats::same_letters(a.name, name); });
    if (row == attributes().end()) {
        say("Invalid attribute \"%s\".\n", name);
        return false;
    }

    l2_spec_t changed = spec;
    if (!row->form.read(changed, value)) {
        l2_main_report_invalid_value(*row, value);
        return false;
    }
    if (!keeps_ranges(spec, changed, value)) return false;

    if (row->also) row->also(changed);
    spec = changed;
    return true;
}

formats::field_list l2_main_convert_spec_to_list(const l2_spec_t& spec) {
    formats::field_list out;
    for (const attribute& row : attributes()) {
        if (row.dumped(spec)) out.entries.push_back({row.name, row.form.show(spec)});
    }
    return out;
}
