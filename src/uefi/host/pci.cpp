#include "uefi/host/pci.h"
#include "formats/maker.h"
#include "formats/pci_cfg.h"
#include "uefi/calls.h"
#include <algorithm>
#include <cerrno>

namespace platform {

namespace {

using uefi::ask, uefi::call;

constexpr uint8_t functions_of_slot = 8;

// A PCI function that the firmware has found when the computer started.
class KnownFunction : public PciFunction {
public:
    explicit KnownFunction(Location at) : place(at) {}

    Location location() const override { return place; }
    int config_read(uint32_t offset, int width, uint32_t& value) override {
        uint64_t wide = 0;
        const int result = read(call::access_config, 0, offset, width, wide);
        value = static_cast<uint32_t>(wide);
        return result;
    }
    int config_write(uint32_t offset, int width, uint32_t value) override {
        return write(call::access_config, 0, offset, width, value);
    }
    int bar_read(int bar, uint64_t offset, int width, uint64_t& value) override {
        return read(call::access_bar, bar, offset, width, value);
    }
    int bar_write(int bar, uint64_t offset, int width, uint64_t value) override {
        return write(call::access_bar, bar, offset, width, value);
    }

protected:
    int read(call space, int bar, uint64_t offset, int width, uint64_t& value) const {
        uefi::PciAccess access{place, static_cast<uint8_t>(bar), static_cast<uint8_t>(width), false, offset, 0};
        const int result = ask(space, &access) == 0 ? 0 : -1;
        value = access.value;
        return result;
    }
    int write(call space, int bar, uint64_t offset, int width, uint64_t value) const {
        uefi::PciAccess access{place, static_cast<uint8_t>(bar), static_cast<uint8_t>(width), true, offset, value};
        return ask(space, &access) == 0 ? 0 : -1;
    }

private:
    const Location place;
};

// A PCI function that the firmware doesn't know, because it wasn't there when the computer started. The firmware hasn't
// given such a function any addresses for its memory. Only a virtual PCI function (VF) has some, from its physical one.
class LaterFunction : public KnownFunction {
public:
    explicit LaterFunction(Location at, const std::array<uint64_t, 3>& memory = {})
        : KnownFunction(at), addresses(memory) {}

    int bar_read(int bar, uint64_t offset, int width, uint64_t& value) override {
        const uint64_t start = addresses.at(static_cast<size_t>(bar));
        return start ? read(call::access_memory, 0, start + offset, width, value) : -1;
    }
    int bar_write(int bar, uint64_t offset, int width, uint64_t value) override {
        const uint64_t start = addresses.at(static_cast<size_t>(bar));
        return start ? write(call::access_memory, 0, start + offset, width, value) : -1;
    }

private:
    const std::array<uint64_t, 3> addresses;
};

std::vector<Location> known_places() {
    std::vector<Location> places;
    size_t count = 0;
    do {
        places.resize(count);
        count = static_cast<size_t>(ask(call::list_functions, places.data(), places.size()));
    } while (count > places.size());
    return places;
}

bool is_adapter(PciFunction& function) {
    uint32_t vendor = 0;
    return function.config_read(pci_cfg::vendor_id, 2, vendor) == 0 && vendor == maker::vendor_id;
}

}

std::vector<std::unique_ptr<PciFunction>> find_functions() {
    const std::vector<Location> known = known_places();
    std::vector<std::unique_ptr<PciFunction>> functions;
    for (const Location& place : known) functions.push_back(std::make_unique<KnownFunction>(place));

    for (size_t i = 0; i < known.size(); ++i) {
        if (!is_adapter(*functions[i])) continue;
        Location place = known[i];
        for (place.function = 0; place.function < functions_of_slot; ++place.function) {
            if (std::ranges::find(functions, place, &PciFunction::location) == functions.end())
                functions.push_back(std::make_unique<LaterFunction>(place));
        }
    }
    return functions;
}

std::unique_ptr<PciFunction> reach_vf(Location place, const std::array<uint64_t, 3>& bars) {
    return std::make_unique<LaterFunction>(place, bars);
}

std::optional<Driver> driver_of_adapters(const std::vector<std::unique_ptr<PciFunction>>& functions,
                                         std::function<void()> dma_refused) {
    std::vector<Location> places;
    for (const auto& function : functions) {
        if (is_adapter(*function)) places.push_back(function->location());
    }
    if (places.empty()) return {};
    return Driver{"Corvaine", [places, dma_refused] {
                      const long result = ask(call::free_functions, places.data(), places.size());
                      if (result == -ENXIO) dma_refused();
                      return result != -EBUSY;
                  }};
}

}
