#include "fake_host.h"
#include "shell/interp.h"
#include "shell/print.h"
#include "shell/yield.h"
#include <gtest/gtest.h>

namespace {

struct Yield : testing::Test, FakeHost {
    static inline std::string ran; // what the callbacks noted, in order

    Yield() {
        ran.clear();
        if (!shell::interpreter()) shell::create_interpreter("test"); // messages go through its console channel
    }
    ~Yield() override { msg_set_print_level(print_error); }
};

int note(void* name) {
    Yield::ran += static_cast<const char*>(name);
    return 0;
}

TEST_F(Yield, RunsTheNewestFirstAtMostOnceASecond) {
    char a[] = "a", b[] = "b";
    dg_yield_rec_t *first = nullptr, *second = nullptr;
    EXPECT_EQ(dg_yield_register(nullptr, a, "none", 0, &first), -4);
    EXPECT_EQ(dg_yield_register(note, a, "first", 0, &first), 0);
    EXPECT_EQ(dg_yield_register(note, a, "again", 0, &second), -1);
    EXPECT_EQ(dg_yield_register(note, b, "second", 0, &second), 0);

    dg_yield();
    dg_delay_ms_yield(900);
    EXPECT_EQ(ran, "ba");
    EXPECT_EQ(dg_yield_deregister(second), 0);
    EXPECT_EQ(dg_yield_deregister(second), -1);

    console.written.clear();
    msg_set_print_level(print_verbose);
    dg_delay_us_yield(200'000);
    EXPECT_EQ(ran, "baa");
    EXPECT_EQ(console.written, "yield action_count 1\n");
    EXPECT_EQ(dg_yield_deregister(first), 0);
}

TEST_F(Yield, CallbackMayDeregisterItself) {
    static dg_yield_rec_t* own = nullptr;
    const yield_callback once = [](void* name) {
        note(name);
        return dg_yield_deregister(own);
    };
    char a[] = "a";
    dg_yield_register(once, a, "once", 0, &own);
    dg_delay_ms_yield(1000);
    dg_delay_ms_yield(1000);
    EXPECT_EQ(ran, "a");
}

}
