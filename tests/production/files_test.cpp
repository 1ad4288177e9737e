#include "formats/line_files.h"
#include "formats/mac_files.h"
#include "production/codes.h"
#include <gtest/gtest.h>

using formats::contains;

TEST(Codes, KeepTheirTextsAndNeverEndAsZero) {
    EXPECT_STREQ(batch_err_text(0), "No error ");
    EXPECT_STREQ(batch_err_text(478), "Bad certificate signing tool");
    for (const int code : {-1, 8, 455, 99999}) EXPECT_STREQ(batch_err_text(code), "Unknown error");
    for (const int code : {-256, 256, 331}) EXPECT_EQ(production::code::exit_status(code, 255), 255);
}

TEST(SerialNumbers, AreToldWhatIsWrongWithThem) {
    const std::tuple<std::string (*)(const std::string&), const char*, const char*> cases[] = {
        {sn_check_fmt1, "ABC123B4Z9", ""},
        {sn_check_fmt1, "ABC123B4Z", "len=9 (!=10)\n"},
        {sn_check_fmt1, "aBC123B4Z9", "Not upper case: aBC123B4Z9 vs. ABC123B4Z9\n"},
        {sn_check_fmt1, "ABC123BEZ9", "serial_no=ABC123BEZ9 \n"},
        {sn_check_fmt1, "ABC12XB4Z9", "serial_no=ABC12XB4Z9 \n"},
        {sn_check_fmt2, "8SIOQU567890ABCD5C1X234", ""},
        {sn_check_fmt2, "9S1234567890ABCD5C1X234", "Not start with 8S: 9S1234567890ABCD5C1X234\n"},
        {sn_check_fmt2, "8S1234567890ABCDXC1X234", "Y (17th) code not digit: X\n"},
        {sn_check_fmt2, "8S1234567890ABCD5D1X234", "Incorrect month (18th) code: D\n"},
        {sn_check_fmt2, "8S1234567890ABCD5CQX234", "Incorrect date (19th) code: Q\n"},
        {sn_check_fmt2, "8S1234567890ABCD5C1X23U", "serial number has invalid chars (I, O, Q, U): X23U\n"},
        {sn_check_fmt3, "433551B+2101001234", ""},
        {sn_check_fmt3, "433551F+21010012345", "NULL char expected at 18-th char: (sn_len=19)\n"},
        {sn_check_fmt3, "433551F+2101011234", "Must be '00' after date code at 13-th character: 433551F+2101011234\n"},
        {sn_check_fmt3, "433551F-2101001234", "Incorrect 8-th character '-' (!= '+')\n"},
        {sn_check_fmt4, "0123456789ABCDEF", ""},
        {sn_check_fmt4, "0123456789ABCDE", "Incorrect length: sn_len=15 (max len=18, min len=16)\n"},
    };
    for (const auto& [check, text, complaint] : cases) EXPECT_EQ(check(text), complaint) << text;
}

TEST(KeywordFile, GivesAWholeValueOrNone) {
    const std::tuple<std::string, const char*, const char*> cases[] = {
        {"# note\r\n\r\nserial_number = AB more\r\n", "AB", ""},
        {"serial_number=AB", "", "missing '='"},
        {"serial_number = ", "", "missing SN/VB value"},
        {"serial_number = A\x9BZ", "", "control character"},
        {"number\x1b[2J = AB", "", "Invalid keyword found: number.[2J."},
        {"serial_number = " + std::string(70, 'A'), "", "too long"},
    };
    for (const auto& [text, value, complaint] : cases) {
        unsigned comments;
        std::string messages;
        EXPECT_EQ(batch_read_keyword_file(text, "serial_number", comments, messages), value) << text;
        EXPECT_TRUE(contains(messages, complaint)) << messages;
    }
}

TEST(Description, TellsOfOneDeviceOnly) {
    const auto lines = formats::lines_of_device("dev10 GEN1 cfw=9\n  #dev1 cfw=8\ndev1 GEN2 x4 # not GEN1 cfw=7\r\n"
                                                "dev1 x16 cfw=221. 0.117. 0 BOARD=b -fix\r\n",
                                                1);
    EXPECT_EQ(readdev_get_pcie(lines).speed, "5.0");
    EXPECT_EQ(readdev_get_pcie(lines).width, "PCIE-16");
    EXPECT_EQ(readdev_get_board(lines), "b -fix");
    EXPECT_FALSE(readdev_get_value(lines, "qba"));

    const std::string_view version = readdev_get_value(lines, "cfw").value();
    EXPECT_TRUE(formats::begins_with_value(version, "221. 0.117. 0\n"));
    for (const char* const other : {"", "22", "221. 0.117. 01"})
        EXPECT_FALSE(formats::begins_with_value(version, other));
}

TEST(Range, IsReadOnlyWhereItsStartIsCertain) {
    const std::string head = " # mac_addr_end = 2\r\nmac_addr_pref = 001018\r\nmac_addr_end = 12\r\nmac_addr_start =";
    for (const char* const start : {" x\n", " 1000010\n", "000010\n", " 0000", " 10\nmac_addr_start = 0\n", ""})
        EXPECT_FALSE(tcl_al_read_fmac(head + start)) << start;

    fmac_range_t range = tcl_al_read_fmac(head + " 000010").value();
    std::string mac;
    EXPECT_EQ(tcl_al_get_fmac(range, 1, mac), 0);
    EXPECT_EQ(tcl_al_get_fmac(range, 2, mac), -1);
    EXPECT_EQ(tcl_al_get_fmac(range, 1, mac), 0);
    EXPECT_EQ(mac, "00:10:18:00:00:11");
    EXPECT_EQ(tcl_al_get_fmac(range, 1, mac), -1);
}

TEST(Profile, IsRefusedWhereItIsIncompleteOrSharesAnAddress) {
    const std::string head = "version = 1.0\nentries = 2\nordinal = 0\nmac_type = primary\nincrement = 0\n",
                      second = "ordinal = 0 # the second of both entries\nmac_type = BMC\n";
    const std::pair<std::string, const char*> cases[] = {
        {"", "Missing version or entries"},
        {"version = 2.0", "Unexpected version number, got 2.0"},
        {head + "stride = 2\n", "Entry 1 not completely"},
        {head + "\x1b[2J = 1\n", "Unknown line: .[2J"},
        {head + second + "increment = 1\n", "Last entry (2) not completely"},
        {head + second + "ordinal = 1\n", "(ordinal): Bad record idx 2 (outside the range 0-1)"},
        {head + second + "increment = 2\nstride = 2\n", "next board"},
        {head + second + "increment = 0\nstride = 2\n", "used twice"},
    };
    for (const auto& [text, complaint] : cases) {
        std::string messages;
        EXPECT_FALSE(parse_profile_file(text, "p", messages)) << text;
        EXPECT_TRUE(contains(messages, complaint)) << messages;
    }
}
