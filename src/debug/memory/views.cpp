#include "debug/memory/views.h"
#include "debug/target.h"
#include "formats/firmware/anchors.h"
#include "shell/print.h"
#include <span>

namespace {

using debug::view;

// A range of memory that two processors reach at different addresses. In the view FROM, its addresses are FIRST to
// LAST. In the other view, they begin at THERE. If several windows contain an address, the first of them is used.
struct window {
    view from;
    uint32_t first, last, there;
};

// clang-format off
constexpr window to_rodod[] = {
    {view::rodod,   0x00100000, 0x0017FFFF, 0x60100000},
    {view::rodod,   0x00000000, 0xFFFFFFFF, 0x00000000},
    {view::ape,     0x60200000, 0x60207FFF, 0x61120000},
    {view::ape,     0x60220000, 0x60221FFF, 0x61124000},
    {view::ape,     0x60240400, 0x6024043F, 0x61127000},
    {view::ape,     0x60240C00, 0x60240C0F, 0x61128000},
    {view::ape,     0x60240000, 0x60240FFF, 0x61126000},
    {view::ape,     0x00100000, 0x0021FFFF, 0x61000000},
    {view::ape,     0xB0000000, 0xB011FFFF, 0x61000000},
    {view::ape,     0xA8000000, 0xADFFFFFF, 0xB1000000},
    {view::tang,    0x60200000, 0x60207FFF, 0x61220000},
    {view::tang,    0x60220000, 0x60221FFF, 0x61224000},
    {view::tang,    0x60240400, 0x6024043F, 0x61227000},
    {view::tang,    0x60240C00, 0x60240C0F, 0x61228000},
    {view::tang,    0x00100000, 0x0011FFFF, 0x61200000},
    {view::tang,    0xB0000000, 0xB001FFFF, 0x61200000},
    {view::tang,    0xA8000000, 0xADFFFFFF, 0xB1000000},
    {view::kong,    0x81500000, 0x8150FFFF, 0x61500000},
    {view::kong,    0x00000000, 0x0003FFFF, 0x61400000},
    {view::kong,    0x00800000, 0x0083FFFF, 0x61440000},
    {view::kong,    0x00930000, 0x00930FFF, 0x61480000},
    {view::kong,    0x00938000, 0x00938FFF, 0x61481000},
    {view::kong,    0xA8000000, 0xADFFFFFF, 0xB1000000},
    {view::bono,    0x81500000, 0x8150FFFF, 0x61700000},
    {view::bono,    0x00000000, 0x0003FFFF, 0x61600000},
    {view::bono,    0x00800000, 0x0083FFFF, 0x61640000},
    {view::bono,    0x00930000, 0x00930FFF, 0x61680000},
    {view::bono,    0x00938000, 0x00938FFF, 0x61681000},
    {view::bono,    0xA8000000, 0xADFFFFFF, 0xB1000000},
    {view::primate, 0x00000000, 0xFFFFFFFF, 0x00000000},
    {view::host,    0x00000000, 0x05FFFFFF, 0xB1000000},
};

constexpr window to_host[] = {
    {view::rodod,   0xB0011000, 0xB00117FF, 0x03040000},
    {view::rodod,   0xB0011FB0, 0xB0011FEF, 0x03040800},
    {view::rodod,   0xB0012000, 0xB00121FF, 0x03042000},
    {view::rodod,   0x00100000, 0x0017FFFF, 0x03100000},
    {view::rodod,   0x60100000, 0x6017FFFF, 0x03100000},
    {view::rodod,   0xB1000000, 0xB6FFFFFF, 0x00000000},
    {view::rodod,   0x61200000, 0x6121FFFF, 0x03500000},
    {view::rodod,   0x61224000, 0x61225FFF, 0x03524000},
    {view::rodod,   0x61000000, 0x6111FFFF, 0x03300000},
    {view::rodod,   0x61400000, 0x6141FFFF, 0x03800000},
    {view::ape,     0x60200000, 0x60207FFF, 0x03420000},
    {view::ape,     0x60220000, 0x60221FFF, 0x03424000},
    {view::ape,     0x60240400, 0x6024043F, 0x03427000},
    {view::ape,     0x60240000, 0x60240FFF, 0x03426000},
    {view::ape,     0x00100000, 0x0021FFFF, 0x03300000},
    {view::ape,     0xB0000000, 0xB011FFFF, 0x03300000},
    {view::ape,     0xA8000000, 0xADFFFFFF, 0x00000000},
    {view::tang,    0x60200000, 0x60207FFF, 0x03520000},
    {view::tang,    0x60220000, 0x60221FFF, 0x03524000},
    {view::tang,    0x60240400, 0x6024043F, 0x03527000},
    {view::tang,    0x00100000, 0x0011FFFF, 0x03500000},
    {view::tang,    0xB0000000, 0xB001FFFF, 0x03500000},
    {view::tang,    0xA8000000, 0xADFFFFFF, 0x00000000},
    {view::kong,    0x81500000, 0x8150FFFF, 0x03900000},
    {view::kong,    0x00000000, 0x0003FFFF, 0x03800000},
    {view::kong,    0x00800000, 0x0083FFFF, 0x03840000},
    {view::kong,    0xA8000000, 0xADFFFFFF, 0x00000000},
    {view::bono,    0x81500000, 0x8150FFFF, 0x03B00000},
    {view::bono,    0x00000000, 0x0003FFFF, 0x03A00000},
    {view::bono,    0x00800000, 0x0083FFFF, 0x03A40000},
    {view::bono,    0xA8000000, 0xADFFFFFF, 0x00000000},
    {view::primate, 0x00000000, 0x7FFFFFFF, 0x80000000},
    {view::primate, 0x80000000, 0xFFFFFFFF, 0x00000000},
    {view::host,    0x00000000, 0xFFFFFFFF, 0x00000000},
};
// clang-format on

std::optional<uint32_t> translate(std::span<const window> windows, uint32_t address, view from) {
    for (const window& w : windows) {
        if (w.from == from && address >= w.first && address <= w.last) return w.there + (address - w.first);
    }
    return {};
}

std::string name_of(view from) {
    const auto number = static_cast<uint32_t>(from);
    if (from == view::host) return "host";
    return from <= view::bono ? debug::processor_names[number] : format("view=%u", number);
}

}

view debug::firmware_view() { return chip_is_primate_family() ? view::primate : view::rodod; }

std::optional<uint32_t> debug::host_window(uint32_t address, view from) { return translate(to_host, address, from); }

std::optional<uint32_t> cdbg_view_to_rodod(uint32_t address, view from) {
    const auto there = translate(to_rodod, address, from);
    if (!there) say("%s:%08x no rodod view!!!\n", name_of(from).c_str(), address);
    return there;
}

std::optional<uint32_t> cdbg_view_to_host(uint32_t address, view from) {
    const auto there = debug::host_window(address, from);
    if (!there) say("%s:%08x no host view!!!\n", name_of(from).c_str(), address);
    return there;
}

bool cdbg_addr_valid(view from, uint64_t address) {
    using firmware::scratchpad;
    constexpr uint32_t ape_memory = 0x61000000, ape_size = 0x120000, kong_memory = 0x61400000, kong_size = 0x60000;

    const auto within = [address](uint32_t start, uint32_t size) { return address >= start && address - start < size; };
    const bool of_another_processor = within(ape_memory, ape_size) || within(kong_memory, kong_size);
    switch (from) {
    case view::rodod: return within(scratchpad, debug::chip_sizes().scratchpad) || of_another_processor;
    case view::ape: return within(scratchpad, ape_size); // the APE's own memory begins at the same address
    case view::primate:                                  // here the scratchpad comes after the memory of the SRT image
        return within(0, scratchpad + firmware::longest_scratchpad) || of_another_processor;
    default: return false;
    }
}
