// Prints the state of the IPC block, which controls the chip's pins: power and reset, interrupts from outside, LEDs and
// GPIOs.
#include "debug/sections/lines.h"
#include "shell/display.h"

using namespace debug;

namespace {

constexpr uint32_t ipc = 0x04010000, gpio_mux_sel = 0x324;

// clang-format off
constexpr const char* jtag_targets[] = {"lv", "avs", "cpu", "avs_e"};
constexpr const char* port_modes[] = {"1x40G", "1x50G", "2x25G", "2x20G", "2x10G"};
constexpr const char* led_modes[] = {
    "MAC1", "PHY1", "PHY2", "PHY3", "MAC2", "PHY4",  "PHY5",  "PHY6",
    "MAC3", "PHY7", "PHY8", "PHY9", "MAC4", "PHY10", "PHY11", "PHY12"};
constexpr flag led_speeds[] = {
    {0, "0:<=1G "}, {1, "1:10G "}, {2, "2:20G "}, {3, "3:25G "}, {4, "4:40G "}, {5, "5:50G "}, {6, "6:100G "}};
// clang-format on

// The interrupts of several signals: a register that shows which interrupts have occurred, and a register that masks
// them. Each signal has two interrupts, one when it rises and one when it falls.
struct interrupts {
    reg status, mask;

    std::string edge(unsigned bit, const char* sign) const {
        return status[bit] ? std::string(mask.when(bit, "", "*")) + sign : "";
    }
    std::string signal(const std::string& name, unsigned rise, unsigned fall) const {
        const std::string marks = edge(rise, "+") + edge(fall, "-");
        return marks.empty() ? "" : name + marks + " ";
    }

    // Returns the text for COUNT signals of the same kind, such as the faults of four links. The bit for a signal's
    // fall is four bits above the one for its rise.
    std::string group(const char* title, char letter, unsigned first, unsigned count) const {
        std::string text;
        for (unsigned n = 0; n < count; ++n) text += signal(format("%c%u", letter, n), first + n, first + n + 4);
        return text.empty() ? "" : title + text;
    }
    std::string pairs(unsigned count) const {
        std::string text;
        for (unsigned n = 0; n < count; ++n) text += signal(format("p%u", n), 2 * n, 2 * n + 1);
        return text;
    }
};

std::string events_of(uint32_t number, const interrupts& row) {
    if (!row.status.all) return "";

    switch (number) {
    case 0: return row.status.when(0, "addrErr ") + row.signal("VmainPor", 4, 5) + row.signal("PERST", 6, 7);
    case 1:
        return row.group("extSigDet:", 'p', 0, 2) + row.group("phyLasi:", 'p', 8, 2) + row.signal("energyDet", 16, 17);
    case 2:
        return row.group("localFault:", 'L', 0, 4) + row.group("remoteFault:", 'L', 8, 4) +
               row.group("linkInt:", 'L', 16, 4);
    case 3: return "lnkChg:" + row.pairs(4);
    case 4: return row.signal("phyBusy", 0, 1);
    default: return "gpio:" + row.pairs(8);
    }
}

void show_lanes(const char* name, const registers& led, uint32_t offset) {
    const reg r = led[offset];
    print("%10s[%08x]@%x|p0-lane%d p1-lane%d p2-lane%d p3-lane%d\n", name, r, offset, r(0, 1), r(4, 5), r(8, 9),
          r(12, 13));
}

void show_speeds(const char* name, const registers& led, uint32_t offset, unsigned width) {
    const auto lane = [&](unsigned n) { return led[offset](n * width, n * width + width - 1); };
    print("%10s[%08x]@%x|lane0:%x lane1:%x lane2:%x lane3:%x\n", name, led[offset], offset, lane(0), lane(1), lane(2),
          lane(3));
}

void show_port_led(const registers& led, uint32_t port) {
    const uint32_t at = 0x64 + 20 * port;
    const auto speeds = [&](const char* name, uint32_t offset) {
        print("%10s[%08x]@%x|%s\n", name, led[offset], offset, led[offset].flags(led_speeds));
    };
    const reg mode = led[at], control = led[at + 12];
    print("\n p%d   mode[%08x]@%x|%d:%s\n", port, mode, at, mode(0, 3), led_modes[mode(0, 3)]);
    speeds("spd0_en", at + 4);
    speeds("spd1_en", at + 8);
    print("      ctrl[%08x]@%x|traffic(Ovride=%d val=%d) blink(En=%d rateEn=%d rate=%x)\n", control, at + 12,
          control[0], control[4], control[8], control[12], control(20, 31));
    speeds("mac", at + 16);
}

// Returns a letter for each of 16 pins, in groups of four.
std::string letters(uint32_t pins, char set, char clear) {
    std::string text;
    for (unsigned pin = 0; pin < 16; ++pin) {
        text += pins >> pin & 1 ? set : clear;
        if (pin % 4 == 3) text += ' ';
    }
    return text;
}

void show_gpio_block(view owner, const registers& block) {
    const auto row = [&](const char* name, uint32_t offset, char set, char clear) {
        const reg pins = block[offset];
        print("%12s[%08x]@%08x|%s%s\n", name, pins, block.base + offset, letters(pins(0, 15), set, clear),
              letters(pins(16, 31), set, clear));
    };
    print(" %s\n", label(owner));
    row("gpioIntEn", 0x0, 'E', '.');
    row("outSet", 0xC, 'H', '.');
    row("ioCtrl", 0x4, 'I', 'O');
    row("inVal", 0x8, 'H', '.');
}

}

void cdbg_show_ipc(section_flags flags) {
    constexpr uint32_t otp_config = 0x2C4, otp_words = 16, first_otp_row = 8, interrupt_rows = 6;

    print("ipc @%x\n", ipc);
    const registers r(view::host, ipc,
                      {{0x2A0, 6}, {0x174, 1}, {gpio_mux_sel, 3}, {otp_config, otp_words}, {0x360, 18}});
    print("            VmainPorSt@2a0-2a8| Vmain=%d -%d +%d\n", r[0x2A0][0], r[0x2A4](0, 7), r[0x2A8](0, 7));
    print("            PerstPorSt@2ac-2b4|!PERST=%d +%d -%d\n", r[0x2AC][0], r[0x2B0], r[0x2B4]);
    print(" pcie_altclk_sel[%08x]@174| bypassOtp=%d\n", r[0x174], r[0x174][0]);
    print("    gpio_mux_sel[%08x]@324| \t\t\t//see cdbg gpio\n", r[gpio_mux_sel]);
    print(" smb_i2c_mux_sel[%08x]@328| \t\t\t//see cdbg i2c\n", r[0x328]);
    print(" jtag_compliance[%08x]@32c| sel=%s\n", r[0x32C], jtag_targets[r[0x32C](0, 1)]);
    print("         otp row8-23[]@2c4-300|\n%s",
          disp_32bit_array(std::span(r.words).subspan(otp_config / 4, otp_words), first_otp_row * 4));

    print("   i  intSt     mask   offset  *=intEn +=lo2hi -=hi2lo\n");
    for (uint32_t row = 0; row < interrupt_rows; ++row) {
        const uint32_t at = 0x360 + 12 * row;
        print("   %d %08x %08x@%x-%x|%s\n", row, r[at], r[at + 4], at, at + 4, events_of(row, {r[at], r[at + 4]}));
    }
    print("\n");
    if (flags.verbose) registers(view::host, ipc, first_generation() ? 234 : 236).dump_paragraph();
}

void cdbg_show_ipc_led(section_flags) {
    constexpr uint32_t base = ipc + 0x200;

    print("ipc:led @%x\n", base);
    const registers led(view::host, base, {{0x54, 17}});
    const reg control = led[0x60];
    const uint32_t mode = led[0x54](0, 3);
    print(" port_mode[%08x]@54|%d:%s\n", led[0x54], mode, mode < std::size(port_modes) ? port_modes[mode] : "unknown");
    show_lanes("swap", led, 0x58);
    show_lanes("act_swap", led, 0x5C);
    print("      ctrl[%08x]@60|linkStBypass=%d speedModeBypass=%d Capture=%d\n", control, control[0], control[4],
          control[8]);
    show_speeds("resol_spd", led, 0x8C, 8);
    show_speeds("raw_spd", led, 0x90, 8);
    show_speeds("spd_mode", led, 0x94, 4);
    show_port_led(led, 0);
    show_port_led(led, 1);
    print("\n");
}

void cdbg_show_gpio(section_flags) {
    const reg owners = host_reg(ipc + gpio_mux_sel);
    const registers of_ape(view::ape, 0x6020033C, 4), of_rodod(view::rodod, 0xB001133C, 4);
    print("GPIOs: muxSel:A=ape,C=rodod,N=normalFunc    11 1111 1111 2222 2222 2233\n"
          "                                0123 4567 8901 2345 6789 0123 4567 8901\n"
          "                                ==== ==== ==== ==== ==== ==== ==== ====\n");
    print("  gpioMuxSel[%08x]@04010324|%s%s\n", owners, letters(owners(0, 15), 'C', 'A'),
          letters(owners(16, 31), 'C', 'N'));
    show_gpio_block(view::ape, of_ape);
    show_gpio_block(view::rodod, of_rodod);
    print("\n");
}
