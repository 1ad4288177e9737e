// Checks the two tables of tests for the production line.
#include "formats/text.h"
#include "production/codes.h"
#include "production/nictest.h"
#include <algorithm>
#include <gtest/gtest.h>
#include <set>

using production::test_table;

namespace {

std::vector<nictest_entry_t> tests_of(test_table table) {
    std::vector<nictest_entry_t> all;
    for (const production::test_group& group : production::groups_of(table))
        all.insert(all.end(), group.tests.begin(), group.tests.end());
    return all;
}

// Whether TEXT names the test. Common words such as "Register" don't count, because they are in many names.
bool names(std::string_view text, const char* test) {
    const std::set<std::string_view> common = {"", "BLOCK", "REGISTER", "MEMORY", "LOOPBACK", "TEST"};
    const std::string name = str_to_upper(test), said = str_to_upper(text);
    return std::ranges::any_of(formats::split(name, ' '), [&](std::string_view word) {
        return !common.contains(word) && formats::contains(said, word);
    });
}

}

TEST(Tables, EachChipHasItsTestsByDefault) {
    using namespace production::chip_bits;
    const struct {
        const char* chip;
        uint8_t bit;
        int plain, sysop;
    } chips[] = {{"Nimbra A", NA, 135, 5}, {"Nimbra B", NB, 195, 8}, {"Skarrow", SK, 198, 7},
                 {"Tavik", TV, 0, 10},     {"Quillet", QL, 0, 8},    {"Skarrow2", SK2, 0, 4}};
    for (const auto& [chip, bit, plain, sysop] : chips) {
        const auto runs = [&](const nictest_entry_t& test) { return (test.chips & bit) != 0; };
        EXPECT_EQ(std::ranges::count_if(tests_of(test_table::nictest), runs), plain) << chip;
        EXPECT_EQ(std::ranges::count_if(tests_of(test_table::sysop), runs), sysop) << chip;
    }
}

TEST(Tables, AFailureIsToldByItsOwnCode) {
    const std::set<int> odd_texts = {111, 217, 224, 298, 299, 471};
    std::set<int> taken;
    for (const nictest_entry_t& test : tests_of(test_table::nictest))
        EXPECT_TRUE(taken.insert(test.code).second) << test.name << " has another test's code " << test.code;

    for (const test_table table : {test_table::nictest, test_table::sysop}) {
        for (const nictest_entry_t& test : tests_of(table)) {
            const char* const text = batch_err_text(test.code);
            EXPECT_TRUE(odd_texts.contains(test.code) || names(text, test.name)) << test.name << " is told as " << text;
        }
    }
}
