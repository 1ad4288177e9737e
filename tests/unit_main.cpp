// In gtest_main's place: a program without tests fails, and so does one that a test ends.
#include <cstdlib>
#include <gtest/gtest.h>
#include <unistd.h>

int main(int count, char** words) {
    testing::InitGoogleTest(&count, words);
    static const pid_t self = getpid(); // a test's child may end as it likes
    static bool ended = false;
    std::atexit([] {
        if (!ended && getpid() == self) _exit(1);
    });
    const int failed = RUN_ALL_TESTS();
    ended = true;
    return failed || testing::UnitTest::GetInstance()->successful_test_count() == 0;
}
