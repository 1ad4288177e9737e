// Connects the ports to the rest of the chip: sets the port mode and the order of the ports, enables each port, and
// controls its LEDs.
#include "host/time.h"
#include "port/link/steps.h"
#include <optional>

namespace {

using namespace port;

// The registers of one MAC port form a block. Each block begins with these registers.
constexpr uint32_t led_mode = 0, led0_speeds = 4, led1_speeds = 8;
constexpr uint32_t link_is_down = 1; // a bit of the block's register `enable`

struct bank {
    uint32_t mode, swap, second_swap, control;
    uint32_t first_block, block_bytes;
    uint32_t enable, disable;            // offsets in a block
    uint32_t enable_kept, enable_forced; // bits of the register `enable`
};
// clang-format off
constexpr bank nimbra_a_bank = {0x4010254, 0x4010258, 0x401025C, 0x4010260,  0x4010264, 20,  12, 16,  ~0x10u,  0x1001};
constexpr bank later_bank    = {0x6300000, 0x6300004, 0x6300008, 0x630000C,  0x6300020, 32,  24, 28,  0xFEEEE, 0x16201101};
// clang-format on
constexpr uint32_t mode_is_set = 0x100; // a bit of the register `control`

bool is_nimbra_a(const job& at) { return at.device.chip_cfg_id == chip_cfg::nimbra_a; }

const bank* bank_of(const job& at) {
    const uint8_t id = at.device.chip_cfg_id;
    if (id == chip_cfg::moss_hollow || id == chip_cfg::skarrow_large) return nullptr;
    return is_nimbra_a(at) ? &nimbra_a_bank : &later_bank;
}

uint8_t most_mac_ports(uint8_t chip_cfg_id) {
    if (chip_cfg::is_quillet(chip_cfg_id)) return 0;
    return chip_cfg_id == chip_cfg::nimbra_platform || chip_cfg_id == chip_cfg::nimbra_b ? 3 : 5;
}

uint32_t lm_hw_pm_get_port_swap(const job& at) {
    return lm_hw_pm_get_swap_word(at.config) >> 4 * (at.config.port_idx % most_ports) & 0xF;
}

void trace_place(const job& at) {
    if (is_nimbra_a(at)) {
        chip::trace(at.device, trace_verbose, "PHY port_idx=%x!\n", lm_hw_pm_get_port_swap(at));
    } else {
        chip::trace(at.device, trace_verbose, "MAC port_idx=%x!\n", at.config.port_idx);
    }
}

// Returns the number of the port's block, or nothing if there is none. A Nimbra A has two blocks, but its first
// revision uses only one.
std::optional<uint32_t> block_number(const job& at) {
    constexpr uint32_t revision_and_metal = 0xFFF0;
    if (is_nimbra_a(at)) return at.device.chip_id & revision_and_metal && lm_hw_pm_get_port_swap(at) != 0 ? 1 : 0;

    const uint8_t port = at.config.port_idx, most = most_mac_ports(at.device.chip_cfg_id);
    if (port < most) return port;

    at.fail(trace_warning, "MAC port_idx=%d!, Don't support more than %d macports !\n", port, most);
    return {};
}

uint32_t block_at(const bank& registers, uint32_t number) {
    return registers.first_block + registers.block_bytes * number;
}

void write_swap_word(job& at, const bank& registers) {
    const uint32_t swap = lm_hw_pm_get_swap_word(at.config), id = at.device.chip_id;
    chip::trace(at.device, trace_verbose, "port_idx=0x%x; chip_rev=0x%x; Ax=0x%x; chip_id=0x%x\n", at.config.port_idx,
                id & 0xF000, 0, id & ~0xFu);
    chip::trace(at.device, trace_verbose, "led_swap=0x%x\n", swap);
    lm_reg_wr(at.device, registers.swap, is_nimbra_a(at) ? swap : swap << 16 | swap);
    lm_reg_wr(at.device, registers.second_swap, swap);
}

int enable_port(job& at, const bank& registers) {
    const std::optional<uint32_t> number = block_number(at);
    if (!number) return -1;

    trace_place(at);
    if (is_nimbra_a(at)) chip::trace(at.device, trace_verbose, "NJ_A P%d\n", *number);
    const uint32_t block = block_at(registers, *number);
    lm_reg_wr(at.device, block + led_mode, at.config.led_mode);
    chip::modify(at.device, block + registers.enable, ~registers.enable_kept | registers.enable_forced,
                 registers.enable_forced);
    return 0;
}

void lm_hw_pm_update_led_regs(job& at, uint32_t block, bool link) {
    lm_reg_wr(at.device, block + led0_speeds, link ? at.config.led0_speeds : 0);
    lm_reg_wr(at.device, block + led1_speeds, link ? at.config.led1_speeds : 0);
}

}

void lm_hw_pm_config_port_regs(job& at) {
    constexpr pm_register mode_register = global_register(0x20A), mac_reset = global_register(0x210),
                          counter_reset = global_register(0x224);
    constexpr uint64_t lane_bits = 0x3F;
    const uint64_t value = (at.read(mode_register) & ~lane_bits) | traits_of(at.config).lane_bits;

    at.write(mac_reset, 1);
    at.write(mode_register, value);
    at.write(mac_reset, 0);
    at.write(counter_reset, 15);
    os_if_udelay(100);
    at.write(counter_reset, 0);
}

int lm_hw_pm_config_port_map(job& at) {
    const int8_t routing = traits_of(at.config).routing;
    if (routing == not_routed || (is_nimbra_a(at) && at.config.port_mode > mode_2x50g))
        return at.fail(trace_warning, "The chip doesn't support port mode %d\n", at.config.port_mode);

    const bank* const registers = bank_of(at);
    if (!registers) return 0;

    if (routing != routed_as_it_is) lm_reg_wr(at.device, registers->mode, static_cast<uint32_t>(routing));
    lm_reg_wr(at.device, registers->control, mode_is_set);
    write_swap_word(at, *registers);
    return enable_port(at, *registers);
}

void lm_hw_pm_disable_port(job& at) {
    const bank* const registers = bank_of(at);
    const std::optional<uint32_t> number = registers ? block_number(at) : std::nullopt;
    if (!number) return;

    trace_place(at);
    const uint32_t block = block_at(*registers, *number);
    lm_reg_wr(at.device, block + registers->disable, 0);
    lm_reg_wr(at.device, block + led_mode, 0);
}

void lm_hw_pm_set_link_led(job& at, bool link) {
    constexpr uint8_t always_off = 2;
    const bank* const registers = bank_of(at);
    const std::optional<uint32_t> number = registers ? block_number(at) : std::nullopt;
    if (!number) return;

    const uint32_t block = block_at(*registers, *number);
    const bool lit = link && at.config.fw_led_mode != always_off;
    lm_hw_pm_update_led_regs(at, block, lit);
    if (at.config.core_type == vostrel) return;

    const char* const name = !is_nimbra_a(at) ? "NJB_A P0" : *number == 0 ? "NJ_A P0" : "NJ_A P1";
    chip::trace(at.device, trace_verbose, "%s %s\n", name, lit ? "up" : "down");
    chip::modify(at.device, block + registers->enable, link_is_down, lit ? 0 : link_is_down);
}
