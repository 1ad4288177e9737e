// A simulated computer for C++ tests. It has a clock, some memory, and a console that keeps what is written to it, but
// no PCI devices.
#pragma once
#include "adapter/clock.h"
#include "host/host.h"
#include "linux/process.h"
#include "linux/simulated_memory.h"
#include "platform/keys.h"
#include <deque>

struct FakeConsole : platform::Console {
    std::deque<int> keys;    // were typed already
    std::deque<int> answers; // are pressed one by one, each when the tool waits for a key
    std::string written;
    std::vector<int> colours;
    bool is_keyboard = false, is_screen = false;

    bool keyboard() const override { return is_keyboard; }
    bool screen() const override { return is_screen; }
    bool write(std::string_view text) override {
        written += text;
        return true;
    }
    bool key_waiting(int) override { return !keys.empty(); }
    int key() override {
        std::deque<int>& next = keys.empty() ? answers : keys;
        if (next.empty()) return key_end_of_input;
        const int key = next.front();
        next.pop_front();
        return key;
    }
    void colour(int attribute) override { colours.push_back(attribute); }
    void clear() override { written += "<clear>"; }
    void move_cursor(int, int) override {}
    void save_cursor() override {}
    void restore_cursor() override {}
};

struct FakeHost {
    adapter::Clock clock{1'000'000'000'000'000'000};
    platform::SimulatedMemory memory;
    FakeConsole console;
    platform::Process system;
    platform::Host host{clock, memory, console, system};

    explicit FakeHost(size_t memory_size = 1 << 20) : memory(memory_size) { host::attach(host); }
};
