#include "host/time.h"
#include "host/console.h"
#include "host/host.h"
#include "host/trace.h"
#include <algorithm>
#include <list>
#include <string>

struct dg_yield_rec_t {
    yield_callback callback; // null: deregistered while the callbacks ran
    void* context;
    std::string name;
    uint32_t value, action_count;
};

namespace {

constexpr uint64_t polled_step_ns = 100'000;
constexpr uint64_t longest_step_ns = 1'000'000'000; // Ctrl-C gets through even when the timer has much to do
constexpr uint64_t yield_period_ms = 1000;

std::function<void()> poll_hook;
bool polling = false;

std::list<dg_yield_rec_t> yield_records; // newest first
uint64_t last_yield = 0;
bool yielding = false;

void wait(uint64_t ns);
void drop_deregistered();

}

void os_if_mdelay(uint32_t ms) { wait(ms * uint64_t{1'000'000}); }

void os_if_udelay(uint32_t us) { wait(us * uint64_t{1000}); }

uint64_t os_if_read_cycles() { return host::current().clock.now(); }

uint64_t os_if_get_elapsed_ms(uint64_t start) {
    os_if_poll_ctrl_c();
    return (os_if_read_cycles() - start) / 1'000'000;
}

int dg_yield_register(yield_callback callback, void* context, const char* name, uint32_t value,
                      dg_yield_rec_t** handle) {
    if (!callback) {
        os_if_trace_printf(trace_error, "yield_register failed\n");
        return -4;
    }

    const auto same = [&](const dg_yield_rec_t& record) {
        return record.callback == callback && record.context == context;
    };
    if (std::ranges::any_of(yield_records, same)) {
        os_if_trace_printf(trace_error, "Yield registration failed: callback function already exists\n");
        return -1;
    }

    yield_records.push_front({callback, context, name, value, 0});
    *handle = &yield_records.front();
    return 0;
}

int dg_yield_deregister(dg_yield_rec_t* handle) {
    const auto is_handle = [&](const dg_yield_rec_t& record) { return &record == handle && record.callback; };
    const auto record = std::ranges::find_if(yield_records, is_handle);
    if (record == yield_records.end()) return -1;

    record->callback = nullptr;
    if (!yielding) drop_deregistered();
    return 0;
}

void dg_yield() {
    if (yielding || os_if_get_elapsed_ms(last_yield) < yield_period_ms) return;

    yielding = true;
    for (dg_yield_rec_t& record : yield_records) {
        if (!record.callback || record.callback(record.context) != 0) continue;
        os_if_trace_printf(trace_verbose + 1, "yield action_count %d\n", record.action_count);
        ++record.action_count;
    }
    yielding = false;

    drop_deregistered();
    last_yield = os_if_read_cycles();
}

void dg_delay_ms_yield(uint32_t ms) {
    os_if_mdelay(ms);
    dg_yield();
}

void dg_delay_us_yield(uint32_t us) {
    os_if_udelay(us);
    dg_yield();
}

namespace host {

void set_poll_hook(std::function<void()> hook) { poll_hook = std::move(hook); }

bool poll() {
    if (polling || !poll_hook) return false;

    polling = true;
    const auto running = poll_hook; // it may replace itself
    running();
    polling = false;
    return true;
}

}

namespace {

void wait(uint64_t ns) {
    platform::Clock& clock = host::current().clock;
    os_if_poll_ctrl_c();

    while (ns > 0) {
        const uint64_t step = std::min(ns, poll_hook ? polled_step_ns : longest_step_ns);
        clock.wait(step);
        host::poll();
        os_if_poll_ctrl_c();
        ns -= step;
    }
}

void drop_deregistered() {
    yield_records.remove_if([](const dg_yield_rec_t& record) { return !record.callback; });
}

}
