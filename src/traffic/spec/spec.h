// A packet spec describes a series of test frames. Most members have the names that scripts use for the attributes.
#pragma once
#include "formats/frames/fields.h"
#include "formats/maker.h"
#include "traffic/spec/words.h"
#include <array>

struct l2_spec_t {
    using word = traffic::word;
    using enum traffic::word;

    // A value, and how it is used, for example as it is given ("specified"), or replaced by a random one ("random").
    struct number {
        word mode;
        uint32_t value;
    };
    struct mac_address {
        word mode;
        std::array<uint8_t, 6> bytes;
    };
    struct ipv6_address {
        word mode;
        std::array<uint16_t, 8> words;
    };
    static constexpr mac_address broadcast = {unicast, {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}};
    static constexpr mac_address makers = {unicast, {maker::oui[0], maker::oui[1], maker::oui[2]}};

    uint32_t pktCnt = 1, maxPktLen = 1518, minPktLen = 64; // the lengths include the CRC
    number pktLenMode = {fixed, 1};                        // the value is the step from one length to the next
    number payloadPttn = {increment, 0xFF}, SN = {none, 0xFFFFFFFF};
    std::string pktlog;
    uint32_t randomSeed = 0;

    uint32_t minIPG = 12, maxIPG = 12, minBdSize = 1, maxBDs = 3, ringID = 0;
    word ipgMode = fixed, randBDs = off, filtered = off, coalesceNow = off, TsStamp = off;

    word encapMode = ethernet_ii, l3Type = none, crcGen = hardware;
    mac_address macDA = broadcast, macSA = makers;
    uint32_t crcVal = 0;
    word vlanMode = off, vlanHwInsert = hardware;
    number vlanTag = {specified, 0};
    uint32_t vlanType = 0x8100, vlanQoSVal = 0;
    word torixHdrType = none, torixValMode = specified, vntagType = none, vntagValMode = specified;
    uint32_t torixHdrVal = 0, vntagVal = 0;

    uint32_t pauseTime = 0xFFFF, pfc_classes = 0;
    std::array<uint16_t, 8> pfc_times{};
    uint32_t ptpType = 0, ptpUDPMode = 0, RoCEv2Mode = 0;
    word fcoeCrc = software, roceCrc = software;

    word ipType = tcp, ipRandOption = on, ipChksumGen = software, ipFragGen = increment;
    number ipDA = {specified, 0x01020304}, ipSA = {specified, 0x04030201};
    uint32_t ipOptionSize = 0, ipChksumVal = 0, ipTTL = 128, ipFragId = 0, ipFlagsFragOffset = 0x4000, tos = 0;

    word ipv6NextHdr = tcp;
    std::array<word, 8> extensions = {none, none, none, none, none, none, none, none};
    uint32_t ipv6Priority = 0, ipv6FlowLabel = 0, ipv6HopLimit = 128;
    ipv6_address ipv6DA = {specified, {0x1111, 0x2222, 0x3333, 0x4444, 0x5555, 0x6666, 0x7777, 0x8888}};
    ipv6_address ipv6SA = {specified, {0x8888, 0x7777, 0x6666, 0x5555, 0x4444, 0x3333, 0x2222, 0x1111}};

    // A UDP header always gets the values of these two ports, even if their mode is "random".
    number tcpSP = {specified, 100}, tcpDP = {specified, 200};
    word tcpOptionType = all, tcpRandOption = off, tcpChksumGen = software;
    uint32_t tcpOptionSize = 0, tcpOptionTsVal = 0, tcpTSType = 0, tcpChksumVal = 0;
    number tcpSeq = {none, 0}, tcpAck = {none, 0}, tcpPush = {none, 0};
    uint32_t since_push = 0; // the number of packets since the last one with the TCP flag PSH
    uint32_t tcpFin = 0, tcpCwr = 0, tcpEce = 0, tcpFSyn = 0, tcpFAck = 0, tcpFUrg = 0, tcpFRst = 0;

    word tunnel = none, tunnelHwInsert = software, tunnell3Type = ip, tunnelIpChksumGen = software;
    uint32_t tunnelID = 1, tunnelFlag = 0, badFormat = 0, tunnelL3DP = 0;
    uint32_t tunnelIpChksumVal = 0, tunnelIpFragId = 0, tunnel_tos = 0, tunnelIpv6Priority = 0;
    mac_address tunnelmacDA = broadcast, tunnelmacSA = makers;
    word tunnelvlanMode = off;
    number tunnelvlanTag = {specified, 0};
    uint32_t tunnelvlanType = 0x8100, tunnelvlanQoSVal = 0;
};

// Sets an attribute. If there is no such attribute, or if it doesn't take this value, prints a message, leaves the spec
// unchanged, and returns false.
bool l2_main_set_spec_attr(l2_spec_t& spec, const char* name, const char* value);
formats::field_list l2_main_convert_spec_to_list(const l2_spec_t& spec);
