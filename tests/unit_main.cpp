// The main function of all C++ tests. It replaces the one of GoogleTest, which reports success if a program has no
// tests. If a test ends the whole process, this also counts as a failure.
#include <cstdlib>
#include <gtest/gtest.h>
#include <unistd.h>

int main(int count, char** words) {
    testing::InitGoogleTest(&count, words);
    static const pid_t self = getpid(); // a test may start other processes, which end as they like
    static bool ended = false;
    std::atexit([] {
        if (!ended && getpid() == self) _exit(1);
    });
    const int failed = RUN_ALL_TESTS();
    ended = true;
    return failed || testing::UnitTest::GetInstance()->successful_test_count() == 0;
}
