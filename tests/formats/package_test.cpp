#include "formats/nvram/version.h"
#include <gtest/gtest.h>

using namespace formats;
using namespace std::string_literals;

namespace {

// Returns SIZE zeros, with the given texts at the given offsets.
std::string image(size_t size, std::initializer_list<std::pair<size_t, std::string>> parts) {
    std::string data(size, '\0');
    for (const auto& [offset, text] : parts) data.replace(offset, text.size(), text);
    return data;
}

std::string trailer(char format, const std::string& version) {
    return image(32, {{2, {format, static_cast<char>(version.size())}}, {4, version}, {22, "\x20\0Trlr"s}});
}

std::string rom(char code_type, const std::string& revision, char last) {
    return image(512, {{0, "\x55\xAA"},
                       {8, "\x80"},
                       {24, "\x20"},
                       {32, "PCIR"},
                       {48, "\1"},
                       {50, revision},
                       {52, {code_type, last}},
                       {0x80 + 28, "\3\2\1\1"}});
}

}

TEST(Package, EachLengthIsChecked) {
    const auto file = [](const std::string& manifest) { return "PKG0\0\0\0\0\x0C\0\0\0"s + manifest; };
    const auto manifest = [](char length, char count, char descriptor, char entry) {
        return image(20, {{0, "Man0"}, {4, {length}}, {8, {count}}, {12, {descriptor}}, {16, {entry}}});
    };
    const std::pair<std::string, pkg_status> cases[] = {
        {"PKG0", pkg_short_file},
        {std::string(12, 'x'), pkg_no_magic},
        {"PKG0\0\0\0\0\x0D\0\0\0"s, pkg_bad_header},
        {"PKG0\4\0\0\0\x0C\0\0\0"s, pkg_bad_header},
        {file(""), pkg_manifest_outside},
        {file(std::string(20, 'x')), pkg_no_magic},
        {file(manifest(21, 0, 0, 0)), pkg_manifest_outside},
        {file(manifest(20, 2, 1, 24) + image(49, {})), pkg_manifest_outside},
        {file(manifest(20, 2, 1, 24) + image(50, {})), pkg_ok},
        // Two bytes of data at offset 56, but the file has only 57 bytes.
        {file(manifest(20, 1, 1, 24) + image(25, {{9, "\x38"}, {17, "\2"}})), pkg_manifest_outside},
    };
    for (const auto& [content, status] : cases) {
        std::vector<pkg_manifest_item_t> items;
        EXPECT_EQ(pkg_get_items(bytes_in(content), items), status) << testing::PrintToString(content);
    }
}

TEST(Package, APropertyKeepsItsPlaceWhileItFits) {
    std::array<uint8_t, 16> stream{};
    pkg_tlv_set(stream, pkg_property::version, bytes_in("1.0"));
    pkg_tlv_set(stream, pkg_property::description, bytes_in("d"));
    EXPECT_EQ(pkg_tlv_set(stream, pkg_property::version, bytes_in("2")), 3);
    EXPECT_EQ(text_in(stream), image(16, {{0, "\x09\3\0002\0\0\1\1\0d"s}}));

    const std::string moved = image(16, {{0, "\1\1\0d\x09\4\0003.10"s}});
    EXPECT_EQ(pkg_tlv_set(stream, pkg_property::version, bytes_in("3.10")), 4);
    EXPECT_EQ(text_in(stream), moved);
    EXPECT_EQ(pkg_tlv_set(stream, pkg_property::version, bytes_in("0123456789")), pkg_no_room);
    EXPECT_EQ(pkg_tlv_set(stream, pkg_property::tool, bytes_in("abc")), pkg_no_room);
    EXPECT_EQ(text_in(stream), moved);
}

TEST(Package, TheLogKeepsItsNewestLines) {
    std::array<uint8_t, 32> stream{};
    pkg_tlv_set(stream, pkg_property::description, bytes_in("a\tb"));
    pkg_tlv_set(stream, pkg_property::created_on, bytes_in("then"));
    pkg_tlv_set(stream, pkg_property::date, bytes_in("now"));
    EXPECT_EQ(package_log_line(stream, 86400 + 61, 2, 0x11), "1970-01-02 00:01:01Z\ta.b\tN/A\tnow\tN/A\t2\t11\n");
    const log_lines lines = package_log_lines(bytes_in("one\ntwo\nthree\n\xFF\xFF"));
    EXPECT_EQ(text_in(package_log_of("mark\n", lines, 15)), "mark\nthree\n\0"s);
    EXPECT_EQ(text_in(package_log_of("", lines, 14)), "two\nthree\n\0\0"s);
    EXPECT_EQ(text_in(package_log_of("", {"0123456\n"}, 4)),
              "0123456\n\0\0\0\0"s); // without the NUL, an older text in the flash would follow
}

TEST(Package, AnUnfinishedMarkIsOnlyTakenWhole) {
    const std::string mark = unfinished_mark({}, " -keep_mac=0,1:2 -keep_vpd=01ff");
    EXPECT_EQ(stored_in_mark(mark, "-keep_mac"), "0,1:2");
    EXPECT_EQ(stored_in_mark(mark, "-keep_vpd"), "01ff");
    EXPECT_EQ(stored_in_mark(mark, "-keep"), std::nullopt);
    EXPECT_EQ(stored_in_mark(unfinished_mark({}, " -keep_mac"), "-keep_mac"), std::nullopt);
    for (size_t i = 0; i < mark.size(); ++i) {
        std::string damaged = mark;
        damaged[i] ^= 1;
        EXPECT_EQ(stored_in_mark(damaged, "-keep_mac"), std::nullopt) << i;
    }
}

TEST(Package, EachKindOfImageTellsItsVersion) {
    const std::string firmware = image(28, {{8, "name"}, {24, "\4\3\2\1"}});
    const std::string extended = image(80, {{4, "\x10"}, {20, "\x20"}, {38, "\1\1\2\0\3\0\4\0long"s}});
    const std::string log = "a\tb\tc\td\te\tf\ng\th\ti\n\0\xFF"s;
    const std::string chain = rom(0, "\x83\x12", 0) + rom(3, "\x05\x34", '\x80');
    const std::string rom_trailer = trailer(2, "\0\1\0\2\0\3\1\0\0\5\0\6\0\7\0\x08"s);
    const struct {
        uint16_t type;
        std::string data;
        int kind;
        std::string expected; // the text, or the number of the error
        uint16_t flags = 0;
    } cases[] = {
        {4, firmware, 0, "1.2.3.4"},
        {66, firmware, 1, "name"},
        {4, firmware, 2, "-62"},
        {4, firmware.substr(1), 0, "-10"},
        {18, extended, 0, "257.2.3.4"},
        {18, extended, 1, "long"},
        {18, image(28, {{4, "\x10"}, {20, "\x1B"}}), 0, "-10"},
        {62, image(60, {{56, "\4\3\2\1"}}), 0, "1.2.3.4"},
        {1, log, 0, "i"},
        {1, log, 2, "f"},
        {1, "a\tb\n", 0, "-88"},
        {22, image(20, {{4, "\x10"}, {9, "\1\2\3"}, {16, "text"}}), 0, "1.2.3.0"},
        {22, image(20, {{4, "\x10"}, {9, "\1\2\3"}, {16, "text"}}), 1, "text"},
        {19, image(19, {{8, "1.2.3"}, {16, "\1\2\3"}}), 1, "1.2.3.0"},
        {19, trailer(1, "\7\0\x08\0"s), 0, "7.8", nvm_attr_trailer},
        {7, trailer(2, "\xAB\1"), 0, "0xAB01"},
        {7, trailer(9, "\xAB"), 0, "??AB"},
        {7, image(32, {}), 0, "-88"},
        {6, chain, 0, "257.2.3.0"},
        {6, chain, 1, "PXE:17.2.3.0, EFI:3.4.5.0"},
        {6, chain + rom_trailer, 0, "1.2.3.256"},
        {6, rom(1, "\2\1", 0) + rom_trailer, 1, "PXE:1.2.3.256,EFI:5.6.7.8,FCODE:1.2"},
    };
    for (const auto& c : cases) {
        std::string text;
        const pkg_status status = pkg_get_item_version_string(c.type, bytes_in(c.data), c.kind, c.flags, text);
        EXPECT_EQ(status == pkg_ok ? text : std::to_string(status), c.expected) << c.type << " " << c.kind;
    }
}
