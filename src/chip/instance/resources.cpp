#include "chip/instance/resources.h"
#include "chip/lm_device.h"
#include "host/host.h"
#include "host/memory.h"
#include <ranges>
#include <utility>

void chip::on_release(lm_device& device, std::function<void()> give_back) {
    device.resources.push_back(
        {lm_resource_desc_t::resource, [give_back = std::move(give_back)](lm_device&) { give_back(); }});
}

void chip::lend(lm_device& device, take_back work) {
    device.resources.push_back({lm_resource_desc_t::lent, std::move(work)});
}

void chip::push_marker(lm_device& device) {
    const auto kind =
        device.state == drv_state::found ? lm_resource_desc_t::found_marker : lm_resource_desc_t::setup_marker;
    if (device.resources.empty() || device.resources.back().kind != kind) device.resources.push_back({kind, {}});
}

void chip::leave_lent(lm_device& device, std::function<bool(lm_device& device)> stop) {
    loan& left = device.loans.emplace_back(loan{std::move(stop), {}});
    for (lm_resource_desc_t& taken : device.resources | std::views::reverse) {
        if (taken.kind == taken.setup_marker || taken.kind == taken.found_marker) return;
        if (taken.kind == taken.lent) left.lent.push_back(std::exchange(taken.give_back, {}));
    }
}

void chip::take_back_lent(lm_device& device) {
    std::erase_if(device.loans, [&device](const loan& left) {
        if (!left.stop(device)) return false;
        for (const take_back& work : left.lent) work(device);
        return true;
    });
}

void um_util_free_resources(lm_device& device) {
    const host::critical_section no_interrupts;
    for (auto& stack = device.resources; !stack.empty();) {
        if (stack.back().kind == lm_resource_desc_t::setup_marker && device.state == drv_state::setup) return;

        const lm_resource_desc_t newest = std::move(stack.back());
        stack.pop_back();
        if (newest.kind == lm_resource_desc_t::found_marker && device.state == drv_state::found) return;
        if (newest.give_back) newest.give_back(device);
    }
}

std::span<uint8_t> mm_alloc_phys_mem_align_imp(lm_device& device, uint64_t size, size_t align) {
    void* const block = os_if_alloc_pcontig(size, align, "driver");
    if (!block) {
        chip::trace(device, trace_error, "Cannot allocate %s Bytes physical memory\n",
                    std::to_string(size + align).c_str());
        return {};
    }
    chip::lend(device, [block](lm_device&) { os_if_free_pcontig(block); });
    return {static_cast<uint8_t*>(block), size};
}
