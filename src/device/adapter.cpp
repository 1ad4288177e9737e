#include "device/adapter.h"
#include "shell/print.h"
#include <algorithm>

namespace {

const pci_dev_info_t* physical(const pci_dev_info_t* device) {
    return device && device->parent_pf_dev ? device->parent_pf_dev : device;
}

void tell(const char* what, const pci_dev_info_t& device) {
    const platform::Location& at = device.pci_info.location;
    msg_printf(no_colour, print_inform, "%s bus %d dev %d func %d\n", what, at.bus, at.device, at.function);
}

}

bool dg_is_same_adapter(const pci_dev_info_t& a, const pci_dev_info_t& b) {
    // The device numbers may differ, because the ninth function of an adapter has the next device number. The vendor
    // ids must be the same, because bus 0 can also have functions of other makers.
    return a.pci_info.vendor_id == b.pci_info.vendor_id && a.pci_info.location.shares_bus(b.pci_info.location);
}

int dg_get_other_pf_idx(std::span<const uint32_t> numbers) {
    const pci_dev_info_t* const first = numbers.empty() ? nullptr : dg_dev_info_by_idx(numbers[0]);
    if (!first) return -1;

    for (const pci_dev_info_t* const device : br_devices()) {
        const uint32_t number = device->idx + 1;
        if (dg_is_same_adapter(*first, *device) && !std::ranges::count(numbers, number))
            return static_cast<int>(number);
    }
    return -1;
}

int dg_select_other_asic() {
    const pci_dev_info_t* const own = physical(dg_current());
    if (!own) return -1;

    const auto later = br_devices().subspan(own->idx);
    const auto on_other_bus = [&](const pci_dev_info_t* device) {
        return !device->pci_info.location.shares_bus(own->pci_info.location);
    };
    const auto found = std::ranges::find_if(later, on_other_bus);
    pci_dev_info_t& other = found != later.end() ? **found : *later[0];
    tell("dg_select_other_asic: other board", other);
    dg_select_dev(other);
    return 0;
}

bool device::shares_adapter(const lm_device& device, const pci_dev_info_t& function) {
    return function.pci_info.location.shares_bus(device.parent);
}

lm_device& device::first_function(lm_device& device) {
    for (pci_dev_info_t* const function : br_devices()) {
        if (function->device && shares_adapter(device, *function)) return *function->device;
    }
    return device;
}
