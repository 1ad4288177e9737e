#include "shell/yield.h"
#include "host/time.h"
#include "shell/print.h"
#include <algorithm>
#include <list>
#include <string>

struct dg_yield_rec_t {
    yield_callback callback; // null if it was removed while the callbacks were running
    void* context;
    std::string name;
    uint32_t value, action_count;
};

namespace {

constexpr uint64_t yield_period_ms = 1000;

std::list<dg_yield_rec_t> yield_records; // the newest one first
uint64_t last_yield = 0;
bool yielding = false;

void drop_deregistered() {
    yield_records.remove_if([](const dg_yield_rec_t& record) { return !record.callback; });
}

}

int dg_yield_register(yield_callback callback, void* context, const char* name, uint32_t value,
                      dg_yield_rec_t** handle) {
    if (!callback) {
        say("yield_register failed\n");
        return -4;
    }

    const auto same = [&](const dg_yield_rec_t& record) {
        return record.callback == callback && record.context == context;
    };
    if (std::ranges::any_of(yield_records, same)) {
        say("Yield registration failed: callback function already exists\n");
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
        msg_printf(no_colour, print_verbose, "yield action_count %u\n", record.action_count);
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
