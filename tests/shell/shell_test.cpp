// Tests the line editor and the pager of the console, and the loader of the embedded scripts.
#include "fake_host.h"
#include "shell/console/console.h"
#include "shell/console/editor.h"
#include "shell/console/loop.h"
#include "shell/embedded/scripts.h"
#include "shell/interp.h"
#include "shell/print.h"
#include "shell/util.h"
#include <algorithm>
#include <gtest/gtest.h>

namespace {

struct Shell : testing::Test {
    FakeHost fake;
    static inline Tcl_Interp* interp = nullptr;

    Shell() {
        if (!interp) {
            interp = shell::create_interpreter("test");
            EXPECT_EQ(shell::init_interpreter(interp), TCL_OK) << Tcl_GetStringResult(interp);
        }
        fake.console.is_keyboard = fake.console.is_screen = true;
    }

    void type(std::initializer_list<int> keys) { fake.console.keys.assign(keys); }

    std::string read(size_t size = 4096) {
        std::string buffer(size, 0);
        buffer.resize(tcl_io_read(buffer));
        return buffer;
    }

    void record(const std::string& text) { EXPECT_EQ(shell::record_and_eval(interp, text + "\n"), TCL_OK); }
};

TEST_F(Shell, EditsInsideTheLine) {
    struct {
        std::initializer_list<int> keys;
        const char* line;
    } cases[] = {
        {{'a', 'b', key_left, 'c', '\r'}, "acb\n"},
        {{'a', 'b', 'c', key_home, key_delete, '\r'}, "bc\n"},
        {{'1', '\t', '5', '\r'}, "1 5\n"},
        {{'a', 0, 'b', '\r'}, "ab\n"},
        {{'a', 'b', key_home, key_right, key_backspace, key_end, 'c', '\r'}, "bc\n"},
        {{key_left, key_delete, key_backspace, 'x', key_escape, 'y', '\r'}, "y\n"},
        {{0xC3, 0xA9, 'x', key_left, key_backspace, '\r'}, "x\n"},  // Backspace deletes both bytes of a letter
        {{0xA9, key_left, 0xE9, key_home, 0xFF, 'x', '\r'}, "x\n"}, // incomplete letters are ignored
    };
    for (auto& [keys, line] : cases) {
        type(keys);
        EXPECT_EQ(read(), line);
    }
}

TEST_F(Shell, RecallsWholeCommandsFromTheHistory) {
    std::string first = "set a " + std::string(300, 'x');
    record(first);
    record("set b 2");
    record("set b 2"); // a repeated line is recorded only once
    type({key_up, key_up, '\r'});
    EXPECT_EQ(read(), first + "\n");
    type({key_up, key_up, key_down, '\r'});
    EXPECT_EQ(read(), "set b 2\n");
    type({'x', 'y', key_f3, key_f3, '\r'});
    EXPECT_EQ(read(), "set b 2\n");
    type({key_up, key_escape, 's', 'e', key_f1, key_f1, '\r'});
    EXPECT_EQ(read(), "set \n");
    record("# \u00e9");
    type({'#', ' ', key_f1, '\r'});
    EXPECT_EQ(read(), "# \u00e9\n");

    record("set c {\n}");
    fake.console.written.clear();
    type({key_up, '\r'});
    EXPECT_EQ(read(), "set c {\n}\n");
    EXPECT_EQ(fake.console.written, "set c { }\n"); // on one line, so that the cursor can reach all of it

    const std::string long_command = "set d {" + std::string(100'000, 'x') + "}";
    record(long_command);
    type({key_up, '\r'});
    EXPECT_EQ(Tcl_Eval(interp, "gets stdin"), TCL_OK);
    EXPECT_EQ(Tcl_GetStringResult(interp), long_command);
}

TEST_F(Shell, HandsOutBytesOfAPipeAsTheyAre) {
    fake.console.is_keyboard = false;
    type({'a', key_up, '\b', '\n', 'b'});
    EXPECT_EQ(read(), "a\x14\b\n");
    EXPECT_EQ(read(), "b");
    EXPECT_EQ(read(), "");
    EXPECT_EQ(fake.console.written, "");
}

std::string lines(int count) {
    std::string text;
    for (int i = 1; i <= count; i++) text += std::to_string(i) + "\n";
    return text;
}

TEST_F(Shell, PagesOneLongOutputOnly) {
    constexpr std::string_view more = "more..., 'q' to quit";
    fake.console.answers = {' ', 'q'};
    shell::print(lines(60));
    EXPECT_EQ(fake.console.written,
              lines(24) + std::string(more) + "\n" + lines(48).substr(lines(24).size()) + std::string(more) + "\n");

    fake.console.written.clear();
    fake.console.answers = {'q'};
    shell::print(lines(5000)); // the pager gets this text in several parts
    EXPECT_EQ(fake.console.written, lines(24) + std::string(more) + "\n");

    fake.console.written.clear();
    for (int i = 0; i < 60; i++) shell::print("x\n");
    EXPECT_EQ(fake.console.written.find(more), std::string::npos);

    fake.console.written.clear();
    fake.console.is_screen = false;
    shell::print(lines(60));
    EXPECT_EQ(fake.console.written, lines(60));
}

TEST_F(Shell, PagesAgainWhenNobodyHoldsThePausesOff) {
    fake.console.answers = {'q'};
    {
        const shell::without_pauses in_one_go;
        shell::print(lines(30));
    }
    shell::print(lines(30));
    EXPECT_EQ(fake.console.written, lines(30) + lines(24) + "more..., 'q' to quit\n");
}

TEST_F(Shell, QuittingThePagerEndsThatOutputOnly) {
    fake.console.answers = {'q'};
    shell::print(lines(60));
    fake.console.written.clear();
    Tcl_Eval(interp, "chan puts next");
    EXPECT_EQ(fake.console.written, "next\n");
}

TEST_F(Shell, DoesNotPauseIfTheNextCommandIsTyped) {
    type({'a', '\r', '#', 'b', '\r'});
    Tcl_Eval(interp, "gets stdin");
    shell::print(lines(60));
    EXPECT_EQ(read(), "#b\n");
}

TEST_F(Shell, DropsTheWholeCommandOfALongLine) {
    const std::string typed = "if 0 {\n#" + std::string(1024, 'x') + "\nputs guarded\n}\nputs next\n";
    fake.console.is_keyboard = false;
    fake.console.keys.assign(typed.begin(), typed.end());
    shell::interactive_loop(interp);
    EXPECT_EQ(fake.console.written, "Command is too long! please truncate into two commands.\nnext\n");
}

TEST_F(Shell, HidesTheNamesOfVariablesOnly) {
    const char* const cases[][2] = {
        {"set missing", "can't read: no such variable"},
        {"error {can't read \"fw.bin\": bad checksum}", "can't read \"fw.bin\": bad checksum"},
        {"array set table {}; set table(x)", "can't read: no such element in array"},
        {"set table 1", "can't set: variable is array"},
        {"unset table(x)", "can't unset: no such element in array"},
    };
    for (const auto [script, text] : cases) {
        EXPECT_EQ(Tcl_Eval(interp, script), TCL_ERROR);
        EXPECT_EQ(shell::error_text(interp), text);
    }
}

TEST_F(Shell, PrintsMessagesOfTheLevelAsData) {
    EXPECT_EQ(msg_printf(no_colour, print_inform, "hidden"), 0);
    msg_set_print_level(print_verbose);
    EXPECT_EQ(msg_printf(no_colour, 0xFFFFFF04, "%s", "100%d"), 5);
    msg_set_print_level(print_error);
    EXPECT_EQ(fake.console.written, "100%d");
}

TEST_F(Shell, ReportsABrokenScriptAndLoadsTheRest) {
    const shell::embedded scripts[] = {
        {"good.tcl", "set ::first 1\nreturn\nset ::first 2"},
        {"data.tcl", ""},
        {"bad.tcl", "set ::part 1\nno_such_command"},
        {"last.tcl", "set ::last [info script]"},
    };
    tcl_al_load_scripts(interp, scripts, [](Tcl_Interp* tcl, std::string_view name) {
        shell::set(tcl, "::data", "name", name);
        return true;
    });
    EXPECT_EQ(fake.console.written, "invalid command name \"no_such_command\"\n    (file \"bad.tcl\" line 2)\n");
    EXPECT_STREQ(Tcl_GetVar(interp, "::first", 0), "1");
    EXPECT_STREQ(Tcl_GetVar(interp, "::part", 0), "1");
    EXPECT_STREQ(Tcl_GetVar(interp, "::last", 0), "last.tcl");
    EXPECT_EQ(shell::get(interp, "::data", "name"), "data.tcl");
}

TEST_F(Shell, ShowsIntegersInTheirFormat) {
    const char* texts[] = {"4660", "0x1234", "4660", "0x1234", "0x34", "52", "52"};
    Tcl_Obj* value = Tcl_NewIntObj(0x1234);
    for (int format = 0; format < 7; format++) { // format 6 doesn't exist
        Tcl_SetIntObjFormat(value, format);
        EXPECT_STREQ(Tcl_GetString(value), texts[format]);
    }
    int number;
    EXPECT_EQ(Tcl_GetIntFromObj(nullptr, value, &number), TCL_OK);
    EXPECT_EQ(number, 0x1234);
    Tcl_DecrRefCount(value);
    value = shell::hex(0xffffffff);
    EXPECT_STREQ(Tcl_GetString(value), "0xffffffff");
    Tcl_DecrRefCount(value);
}

TEST_F(Shell, ReadsNumbers) {
    struct {
        const char* text;
        int base;
        int64_t value; // -1: none
    } cases[] = {{"0x1F", 0, 31}, {" +12", 0, 12}, {"1f", 16, 31}, {"12a", 0, -1},   {"-", 0, -1},
                 {"", 0, -1},     {"0x", 16, -1},  {"12", 8, -1},  {"0x12", 10, -1}, {"99999999999999999999", 0, -1}};
    for (auto& [text, base, value] : cases) {
        uint64_t number = 0;
        EXPECT_EQ(str_to_u64(text, base, &number), value < 0) << text;
        EXPECT_EQ(number, static_cast<uint64_t>(std::max<int64_t>(value, 0))) << text;
    }
    EXPECT_EQ(parse_num_list("1,,0x10,010,x", ',', 9), (std::vector<uint32_t>{1, 16, 8}));

    constexpr std::string_view names[] = {"ring", "group"};
    int number;
    EXPECT_EQ(find_str_in_table(names, "group12", &number), 1);
    EXPECT_EQ(number, 12);
    EXPECT_EQ(find_str_in_table(names, "ring-1", &number), 0);
    EXPECT_EQ(number, -1);
    EXPECT_EQ(find_str_in_table(names, "group12"), -1);
}

int polls = 0;

TEST_F(Shell, PollsBeforeEveryCommandWhileAsked) {
    Tcl_Eval(interp, "proc nothing {} {}; proc three {} {nothing; nothing; nothing}; three");
    shell::set_background_poll([] { polls++; });
    Tcl_Eval(interp, "three");
    EXPECT_EQ(polls, 4);
    shell::set_background_poll(nullptr);
    Tcl_Eval(interp, "three");
    EXPECT_EQ(polls, 4);
}

}
