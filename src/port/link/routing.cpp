// What the chip is told of its ports: how they lie, which MAC is whose, and what their LEDs show.
#include "host/time.h"
#include "port/link/steps.h"
#include <optional>

namespace {

using namespace port;

struct bank {
    uint32_t mode, swap, second_swap, control;
    uint32_t first_port, port_size;      // a block for each, which begins with its LED mode and two LED values
    uint32_t enable, disable;            // in that block
    uint32_t enable_kept, enable_forced; // bits
};
constexpr bank nimbra_a_bank = {0x4010254, 0x4010258, 0x401025C, 0x4010260, 0x4010264, 20, 12, 16, ~0x10u, 0x1001};
constexpr bank later_bank = {0x6300000, 0x6300004, 0x6300008, 0x630000C, 0x6300020, 32, 24, 28, 0xFEEEE, 0x16201101};

bool is_nimbra_a(const job& at) { return at.device.chip_cfg_id == chip_cfg::nimbra_a; }

const bank* bank_of(const job& at) {
    const uint8_t id = at.device.chip_cfg_id;
    if (id > chip_cfg::tavik2 || id == chip_cfg::moss_hollow) return nullptr;
    return is_nimbra_a(at) ? &nimbra_a_bank : &later_bank;
}

uint8_t most_mac_ports(uint8_t chip_cfg_id) {
    if (chip_cfg::is_quillet(chip_cfg_id)) return 0;
    return chip_cfg_id == chip_cfg::nimbra_platform || chip_cfg_id == chip_cfg::nimbra_b ? 3 : 5;
}

uint32_t lm_hw_pm_get_port_swap(const job& at) {
    return lm_hw_pm_get_swap_word(at.config) >> 4 * (at.config.port_idx % most_ports) & 0xF;
}

// Nimbra A has two blocks, of which its first revision uses one.
std::optional<uint32_t> port_block(const job& at, const bank& registers) {
    if (is_nimbra_a(at)) {
        const bool second = (at.device.chip_id & 0xFFF0) != 0 && lm_hw_pm_get_port_swap(at) != 0;
        return registers.first_port + registers.port_size * second;
    }
    const uint8_t port = at.config.port_idx, most = most_mac_ports(at.device.chip_cfg_id);
    if (port < most) return registers.first_port + registers.port_size * port;

    at.fail(trace_warning, "MAC port_idx=%d!, Don't support more than %d macports !\n", port, most);
    return {};
}

constexpr int8_t refused = -1, as_it_is = -2;

int8_t mode_value(const job& at) {
    // clang-format off
    constexpr int8_t values[] = {1, 4, refused, 1, 2, 0, 1, 2, 2, 1, 2,
                                 2, as_it_is, as_it_is, refused, as_it_is, as_it_is, as_it_is, as_it_is, as_it_is, as_it_is};
    // clang-format on
    const uint8_t mode = at.config.port_mode;
    if (mode >= (is_nimbra_a(at) ? 11 : std::size(values))) return refused;
    return mode == 8 && at.config.phy_selection ? 1 : values[mode];
}

}

void lm_hw_pm_config_port_regs(job& at) {
    constexpr pm_register mode_bits = global_register(0x20A), mac_reset = global_register(0x210),
                          counter_reset = global_register(0x224);
    const uint8_t mode = at.config.port_mode;
    const bool one_port = mode == 5 || mode == 6 || mode == 9 || mode >= 13 || (mode == 8 && at.config.phy_selection);
    const uint64_t value = (at.read(mode_bits) & ~uint64_t{0x3F}) | (one_port ? 0x24 : mode == 10 ? 0x1B : 0);

    at.write(mac_reset, 1);
    at.write(mode_bits, value);
    at.write(mac_reset, 0);
    at.write(counter_reset, 15);
    os_if_udelay(100);
    at.write(counter_reset, 0);
}

int lm_hw_pm_config_port_map(job& at) {
    const int8_t mode = mode_value(at);
    const bank* const registers = bank_of(at);
    if (mode == refused) return at.fail(trace_warning, "Port mode %d can't be routed\n", at.config.port_mode);
    if (!registers) return 0;

    if (mode != as_it_is) lm_reg_wr(at.device, registers->mode, static_cast<uint32_t>(mode));
    lm_reg_wr(at.device, registers->control, 0x100);
    const uint32_t swap = lm_hw_pm_get_swap_word(at.config);
    chip::trace(at.device, trace_verbose, "led_swap=0x%x\n", swap);
    lm_reg_wr(at.device, registers->swap, is_nimbra_a(at) ? swap : swap << 16 | swap);
    lm_reg_wr(at.device, registers->second_swap, swap);

    const std::optional<uint32_t> block = port_block(at, *registers);
    if (!block) return -1;
    lm_reg_wr(at.device, *block, at.config.led_mode);
    chip::modify(at.device, *block + registers->enable, ~registers->enable_kept | registers->enable_forced,
                 registers->enable_forced);
    return 0;
}

void lm_hw_pm_disable_port(job& at) {
    const bank* const registers = bank_of(at);
    if (!registers) return;

    const uint32_t place = is_nimbra_a(at) ? lm_hw_pm_get_port_swap(at) : at.config.port_idx;
    const uint32_t block = registers->first_port + registers->port_size * place;
    lm_reg_wr(at.device, block + registers->disable, 0);
    lm_reg_wr(at.device, block, 0);
}

void lm_hw_pm_set_link_led(job& at, bool link) {
    constexpr uint8_t always_off = 2;
    constexpr uint32_t link_is_down = 1;
    const bank* const registers = bank_of(at);
    const std::optional<uint32_t> block = registers ? port_block(at, *registers) : std::nullopt;
    if (!block) return;

    const bool lit = link && at.config.fw_led_mode != always_off;
    lm_reg_wr(at.device, *block + 4, lit ? at.config.led0_speeds : 0);
    lm_reg_wr(at.device, *block + 8, lit ? at.config.led1_speeds : 0);
    if (at.config.core_type != vostrel)
        chip::modify(at.device, *block + registers->enable, link_is_down, lit ? 0 : link_is_down);
}
