#include "device/current.h"
#include "device/device.h"
#include "host/host.h"
#include "host/time.h"
#include "host/trace.h"
#include "port/macro.h"
#include "production/codes.h"
#include "production/console.h"
#include "production/nictest.h"
#include "shell/console/console.h"
#include "shell/console/log.h"
#include "shell/interp.h"
#include "shell/yield.h"
#include <algorithm>
#include <cinttypes>

using namespace production;

namespace {

constexpr int passed = 0, skipped = -1, failed = 1, no_answer_of_operator = 2;
constexpr size_t head_width = 50;

// While this variable exists, the test scripts write their remarks into it. Otherwise the remarks would be printed in
// the middle of the test's line.
constexpr char remarks_variable[] = "::_ts::remarks";

struct result {
    int answer = skipped;
    uint64_t ms = 0;
    std::string remarks, messages;
};

// Shows a blinking "Running.." at the end of the test's line, for people who wait.
class running_banner {
public:
    running_banner() {
        if (host::current().console.screen()) dg_yield_register(blink, this, "nictest", 0, &handle);
    }
    ~running_banner() {
        if (shown) blink(this);
        if (handle) dg_yield_deregister(handle);
    }

private:
    static int blink(void* banner) {
        bool& shown = static_cast<running_banner*>(banner)->shown;
        shown = !shown;
        host::current().console.save_cursor();
        tcl_io_puts((shown ? "Running.." : "         ") + std::string(9, '\b'));
        host::current().console.restore_cursor();
        return 0;
    }

    dg_yield_rec_t* handle = nullptr;
    bool shown = false;
};

// Collects the messages of commands and of the driver during a test. Otherwise they would be printed in the middle of
// the test's line.
class held_messages {
public:
    held_messages() { text.clear(); }
    ~held_messages() {
        shell::set_message_output(usual_messages);
        host::set_trace_output(usual_traces);
    }

    static inline std::string text;

private:
    static void hold(std::string_view message) { text += message; }

    const shell::message_output usual_messages = shell::set_message_output(hold);
    const host::trace_output usual_traces = host::set_trace_output(hold);
};

bool take_board(Tcl_Interp* interp) {
    const bool keep_configuration = shell::get(interp, "::sys", "NO_CHIP_RESET") == "1";
    if ((keep_configuration ? shell::run(interp, {"fwutil", "nocfg"}) : shell::run(interp, {"fwutil"})) != TCL_OK) {
        say("Fastboot RodOD failed\n");
        return false;
    }
    lm_set_ownership(*device::selected(), 1);
    return true;
}

words command_of(Tcl_Interp* interp, const nictest_entry_t& test, char letter, const test_settings& settings) {
    words command = split_words(test.command);
    if (settings.skip_common && (command[0] == "regtest" || command[0] == "memtest")) command.push_back("-skipCommon");
    if (command[0] == "extlb" && !is_chip_nimbra_a(interp) && !is_chip_quillet(interp))
        command.push_back(shell::get(interp, "::current", "MAC_ADDR"));
    if (letter == 'C' && !settings.link_speed.empty())
        command.insert(command.end(), {"-link_speed", settings.link_speed});
    return command;
}

result run_test(Tcl_Interp* interp, const words& command) {
    shell::run(interp, {"_hwdbg::unlock_grcp"});
    Tcl_SetVar(interp, remarks_variable, "", TCL_GLOBAL_ONLY);
    Tcl_ResetResult(interp);

    const running_banner banner;
    const uint64_t start = os_if_read_cycles();
    const held_messages held;
    const bool evaluated = evaluate(interp, command);
    const std::optional<int> answer = evaluated ? integer_result(interp) : std::nullopt;
    result outcome = {answer.value_or(failed), os_if_get_elapsed_ms(start), answer ? "" : shell::error_text(interp),
                      held.text};
    if (held.text.find("DEBUG BREAK!") != std::string::npos) outcome.answer = failed;

    if (const char* const remarks = Tcl_GetVar(interp, remarks_variable, TCL_GLOBAL_ONLY))
        outcome.remarks.insert(0, remarks);
    Tcl_UnsetVar(interp, remarks_variable, TCL_GLOBAL_ONLY);
    return outcome;
}

void print_head(char letter, size_t number, const nictest_entry_t& test) {
    std::string head = format("   %c%02zu. %s", letter, number, test.name);
    head.resize(std::max(head.size(), head_width), '.');
    shell::print(head + ": ");
}

std::string indented(std::string_view text) {
    std::string lines;
    for (const std::string_view line : formats::split(text, '\n')) lines += "        " + std::string(line) + "\n";
    return lines;
}

// Prints the result of a test. The test's messages are printed only if it has failed, or if the command `output` asks
// for more. Otherwise they are only written to the log file. If several tests in a row are skipped for the same reason,
// the reason is printed once.
void print_result(const result& test, const result& before) {
    const bool bad = test.answer != passed && test.answer != skipped;
    const char* const word = bad ? "failed" : test.answer == passed ? "passed" : "skipped";
    msg_printf(bad ? colour::error : colour::success, print_error, "%-8s (%" PRIu64 "ms)\n", word, test.ms);

    const bool wants_more = msg_get_print_level() > print_error;
    (bad || wants_more ? shell::print : tcl_io_log_write)(indented(test.messages));
    if (bad || test.remarks != before.remarks) shell::print(indented(test.remarks));
}

// Counts the result of a test. Returns the diagnostic code if the test has failed, or 0.
int count(const nictest_entry_t& test, int answer, test_counts& counts) {
    ++(answer == passed ? counts.successes : answer == skipped ? counts.skips : counts.failures);
    if (answer == passed || answer == skipped) return 0;

    const bool asks_operator = std::string_view(test.command).starts_with("led_test_manual");
    return asks_operator && answer == no_answer_of_operator ? code::no_led_answer : test.code;
}

int run_groups(Tcl_Interp* interp, const test_matrix& matrix, const test_settings& settings, test_counts& counts) {
    int first_code = 0;
    char letter = 'A';
    for (const test_group& group : groups_of(settings.table)) {
        const auto choices = std::span(matrix.groups[static_cast<size_t>(letter - 'A')]).first(group.tests.size());
        if (std::ranges::count(choices, choice::on))
            say("%s on device %s\n", group.heading, shell::get(interp, "::current", "DEV").c_str());

        result before;
        for (size_t i = 0; i < choices.size(); ++i) {
            if (choices[i] == choice::off) continue;
            const nictest_entry_t& test = group.tests[i];
            print_head(letter, i + 1, test);
            result now = {.remarks = "Not run: a cable between two copper ports is tested only at the first port"};
            if (choices[i] == choice::on) now = run_test(interp, command_of(interp, test, letter, settings));
            print_result(now, before);
            before = now;

            const int code = count(test, now.answer, counts);
            if (first_code == 0) first_code = code;
            if (now.answer > 0 && !settings.continue_on_failure) return first_code;
        }
        ++letter;
    }
    return first_code;
}

}

int nictest_run(Tcl_Interp* interp, const test_matrix& matrix, const test_settings& settings, test_counts& counts) {
    counts = {};
    if (nictest_need_reset(interp, matrix) && !take_board(interp)) return code::fastboot;

    const int code = run_groups(interp, matrix, settings, counts);
    say("Nictest completed with %u failures, %u successes, %u skips, out of %u tests.\n", counts.failures,
        counts.successes, counts.skips, counts.total());
    return code;
}
