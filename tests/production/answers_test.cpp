// A Tcl command of a test or of a production run has succeeded only if it returns 0. The tool's own scripts always
// return a number, so these tests replace them by scripts that don't.
#include "bench.h"
#include "device/commands.h"
#include "production/batch.h"
#include "production/console.h"
#include "production/nictest.h"
#include <gtest/gtest.h>

namespace {

// The body of a Tcl command, and whether its result counts as success.
constexpr std::pair<const char*, bool> scripts[] = {
    {"return 0", true}, {"return passed", false}, {"return", false}, {"error 0", false}};

Tcl_Interp* with_one_nimbra(Bench& bench) {
    bench.device();
    Tcl_Interp* const interp = shell::interpreter();
    shell::run(interp, {"proc", "device", "args", ""});
    shell::run(interp, {"array", "set", "::current", "DID 0x16D7 CHIP_CFG NJB_A"});
    return interp;
}

}

TEST(Answers, ATestPassesOnlyWithItsNumber) {
    Bench bench;
    bench.device();
    Tcl_Interp* const interp = shell::interpreter();
    production::test_matrix chosen;
    chosen.at({'A', 4}) = production::choice::on;
    shell::run(interp, {"proc", "fwutil", "args", ""});

    for (const auto& [body, passes] : scripts) {
        production::test_counts counts;
        shell::run(interp, {"proc", "regtest", "args", body});
        EXPECT_EQ(nictest_run(interp, chosen, {production::test_table::nictest}, counts), passes ? 0 : 103) << body;
    }
}

TEST(Answers, AndSoDoesTheFrontEnd) {
    Bench bench;
    char program[] = "tdwxmt";
    char* const line[] = {program};

    reprog_mode = true;
    for (const auto& [body, passes] : scripts) {
        shell::run(shell::interpreter(), {"proc", "tdwxbwr", "args", body});
        EXPECT_EQ(start_batch_mode(shell::interpreter(), line).code, passes ? 0 : 45) << body;
    }
    reprog_mode = false;
}

TEST(Answers, AnOptionThatTheTestsLackIsToldApart) {
    Bench bench;
    nictest_option_error("-brief");
    nictest_option_error("-long");
    EXPECT_TRUE(bench.console.written.ends_with("option -brief; please check usage.\nuse nictest -help.\n"
                                                "You have typed a non-existing option; please check usage.\n"));
}

TEST(Answers, AnAddressThatWentIntoTheFruStaysOutOfTheNvram) {
    Bench bench;
    Tcl_Interp* const interp = with_one_nimbra(bench);
    shell::run(interp, {"proc", "is_4port_mode", "", "return 0"});
    shell::run(interp, {"proc", "fru", "args", "set ::given $args; return PASS"});

    production::words words = production::split_words("tdwxmt -fru program a b -mac 001122334455 -autom");
    std::vector<char*> line;
    for (std::string& word : words) line.push_back(word.data());
    EXPECT_EQ(start_batch_mode(interp, line).code, 0);
    EXPECT_STREQ(Tcl_GetVar(interp, "given", TCL_GLOBAL_ONLY), "program a b 00:11:22:33:44:55");
    EXPECT_EQ(bench.console.written.find("Programming MAC"), std::string::npos);
}

// If the changes were undone after the swap, the settings of the old board would be written into the new one.
TEST(Answers, ChangesAreUndoneBeforeTheBoardIsSwapped) {
    Bench bench;
    Tcl_Interp* const interp = with_one_nimbra(bench);
    shell::run(interp, {"namespace", "eval", "_ts", "proc end {} { puts {changes are undone} }"});
    bench.console.keys = {'e', 'x', 'i', 't', '\n'};

    char program[] = "tdwxmt", series[] = "-sysop", no_tests[] = "-none";
    char* const line[] = {program, series, no_tests};
    start_batch_mode(interp, line);
    EXPECT_LT(bench.console.written.find("changes are undone"), bench.console.written.find("or type \"exit\""));
}

TEST(Answers, ARunFailsWhenThePortsCantBeCounted) {
    Bench bench;
    Tcl_Interp* const interp = with_one_nimbra(bench);
    shell::run(interp, {"proc", "is_4port_mode", "", "error unknown"});

    char program[] = "tdwxmt", no_tests[] = "-none";
    char* const line[] = {program, no_tests};
    EXPECT_EQ(start_batch_mode(interp, line).code, 59);
    EXPECT_NE(bench.console.written.find("Can not check if 4 port mode \n"), std::string::npos);
}
