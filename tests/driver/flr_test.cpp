// Tests in which order the steps of a function-level reset are carried out. The test's own driver and script record
// when they are called.
#include "bench.h"
#include "device/commands.h"
#include "device/vf.h"
#include "driver/commands/flr.h"
#include "shell/print.h"
#include <fstream>
#include <gtest/gtest.h>

namespace {

std::string story, refused;

int note(const std::string& step) {
    story += step + "; ";
    return step == refused ? -2 : 0;
}

int note(const char* operation, const lm_device& device) {
    return note(format("%s %d", operation, device.pf_num + 1) + (device.is_vf ? format(".%d", device.vf_num + 1) : ""));
}

constexpr driver::reset_operations noting = {
    [](lm_device& device, bool listed) { return note(listed ? "prep" : "along", device); },
    [](lm_device& device) { return note("comp", device); },
    [](lm_device& device) { return note("drv", device); },
    [](lm_device& device) { return note("parent", device); },
};

// Device 1 has two virtual functions. Device 2 has one, and is selected.
struct Reset : testing::Test {
    Bench bench;
    Tcl_Interp* const interp = shell::interpreter();
    const std::filesystem::path home = std::filesystem::current_path();
    const shell::message_output output = shell::set_message_output([](std::string_view text) { story += text; });

    Reset() {
        bench.device();
        dg_vf_en(2);
        dg_select_dev(*dg_dev_info_by_idx(2));
        dg_vf_en(1);
        tcl_al_update_cur_dev(interp, 2 << 16);

        std::filesystem::current_path(bench.folder);
        std::ofstream("mcpFlr.tcl") << "proc mcp_flr_prep {} { note ready }; proc mcp_flr {n} { note \"reset by $n\" }";
        const auto note_word = [](ClientData, Tcl_Interp*, int, Tcl_Obj* const words[]) {
            return note(Tcl_GetString(words[1])) == 0 ? TCL_OK : TCL_ERROR;
        };
        const auto flr = [](ClientData, Tcl_Interp* in, int count, Tcl_Obj* const words[]) {
            return driver_flr(in, shell::arguments(count, words), &noting) == 0 ? TCL_OK : TCL_ERROR;
        };
        Tcl_CreateObjCommand(interp, "note", note_word, nullptr, nullptr);
        Tcl_CreateObjCommand(interp, "flr", flr, nullptr, nullptr);
    }
    ~Reset() {
        std::filesystem::current_path(home);
        shell::set_message_output(output);
    }

    std::string told(const char* script, const char* failing_step = "") {
        story.clear();
        refused = failing_step;
        const bool done = Tcl_Eval(interp, script) == TCL_OK;
        return story + (done ? "done" : "failed");
    }
};

TEST_F(Reset, TellsEachFunctionOnceAndInItsTurn) {
    EXPECT_EQ(told("flr [list 1.2 2.1 1 1 2.1]"), "ready; along 1.1; along 1.2; prep 1; prep 2.1; reset by 2; "
                                                  "comp 1; comp 1.1; comp 1.2; comp 2.1; "
                                                  "drv 1; parent 1; drv 1.1; drv 1.2; drv 2.1; done");
    EXPECT_EQ(told("flr [list 2.1]"), "ready; prep 2.1; reset by 2; comp 2.1; drv 2.1; done");
    EXPECT_EQ(told("flr"), "ready; along 2.1; prep 2; reset by 1; comp 2; comp 2.1; drv 2; parent 2; drv 2.1; done");
}

TEST_F(Reset, EndsWhereAStepFails) {
    const std::pair<const char*, std::string> cases[] = {
        {"ready", "MCP script execution(mcp_flr_prep) returned an error\n"},
        {"along 1.1", ""},
        {"prep 2.1", ""},
        {"reset by 2", "MCP script execution (mcp_flr 2) returned an error\n"},
        {"comp 1", ""},
        {"drv 1.2", "dg_dev_drv_flr failed: -2\ndg_do_drv_flr(1, 2) failed: -2\ndg_do_pf_flr[0] failed\n"},
        {"drv 2.1", "dg_dev_drv_flr failed: -2\ndg_do_drv_flr for VF[0] failed\n"},
    };
    for (const auto& [step, said] : cases) {
        const std::string whole = told("flr [list 1 2.1]", step);
        EXPECT_TRUE(whole.ends_with(step + ("; " + said) + "failed")) << whole;
    }
}

}
