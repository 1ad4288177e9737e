// Tests what can't be tested with the tool's commands: the packet records that the rings get, and received packets that
// are written by hand. Also tests specs with random content.
#include "bench.h"
#include "formats/crc.h"
#include "noise.h"
#include "traffic/frames/checker.h"
#include "traffic/frames/generator.h"
#include <gtest/gtest.h>
#include <sstream>

namespace {

using traffic::packet;
using buffer = std::vector<uint8_t>;

l2_spec_t spec_of(const std::string& pairs) {
    l2_spec_t spec;
    std::istringstream words(pairs);
    for (std::string name, value; words >> name >> value;) l2_main_set_spec_attr(spec, name.c_str(), value.c_str());
    return spec;
}

packet first_of(const std::string& pairs) {
    l2_spec_t spec = spec_of(pairs);
    return l2_main_generate_frames(spec).at(0);
}

buffer bytes_of(const l2_packet_t& record) {
    buffer room;
    const formats::bytes frame = traffic::frame_of(record, room);
    return {frame.begin(), frame.end()};
}

buffer wire_of(const l2_packet_t& sent) {
    buffer frame = bytes_of(sent), tag;
    if (sent.tx.flags & TX_FLAG_NO_CRC_GEN) frame.resize(frame.size() - 4);
    if (sent.tx.flags & TX_FLAG_INSERT_VLAN)
        formats::put(tag, formats::swapped(uint32_t{sent.tx.vlan_tpid} << 16 | sent.vlan_tci));
    frame.insert(frame.begin() + traffic::stacking_header_length(sent) + 12, tag.begin(), tag.end());
    return frame;
}

packet arrived(buffer frame, uint32_t flags = RX_FLAG_L4_XSUM) {
    l2_packet_t record = {.origin = l2_packet_t::direction::received, .rx = {.flags = flags | RX_FLAG_FRAG_LIST}};
    record.rx.crc = formats::swapped(formats::crc32(frame));
    if (flags & (RX_FLAG_VLAN_TAG | RX_FLAG_VLAN_EXTRACT)) {
        record.vlan_tci = formats::be16(frame, 14);
        frame.erase(frame.begin() + 12, frame.begin() + 16);
    }
    record.length = static_cast<uint32_t>(frame.size());
    record.pieces = {frame};
    return l2_main_duplicate_packet(record);
}

std::string verdict(const l2_packet_t& record, const l2_spec_t& spec) {
    std::string text;
    const formats::field_list differences = l2_main_check_packet(record, spec).value();
    for (const auto& [name, value] : differences.entries) text += name + ": " + value + ";";
    return text;
}

TEST(Received, IsJudgedByWhatTheAdapterMadeOfIt) {
    const Bench bench;
    const std::string tagged = "vlanMode specified vlanTag 0x64 ", udp = "l3Type ip ipType udp ";
    const struct {
        std::string spec, instead; // as if the adapter had done its work, or failed to
        uint32_t flags;
        std::string verdict;
    } cases[] = {
        {tagged, "", RX_FLAG_VLAN_TAG | RX_FLAG_CRC, ""},
        {tagged, "", 0, ""}, // the adapter hasn't removed the tag
        {tagged + "vlanHwInsert soft-soft", "", RX_FLAG_VLAN_TAG, ""},
        {tagged, "vlanTag 0x65", RX_FLAG_VLAN_TAG, "vlanTag: VLAN tag incorrect;"},
        {tagged + "l3Type ip", "vlanMode false", 0, "vlanTag: expected VLAN tag not present;"},
        {"vlanMode specified", "vlanMode false", 0, ""}, // a tag of 0 leaves no trace
        {"l3Type ip", tagged, RX_FLAG_VLAN_TAG, "vlanTag: unexpected VLAN tag present;"},
        {udp, "", 0, "udpChksum: no UDP checksum indication;"},
        {udp + "tunnel vxlan tcpChksumGen hardware ipChksumGen hardware tunnelIpChksumGen hardware",
         "tcpChksumGen software ipChksumGen software tunnelIpChksumGen software", RX_FLAG_L4_XSUM, ""},
        {"l3Type ip ipFragGen specified ipChksumGen hardware", "", 0, "ipHdrChksum: 0xeb12 (ref) vs. 0x0000 (src);"},
        {"l3Type FCoE fcoeCrc hardware", "fcoeCrc software", 0, ""},
        {udp + "RoCEv2Mode 1 roceCrc hardware", "roceCrc software maxPktLen 1522", RX_FLAG_L4_XSUM, ""},
        {"torixHdrType torix2", "", RX_FLAG_TORIX2_HDR_INCLUDED | RX_FLAG_CRC, ""},
    };
    for (const auto& test : cases) {
        const packet back = arrived(wire_of(*first_of(test.spec + " " + test.instead)), test.flags);
        EXPECT_EQ(verdict(*back, spec_of(test.spec)), test.verdict) << test.spec << test.instead;
    }

    const packet wrong_crc = arrived(wire_of(*first_of("")), RX_FLAG_CRC);
    wrong_crc->rx.crc ^= 1;
    EXPECT_TRUE(verdict(*wrong_crc, {}).ends_with("(src) CRC error (s/w);"));
}

TEST(Received, IsGatheredIntoOnePieceThatCanBeSentAgain) {
    const Bench bench;
    buffer head = {1, 2}, rest = {3, 4, 5};
    const l2_packet_t in_ring = {.origin = l2_packet_t::direction::received,
                                 .length = 5,
                                 .pieces = {head, rest},
                                 .rx = {.flags = RX_FLAG_FRAG_LIST}};
    const packet kept = l2_main_duplicate_packet(in_ring);
    head[0] = 0;
    EXPECT_EQ(kept->rx.hds_hdr_len, 2u);

    const packet again = l2_main_convert_rx_to_tx(*kept);
    EXPECT_EQ(again->tx.flags, TX_FLAG_FRAG_LIST);
    EXPECT_TRUE(std::ranges::equal(bench.memory.at(reinterpret_cast<uint64_t>(again->pieces[0].data()), 5),
                                   buffer{1, 2, 3, 4, 5}));
}

TEST(Generator, DescribesTunnelsForTheAdapter) {
    const Bench bench;
    const struct {
        const char* spec;
        size_t offset;
        uint32_t word;
    } cases[] = {
        {"l3Type ip tunnel vxlan", 0, 0x513C},
        {"l3Type ip tunnel vxlan ipFragGen specified ipFragId 0x1234", 20, 0x34120045},
        {"l3Type ip tunnel vxlan", 24, 0x11800040},
        {"l3Type ip tunnel vxlan macDA 6:5:4:3:2:1", 12, 0x03040506},
        {"l3Type ip tunnel vxlan ipDA 10.0.0.1", 28, 0x0A000001},
        {"l3Type ip tunnel vxlan ipSA 10.0.0.2", 80, 0x0A000002},
        {"l3Type ip tunnel vxlan tunnelL3DP 4789", 44, 4789 << 16 | 100},
        {"l3Type ip tunnel nge tunnelFlag 2", 48, 0x58654000},
        {"l3Type ip tunnel nge tunnelID 66051", 52, 0x030201},
        {"l3Type ip tunnel gre", 64, 5},
        {"l3Type ip tunnel mpls_2u ipTosId 7", 20, 7 << 9 | 128},
        {"l3Type ip tunnel mpls_2u ipTosId 7", 24, 1 << 8 | 129},
        {"l3Type ipv6 tunnel l2gre", 0, 0x1022C},
        {"l3Type ipv6 tunnel l2gre", 80, 0x77778888},
        {"l3Type FCoE tunnel vxlan", 0, 0xC12C},
    };
    for (const auto& test : cases) {
        const packet made = first_of(std::string("tunnelHwInsert hardware ") + test.spec);
        EXPECT_EQ(made->tx.flags, TX_FLAG_TUN_ENCAP) << test.spec;
        EXPECT_EQ(formats::get<uint32_t>(made->tx.tun_encap, test.offset), test.word) << test.spec;
    }
}

TEST(Generator, GivesNoPartOfARunThatMemoryCannotHold) {
    Bench bench;
    l2_spec_t spec = spec_of("pktCnt 10000 maxPktLen 9000 SN auto:0");
    EXPECT_TRUE(l2_main_generate_frames(spec).empty());
    EXPECT_EQ(spec.SN.value, 0u);
    EXPECT_NE(bench.memory.take(15 << 20), nullptr);
}

// The names of attributes. Each name is followed by the values that it may get.
const std::vector<std::vector<std::string>> choices = {
    {"minPktLen", "1", "30", "64"},
    {"maxPktLen", "64", "130", "300", "1518", "2100"},
    {"pktLenMode", "random", "increment:1", "increment:37"},
    {"l3Type", "ip", "ip", "ip", "ipv6", "ipv6", "random", "arp", "rarp", "flow", "ptp", "FCoE", "FCoE_vft", "RoCE"},
    {"encapMode", "random", "802.3raw", "802.3llc", "802.3snap"},
    {"vlanMode", "random", "specified"},
    {"vlanHwInsert", "software", "hard-soft", "soft-soft"},
    {"vlanTag", "random", "0x123", "0xffff"},
    {"vlanType", "0x9100", "0x1234"},
    {"macDA", "random"},
    {"macSA", "random"},
    {"ipSA", "random"},
    {"ipDA", "random"},
    {"tcpSP", "random"},
    {"tcpDP", "random"},
    {"torixHdrType", "none", "torix", "torix2"},
    {"torixValMode", "random"},
    {"vntagType", "none", "vntag"},
    {"vntagValMode", "random"},
    {"ipType", "random", "udp", "icmp"},
    {"ipOptionSize", "3", "17", "40"},
    {"ipRandOption", "false"},
    {"ipFragGen", "specified"},
    {"ipv6NextHdr", "udp", "icmp", "bth", "none", "routing"},
    {"ipv6ExtHdrNum", "2", "4", "7", "9"},
    {"tcpOptionSize", "5", "12", "28", "40"},
    {"tcpRandOption", "true"},
    {"tcpTSType", "1", "5", "8"},
    {"tcpOptionType", "nop", "mss", "ws", "ts", "sack"},
    {"tcpSeq", "0xfffffff0"},
    {"tcpPush", "2"},
    {"SN", "auto:9", "specified:9"},
    {"payloadPttn", "random", "aa55", "0x3c"},
    {"crcGen", "software", "specified"},
    {"RoCEv2Mode", "1"},
    {"ptpUDPMode", "1"},
    {"ptpType", "1", "3", "4"},
    {"tunnel", "ip", "gre", "l2gre", "nvgre", "vxlan", "nge", "mpls_u", "mpls_2m"},
    {"tunnell3Type", "ip", "ipv6"},
    {"tunnelHwInsert", "software", "hardware"},
    {"badFormat", "2", "7", "200"},
    {"tunnelvlanMode", "random", "specified"},
    {"tunnelvlanTag", "random"},
    {"tunnelL3DP", "4789"},
    {"tunnelIpFragId", "0x9"},
    {"maxBDs", "0", "7", "33"},
    {"randBDs", "true"},
};

const std::vector<std::vector<std::string>> offloads = {{"ipChksumGen", "hardware"},
                                                        {"tcpChksumGen", "hardware"},
                                                        {"tunnelIpChksumGen", "hardware"},
                                                        {"fcoeCrc", "hardware"},
                                                        {"roceCrc", "hardware"}};

std::string some_of(Noise& noise, const std::vector<std::vector<std::string>>& attributes) {
    std::string pairs;
    for (const auto& row : attributes) {
        if (noise.below(row[0] == "l3Type" ? 9 : 2) != 0)
            pairs += row[0] + " " + row[1 + noise.below(static_cast<uint32_t>(row.size() - 1))] + " ";
    }
    return pairs;
}

std::string some_spec(Noise& noise) {
    return "pktCnt 3 randomSeed " + std::to_string(noise.word()) + " " + some_of(noise, choices);
}

// Returns the packet as it would come back from the adapter. A stacking header is marked as such, and sometimes the
// first VLAN tag is removed.
packet looped_back(Noise& noise, const l2_packet_t& sent) {
    const buffer frame = wire_of(sent);
    uint32_t flags = RX_FLAG_L4_XSUM;
    if (sent.tx.flags & (TX_FLAG_TORIX | TX_FLAG_TORIX2)) {
        flags |= sent.tx.flags & TX_FLAG_TORIX ? RX_FLAG_TORIX_HDR_INCLUDED : RX_FLAG_TORIX2_HDR_INCLUDED;
    } else if (formats::is_tpid(formats::be16(frame, 12)) && noise.below(4) != 0) {
        flags |= RX_FLAG_CRC | RX_FLAG_VLAN_EXTRACT | (formats::be16(frame, 14) != 0 ? RX_FLAG_VLAN_TAG : 0u);
    }
    return arrived(frame, flags);
}

TEST(FrameNoise, EveryGoodFrameChecksClean) {
    const Bench bench;
    Noise noise;
    int frames = 0;
    for (int i = 0; i < 1500; ++i) {
        const std::string offloaded = i % 2 ? some_of(noise, offloads) : "", pairs = some_spec(noise) + offloaded;
        l2_spec_t spec = spec_of(pairs);
        for (const packet& sent : l2_main_generate_frames(spec)) {
            ASSERT_LE(sent->pieces.size(), traffic::most_pieces) << pairs;
            ASSERT_EQ(bytes_of(*sent).size(), sent->length) << pairs;
            ASSERT_EQ(verdict(*sent, spec), "") << pairs;
            const bool is_whole = offloaded.empty() && !(sent->tx.flags & TX_FLAG_TUN_ENCAP);
            ASSERT_EQ(is_whole ? verdict(*looped_back(noise, *sent), spec) : "", "") << pairs;
            ++frames;
        }
    }
    EXPECT_GT(frames, 3000);
}

TEST(FrameNoise, ACutFrameNeverPassesAndNoneDoesHarm) {
    const Bench bench;
    Noise noise;
    for (int i = 0; i < 500; ++i) {
        const std::string pairs = some_spec(noise) + "pktCnt 1 pktLenMode fixed crcGen hardware ";
        l2_spec_t spec = spec_of(pairs);
        for (const packet& sent : l2_main_generate_frames(spec)) {
            const packet back = looped_back(noise, *sent);
            for (int byte = 0; byte < 4; ++byte)
                back->pieces[0][noise.below(std::min(back->length, 120u))] = static_cast<uint8_t>(noise.word());
            verdict(*back, spec);
            l2_main_decode_and_dump_pkt(*back);

            const packet cut = looped_back(noise, *sent);
            cut->length = noise.below(cut->length);
            cut->pieces[0] = cut->pieces[0].first(cut->length);
            EXPECT_NE(verdict(*cut, spec), "") << pairs << "cut to " << cut->length;
            l2_main_decode_and_dump_pkt(*cut);
        }
    }
}

TEST(FrameNoise, AnyValueIsTakenOrRefused) {
    const Bench bench;
    Noise noise;
    const char* const values[] = {"",
                                  "-1",
                                  "0",
                                  "41",
                                  "255",
                                  "65535",
                                  "65536",
                                  "4294967295",
                                  "99999999999999999999",
                                  "0x",
                                  "0x-1",
                                  "0xffffffffff",
                                  "0x1:-1",
                                  "increment:4294967295",
                                  "auto:",
                                  "%s%n",
                                  "random"};
    for (int i = 0; i < 500; ++i) {
        l2_spec_t spec = spec_of(some_spec(noise));
        const formats::field_list shown = l2_main_convert_spec_to_list(spec);
        for (int k = 0; k < 30; ++k) {
            const std::string& name =
                k % 2 ? shown.entries[1 + noise.below(static_cast<uint32_t>(shown.entries.size() - 1))].name
                      : choices[noise.below(static_cast<uint32_t>(choices.size()))][0];
            l2_main_set_spec_attr(spec, name.c_str(), values[noise.below(std::size(values))]);
        }
        for (const packet& sent : l2_main_generate_frames(spec)) EXPECT_EQ(verdict(*sent, spec), "") << i;
    }
}

}
