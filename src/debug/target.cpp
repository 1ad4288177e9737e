#include "debug/target.h"
#include "device/access.h"
#include "device/current.h"
#include "device/device.h"
#include "formats/bits.h"
#include "shell/tcl.h"
#include <iterator>

namespace {

// clang-format off
constexpr uint8_t generations[] = { // each chip's generation, in the order of chip_cfg::id; 0 if not known
    30, 59,             // nimbra_a, skarrow2
    40, 40, 45, 45,     // Nimbra B and Skarrow; before each, its platform
    56, 56, 56, 56,     // Tavik and Quillet, in the same way
    56, 56,             // tavik_b0
    59, 59, 59, 59,     // platforms of the Skarrow2
    0, 59,              // moss_hollow, skarrow2_full
    56, 56, 56, 56, 56, // tavik2
    0,                  // skarrow_large
};
// clang-format on
static_assert(std::size(generations) == chip_cfg::count);

uint32_t read_over_uart(uint32_t address) {
    uint32_t value = 0;
    if (dg_reg_read(address, &value) != 0) throw debug::failure{"The chip doesn't answer on its debug UART"};
    return value;
}

chip::identity identity() {
    if (dg_get_no_pci_mode()) return chip::identify(read_over_uart);

    const pci_dev_info_t* const current = dg_current();
    if (!current || !current->device) throw debug::failure{device::obstacle()};
    return {current->device->chip_id, current->device->chip_cfg_id};
}

// Returns the value of a register, or 0 if it can't be read. This is no error yet: the chip is already identified, and
// the command itself reports later what it can't do.
uint32_t read_or_zero(uint32_t address) {
    uint32_t value = 0;
    return dg_reg_read(address, &value) == 0 && value != UINT32_MAX ? value : 0;
}

void identify_chip() {
    const chip::identity found = identity();
    cur_chip_cfg_id = found.cfg_id;
    cur_chip_name = device::configuration_name(found.id, found.cfg_id);
    cur_chip_gen = generations[found.cfg_id];
    cur_chip_devid = found.id >> 16;
    cur_chip_rev = chip::revision(found.id);
    cur_chip_metal = formats::get(found.id, {4, 8});

    const uint32_t release = read_or_zero(GRC_EMULATION_RELEASE_ID), compile = read_or_zero(GRC_COMPILE_ID);
    cur_emul_platform = chip::stand_in_of(release);
    cur_maj_rev_id = formats::get(release, {16, 4});
    cur_min_rev_id = formats::get(release, {0, 10});
    cur_sub_rev_id = formats::get(compile, {8, 7});
    cur_cmp_owner = formats::get(compile, {0, 7});
}

}

bool chip_is_primate_family(uint32_t cfg_id) { return generations[cfg_id] > 50; }

int debug::on_chip(Tcl_Interp* interp, const std::function<int()>& body) {
    try {
        identify_chip();
        return body();
    } catch (const failure& failed) { return shell::fail(interp, failed.reason); }
}
