#include "bench.h"
#include "driver/commands/statistics.h"
#include <gtest/gtest.h>

namespace {

TEST(Flows, AreShownAndClearedOneByOneOrAll) {
    Bench bench;
    bench.device().stats.flows = {{2, {1, 2, 3, 1ull << 40}}, {7, {}}, {16383, {0, 0, 0, 9}}};
    Tcl_Interp* const interp = shell::interpreter();
    Tcl_CreateObjCommand(interp, "stats", tcl_al_stats_cmd, nullptr, nullptr);
    const auto result = [&](const char* script) {
        return Tcl_Eval(interp, script) == TCL_OK ? std::string(Tcl_GetStringResult(interp)) : "failed";
    };

    EXPECT_EQ(result("stats get_s 2"), "{ 2 1 2 3 1099511627776 }\n");
    EXPECT_EQ(result("stats clear 2; stats get_s all"), "STAT FLOW ID: 16383 \n\tTX Byte Count: 0 \n\tTX Packet Count: "
                                                        "0 \n\tRX Byte Count: 0 \n\tRX Packet Count: 9 \n");
    EXPECT_EQ(result("stats clear all; stats get all"), "");
}

}
