#include "formats/nvram/modules.h"
#include "formats/nvram/vpd_text.h"
#include <gtest/gtest.h>
#include <numeric>

using namespace formats;
using namespace std::string_literals;

namespace {

// Returns a fixed block with the product name "n" and these keywords. FIRST is the offset at which the calculation of
// its checksum begins.
std::string block_with(const std::string& keywords, long first = 0) {
    std::string block = "\x82\x01\0n\x90\x78\0"s + keywords + "RV\x01";
    block += static_cast<char>(-std::accumulate(block.begin() + first, block.end(), 0));
    block.resize(128);
    return block;
}

std::string complaint_about(const std::string& text, decltype(vpd_text_to_image) read) {
    std::string complaints;
    return read(text, complaints).empty() ? complaints : "none";
}

}

TEST(VpdBlock, ComesBackAsItWasBuilt) {
    const auto block = dg_vpd_build_image({"eleven long", "pn", "ec", "sn", "mn", "lost", "v0"});
    ASSERT_EQ(block.size(), 256u);
    EXPECT_EQ(text_in(block).substr(0, 23), "\x82\x0C\0eleven long\0\x90\x6D\0PN\x02pn"s);
    EXPECT_EQ(block[127], 0x78);

    vpd_info_t info;
    std::string complaints;
    EXPECT_TRUE(dg_parse_vpd(info, block, complaints));
    EXPECT_EQ(info.part_number + info.ec_number + info.serial_number + info.manufacturing_id + info.asset_tag + info.v0,
              "pnecsnmnv0");
}

TEST(VpdBlock, TellsWhatItMadeOfOddOnes) {
    const struct {
        std::string block;
        bool sound;
        const char *part, *serial, *complaint;
    } cases[] = {
        {block_with("SN\x01s", 4), true, "", "s", ""},
        {block_with("PN\x14" + std::string(20, 'p') + "SN\x01s"), true, "pppppppppppppppp", "s", "found 20 instead"},
        {block_with("SN\x01s", 1), false, "CVN960021A1", "0123456789", "Invalid checksum in RV field"},
        {block_with("YA\x01y"), false, "CVN960021A1", "0123456789", "unknow field YA found"},
        {block_with("SN\x76s\0"s), false, "", "s", "No RV field found"}, // the length was only partly written
        {"\x82\x02" + block_with("SN\x01s").substr(2), false, "", "", ""},
        {"\x82\x7F" + block_with("SN\x01s").substr(2), false, "", "", "No valid VPD header found"},
        {std::string(256, '\xFF'), true, "", "", "No valid VPD header found"},
    };
    for (const auto& c : cases) {
        vpd_info_t info;
        std::string complaints;
        EXPECT_EQ(dg_parse_vpd(info, bytes_in(c.block), complaints), c.sound) << c.complaint;
        EXPECT_EQ(info.part_number, c.part);
        EXPECT_EQ(info.serial_number, c.serial);
        EXPECT_NE(complaints.find(c.complaint), std::string::npos) << complaints;
    }
}

TEST(VpdItem, KeepsTheWritableFields) {
    const auto item_with = [](const std::string& serial) {
        const std::string keyword = "SN" + std::string(1, static_cast<char>(serial.size())) + serial;
        std::string area = "\x82\1\0n\x90"s + static_cast<char>(keyword.size() + 5) + '\0' + keyword + "RV\2";
        area += static_cast<char>(-std::accumulate(area.begin(), area.end(), 0));
        return "\1\0\0\0"s + area + "\0\x91\x0C\0YL\4rackRW\2\0\0\x78"s;
    };
    std::string complaints;
    vpd_table_t table;
    ASSERT_TRUE(read_vpd_item(table, bytes_in(item_with("old")), complaints)) << complaints;
    table.find("SN")->data = "newer";
    const std::string expected = item_with("newer");
    EXPECT_EQ(text_in(create_vpd_image(table, expected.size() - 4, 1, complaints)), expected) << complaints;

    const std::string lines = vpd_table_to_text(table);
    EXPECT_FALSE(vpd_text_to_image(lines, complaints).empty()) << complaints << lines;
}

TEST(VpdText, LeavesOutWhatAFileCantContain) {
    std::string complaints;
    const std::string longest(240, 'x'), binary(81, '\1');
    const vpd_table_t table{
        "n", {{"V1", longest}, {"V2", binary}, {"V3", longest}, {"V4", longest}, {"CP", "x"}, {"SN", "1"}}, {}};
    vpd_table_t restored;
    const std::string lines = vpd_table_to_text(table);
    ASSERT_TRUE(read_vpd_item(restored, vpd_text_to_image(lines, complaints), complaints)) << complaints << lines;
    EXPECT_TRUE(restored.find("V1") && restored.find("V3") && restored.find("SN"));
    for (const char* left_out : {"\n# V2", "\n# V4", "\n# CP"}) EXPECT_NE(lines.find(left_out), lines.npos) << lines;
}

TEST(VpdText, BecomesAnItem) {
    std::string complaints;
    const auto item =
        vpd_text_to_image("# a, b\nSN = Text, \"before any region\"\n[Revision = 1]\r\n[REGION = VPD-R, 36]\n"
                          "product name = text, \"n\"\nEC = Text, \" REVISION,A \"\nV1 = Binary, \"01 00 ff\"",
                          complaints);
    std::string expected = "\x82\x01\0n\x90\x1C\0EC\x0AREVISION,AV1\x03\x01\0\xFFRV\x06"s;
    expected += static_cast<char>(-std::accumulate(expected.begin(), expected.end(), 0));
    EXPECT_EQ(text_in(item), "\x01\0\0\0"s + expected + "\0\0\0\0\0\x78"s) << complaints;
}

TEST(VpdText, SaysWhatIsWrong) {
    const std::string head = "[REVISION = 1]\n[REGION = VPD-R, 32]\n", name = "PRODUCT NAME = Text, \"n\"\n";
    const std::pair<std::string, const char*> cases[] = {
        {"", "either empty or doesn't include"},
        {"[REVISION = 2]", "not as expected version 1"},
        {"[REGION = VPD-R, -4]", "size invalid"},
        {"[REGION = VPD-R, 130]", "multiple of 4"},
        {"[REGION = VPD-R, 516]", "maximum allowed size 512"},
        {"[REGION = VPD-X, 8]", "Unknown region title"},
        {"[REGION = VPD-W, 8]\nSN = Text, \"s\"", "VPD-W fields are not supported"},
        {head + "SN = Text, s", "in line [SN]"},
        {head + "ZZ = Text, \"s\"", "field name ZZ is incorrect"},
        {head + "Z\rPASS = Text, \"s\"", "field name Z.PASS is incorrect"},
        {head + "VERSION = Text, \"s\"", "(VERSION) string length is longer than 2"},
        {head + "SN = Word, \"s\"", "should be Text or Binary"},
        {head + "SN = Text, \"\"", "field data is empty"},
        {head + "SN = Text, \"" + std::string(241, 's') + "\"", "longer than 240"},
        {head + "YB = Binary, \"1 x\"", "hexadecimal bytes"},
        {head + "SN = Text, \"s\"", "Missing Product Name"},
        {head + name + "SN = Text, \"" + std::string(19, 's') + "\"",
         "required (33) is less than declared size in file (32)"},
        {head + name + "SN = Text, \"" + std::string(18, 's') + "\"", "vpd_table_size is too small"},
        {"[REGION = VPD-R, 512]\n" + name + "SN = Text, \"s\"", "RV TAG exceeds 255"},
    };
    for (const auto& [text, expected] : cases) {
        const std::string complaint = complaint_about(text, vpd_text_to_image);
        EXPECT_NE(complaint.find(expected), std::string::npos) << text << ": " << complaint;
    }
}

TEST(VpdText, PatchesOnlyKeywordsThatAreThere) {
    vpd_table_t table{"n", {{"SN", "old"}, {"PN", "old"}, {"EC", "old"}, {"V0", "old"}}};
    EXPECT_TRUE(
        patch_vpd_table(table, "R.SN = \"ABC\"\nZZ = \"z\"\nPN = Text,\"p\"\nR.EC = Text,\"e\"\n\0V0 = \"v\""s));
    ASSERT_EQ(table.tags.size(), 4u);
    EXPECT_EQ(table.tags[0].data + table.tags[1].data + table.tags[2].data + table.tags[3].data, "ABCpeold");
    EXPECT_FALSE(patch_vpd_table(table, "SN = \"" + std::string(241, 's') + "\""));
}

TEST(ModuleList, BecomesATable) {
    std::string complaints;
    const auto table =
        tcl_al_read_fmodules("a, 1-2-3, early\nrevision = 1\n# a, b\nAcme ,00-10-AB, QSFP-X1\r\n*, *, *", complaints);
    EXPECT_EQ(text_in(table), "\1\0\0\0\2\0\0\0"
                              "\7\0\0\0Acme            \x00\x10\xAB\0QSFP-X1         "
                              "\0\0\0\0*               \0\0\0\0*               "s);
    EXPECT_EQ(tcl_al_read_fmodules("a, 1-2-3, b", complaints), std::vector<uint8_t>(8));
}

TEST(ModuleList, SaysWhatIsWrong) {
    std::string full = "revision = 1\n";
    for (int i = 0; i < 32; ++i) full += "a, *, b\n";
    const std::pair<std::string, const char*> cases[] = {
        {full, "none"},
        {full + "a, *, b", "exceeded number"},
        {"revision = 2", "revision is not supported"},
        {"revision = 1\na\r, b", "in line [a., b]"},
        {"revision = 1\n12345678901234567, *, b", "vendor_name string length is longer than 16"},
        {"revision = 1\na, *, 12345678901234567", "vendor_pn string length is longer than 16"},
        {"revision = 1\na, 1-2-100, b", "vendor_oui incorrect format"},
    };
    for (const auto& [text, expected] : cases)
        EXPECT_NE(complaint_about(text, tcl_al_read_fmodules).find(expected), std::string::npos) << text;
}
