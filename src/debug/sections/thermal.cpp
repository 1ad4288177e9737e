// `cdbg temp`: shows the temperatures that the firmware has measured. It can also give the firmware false temperatures,
// to test how the firmware reacts.
#include "formats/firmware/thermal.h"
#include "debug/anchors.h"
#include "debug/sections/lines.h"
#include "debug/structures/values.h"
#include "debug/text.h"
#include "formats/firmware/management.h"
#include "shell/display.h"
#include "shell/util.h"
#include "shell/yield.h"
#include <bit>
#include <cstdlib>

namespace {

using namespace firmware;
using debug::fetch;
using debug::firmware_view;
using debug::section_flags;
using debug::store;
using debug::view;
using shell::args;
using shell::refuse;

constexpr const char* sensor_types[] = {"PCIE", "PortMacro", "AVS_TMON1", "AVS_TMON2"};

struct located : thermal_block {
    uint32_t address; // 0 if this firmware has no thermal block

    uint32_t sensor(uint32_t index) const { return sensor_table + index * uint32_t{sizeof(thermal_sensor)}; }
    uint32_t flags_address() const { return address + uint32_t{offsetof(thermal_block, host_flags)}; }
};

std::optional<located> locate() {
    std::array<uint32_t, 6> dwords{};
    uint32_t address = 0;
    if (cdbg_mgmt_shmem_addr(dwords, address) != 0) return {};
    return located{std::bit_cast<thermal_block>(dwords), address};
}

std::optional<located> existing_block() {
    const auto block = locate();
    return block && block->address ? block : std::nullopt;
}

// Writes a value into the firmware's memory, and returns whether it was accepted. The address is checked first: if the
// firmware has crashed, its sensor table may lead anywhere, even to registers.
bool write(uint32_t address, uint32_t value, uint32_t lasting = 0xFFFFFFFF) {
    return cdbg_addr_valid(firmware_view(), address) &&
           hwrm_dbg_write_direct(address, firmware_view(), {&value, 1}) == 0 &&
           debug::has_taken(firmware_view(), address, value, lasting);
}

// Writes the flags by which the host asks the firmware for something. The two request flags aren't compared afterwards,
// because the firmware clears them as soon as it has seen them.
bool write_flags(const located& block, uint32_t flags) {
    return write(block.flags_address(), flags, ~uint32_t{injection_requested | history_requested});
}

bool cdbg_temp_set_flags(uint32_t value, uint32_t mask) {
    const auto block = existing_block();
    if (!block) return false;

    const uint32_t flags = (block->host_flags & ~mask) | (value & mask);
    if (flags == block->host_flags || write_flags(*block, flags)) return true;
    say("Failed to write thermal shmem host flags\n");
    return false;
}

void show_sensor(const thermal_sensor& sensor) {
    say("%12s: %u øC\n", sensor.type < std::size(sensor_types) ? sensor_types[sensor.type] : "unknown",
        sensor.temperature);
    say("%12s: idx %u, (", "", sensor.next_sample);
    for (size_t sample = 0; sample < std::min<size_t>(sensor.sample_count, std::size(sensor.samples)); sample++)
        say(sample ? ", %u" : "%u", sensor.samples[sample]);
    say(")\n");
    if (sensor.last_valid && sensor.bad_readings)
        say("%12s: Last valid %u øC, bad %u øC; Total bad %u\n", "", sensor.last_valid, sensor.last_bad,
            sensor.bad_readings);
}

void cdbg_temp_show_sensor_table(const located& block) {
    for (uint32_t index = 0; index < block.sensors; index++)
        show_sensor(debug::fetch_as<thermal_sensor>(firmware_view(), block.sensor(index)));
}

// Prints the temperatures of a firmware that has no thermal block.
void cdbg_temp_show_sensors() {
    const auto shared = debug::find_management_memory();
    if (!shared.address) return say("Failed to get mgmt shmem address\n");
    if (shared.bytes.empty()) return say("Failed to read mgmt shmem\n");

    cdbg_print_title("*", "thermal");
    say("  PCIE:      %u øC\n", get(shared.bytes, mgmt_shmem["pcie_temperature"]));
    say("  PortMacro: %u øC\n", get(shared.bytes, mgmt_shmem["pm_temperature"]));
}

void clear_statistics() {
    const auto block = existing_block();
    for (uint32_t index = 0; block && index < block->sensors; index++)
        if (!write(block->sensor(index) + uint32_t{offsetof(thermal_sensor, bad_readings)}, 0))
            return say("Failed to write num_bad of temperature sensor %d\n", index);
}

// Waits until the firmware has taken the previous false temperatures, because it can't take new ones before. Returns
// false if its flags can't be read.
bool wait_for_firmware(located& block) {
    constexpr int most_waits = 50;
    for (int waits = 0; block.host_flags & injection_requested; waits++) {
        if (waits == most_waits)
            throw debug::failure{"Not injected: the firmware hasn't taken the previous temperatures yet"};
        dg_delay_us_yield(100'000);
        if (hwrm_dbg_read_direct(block.flags_address(), firmware_view(), {&block.host_flags, 1}) != 0) return false;
    }
    return true;
}

void cdbg_temp_inject(std::span<const uint32_t> temperatures) {
    auto block = existing_block();
    if (!block) return;
    if (temperatures.empty()) return say("Error: no injecting temperature\n");
    if (!(block->host_flags & injection_enabled)) return say("Error: injection is not enabled\n");
    if (!wait_for_firmware(*block)) return say("Failed to read thermal shmem host flags\n");

    for (uint32_t index = 0; index < std::min<size_t>(temperatures.size(), block->sensors); index++) {
        if (write(block->sensor(index) + uint32_t{offsetof(thermal_sensor, injected)}, temperatures[index])) continue;
        say("Failed to write injecting temperature %d\n", index);
        break;
    }
    if (!write_flags(*block, block->host_flags | injection_requested)) say("Failed to start temperature injection\n");
}

// One of the chip's temperature monitors. It has four registers, one after the other: control, enable, hold and data.
struct monitor {
    const char* name;
    uint32_t control;

    // Returns the last COUNT of the monitor's registers. The monitor doesn't change its value while they are read.
    debug::dwords sample(uint32_t count) const {
        const uint32_t enable = control + 4, hold = control + 8, end = control + 16;
        if (fetch(view::host, enable) & 1) {
            store(view::host, enable, 1);
            store(view::host, enable, 0);
            dg_delay_ms_yield(10);
        }
        store(view::host, hold, 1);
        debug::dwords held(count);
        const int status = hwrm_dbg_read_direct(end - count * 4, view::host, held);
        store(view::host, hold, 0);
        if (status != 0) throw debug::failure{"The temperature monitor can't be read"};
        return held;
    }
};
constexpr monitor monitors[] = {{"PortMacro", 0x04010178}, {"PCIE     ", 0x04010188}};
constexpr uint32_t adc_bits = 0x3FF;
constexpr const char* monitor_heading = "Block temperature       DAC     scaled\n"
                                        "-----------------       ---     ---------\n";

void show_monitor(const monitor& it, uint32_t reading, int hundred_thousandths) {
    const int magnitude = std::abs(hundred_thousandths);
    say(" %s              %03x     %s%d.%05d\n", it.name, reading, hundred_thousandths < 0 ? "-" : "",
        magnitude / 100000, magnitude % 100000);
}

void read_nimbra_monitors(bool verbose) {
    if (verbose) say("  T = 410.04-(0.48705*DAC) = (41004000-(48705*DAC))/100000\n");
    say(monitor_heading);
    for (const monitor& it : monitors) {
        const debug::dwords held = it.sample(4);
        show_monitor(it, held.back(), 41004000 - 48705 * static_cast<int>(held.back() & adc_bits));
        if (verbose) shell::print(disp_32bit_array(held, it.control));
    }
}

void read_skarrow_monitors(bool verbose) {
    if (verbose) say(" T = 483.6 - (0.5986 * ADC_data[9:0])\n");
    say("\n  KELVO TMON ADC Data\tScaled\n---------------------\t------------\n");
    if (shell::run(cdbg_interp, {"tmon2", "1", "5"}) != TCL_OK) throw debug::failure{Tcl_GetStringResult(cdbg_interp)};
    Tcl_ResetResult(cdbg_interp);
}

void read_tavik_monitors(bool verbose) {
    const bool reads_high = cur_chip_rev == 0;
    if (verbose) say("  T = 477.5 - (0.5894 * DAC_DATA)%s\n", reads_high ? " * 92 / 95" : "");
    say(monitor_heading);
    for (const monitor& it : monitors) {
        const uint32_t reading = it.sample(1).back() & adc_bits;
        const int ten_thousandths = 4775000 - 5894 * static_cast<int>(reading);
        show_monitor(it, reading, 10 * (reads_high ? ten_thousandths * 92 / 95 : ten_thousandths));
    }
}

void show_module(uint32_t port, formats::bytes module) {
    constexpr uint32_t is_qsfp = 1 << 8;
    const auto value = [&](const member& field) { return static_cast<uint16_t>(get(module, field)); };
    const uint16_t warning = value(omdmi_port_data["htemp_warn_thres"]);
    if (!warning) return;

    debug::print("Port%d %s module:  %søC  warn(%s) alarm(%s)     %s\n", port,
                 get(module, omdmi_port_data["config"]) & is_qsfp ? "QSFP" : "SFP+",
                 debug::in_degrees(value(omdmi_port_data["cur_temp"])), debug::in_degrees(warning),
                 debug::in_degrees(value(omdmi_port_data["htemp_alarm_thres"])),
                 debug::in_volts(value(omdmi_port_data["cur_volt"])));
}

void show_modules() {
    constexpr const member& ports = mgmt_shmem["port_data"];
    constexpr uint32_t least_size = 304; // a shorter record doesn't contain the module's thresholds
    const view from = firmware_view();
    const auto view_number = static_cast<unsigned>(from);
    const auto shared = debug::find_management_memory();
    if (shared.bytes.empty())
        return say("Error: invalid offset: view=0x%x, offset=0x%x\n", view_number, shared.address);

    const uint32_t count = std::min<uint32_t>(get(shared.bytes, mgmt_shmem["phy_port_cnt"]), ports.holds.count);
    for (uint32_t port = 0; port < count; port++) {
        const uint32_t address = get(shared.bytes, ports, port);
        if (!cdbg_addr_valid(from, address))
            return say("Error: Port%d: invalid shmem offset: view=0x%x, offset=0x%x\n", port, view_number, address);

        // Only the part before the LLDP configuration is printed, so the rest isn't read.
        const auto record = debug::fetch_bytes(from, address, mgmt_port_info["lldp_cfg"].offset);
        if (const uint32_t size = get(record, mgmt_port_info["size"]); size < least_size)
            return say("Error: Port%d: port_data.size(%dB) should be %dB\n", port, size, least_size);
        show_module(port, bytes_of(record, mgmt_port_info["omdmi_data"]));
    }
    say("\n");
}

int cdbg_temp_read(args, section_flags flags) {
    if (debug::is_nimbra()) {
        read_nimbra_monitors(flags.verbose);
    } else if (debug::is_skarrow()) {
        read_skarrow_monitors(flags.verbose);
    } else if (debug::is_tavik()) {
        read_tavik_monitors(flags.verbose);
    } else {
        debug::say_unsupported_chip();
    }
    say("\n");
    show_modules();
    return TCL_OK;
}

int help(args, section_flags) {
    say("cdbg temp { show [hist] | read | stats [on|off|clear] | inject [on|off|<temp0,temp1,...>] | query }\n"
        " #Temperature commands\n #<tempN>: fake temperature of sensor N, ignored if zero.\n");
    return TCL_OK;
}

int show(args words, section_flags flags) {
    if (words.empty()) {
        cdbg_temp_show(flags);
    } else if (shell::view(words[0]) != "hist") {
        say("Unknown show option\n");
    } else if (cdbg_temp_set_flags(history_requested, history_requested)) {
        say("Dumped temperature history to firmware trace buffer\n");
    }
    return TCL_OK;
}

// Sets FLAG if WORD is "on", and clears it if WORD is "off". Returns false if WORD is neither.
bool switch_flag(std::string_view word, thermal_flag flag) {
    if (word != "on" && word != "off") return false;
    cdbg_temp_set_flags(word == "on" ? flag : 0u, flag);
    return true;
}

int statistics(args words, section_flags) {
    if (words.empty()) return refuse("Missing stats option\n");
    if (shell::view(words[0]) == "clear") {
        clear_statistics();
    } else if (!switch_flag(shell::view(words[0]), statistics_enabled)) {
        say("Unknown stats option\n");
    }
    return TCL_OK;
}

int inject(args words, section_flags) {
    constexpr size_t most_sensors = 16;
    if (words.empty()) return refuse("Missing inject option\n");
    if (shell::view(words[0]) == "on") shell::run(shell::interpreter(), {"ts_at_end", "cdbg temp inject off"});
    if (!switch_flag(shell::view(words[0]), injection_enabled))
        cdbg_temp_inject(parse_num_list(Tcl_GetString(words[0]), ',', most_sensors));
    return TCL_OK;
}

int query(args, section_flags) { return refuse("Command query is only available in twdxmt\n"); }

struct option {
    const char* name;
    int (*run)(args words, section_flags flags);
};
// clang-format off
constexpr option options[] = {
    {"help", help}, {"show", show}, {"read", cdbg_temp_read}, {"stats", statistics}, {"inject", inject},
    {"query", query}, {}};
// clang-format on

}

void cdbg_temp_show(section_flags) {
    const auto block = locate();
    if (!block) return;
    if (!block->address) return cdbg_temp_show_sensors();

    cdbg_print_title("*", "thermal");
    say("%12s: %u\n", "Polls", block->polls);
    say("%12s: %u øC\n", "Temperature", block->temperature);
    say("%12s: 0x%x\n", "Host Flags", block->host_flags);
    if (block->history || block->history_size)
        say("%12s: 0x%x, %u bytes\n", "History Mem", block->history, block->history_size);
    say("%12s: %u (0x%08x)\n", "Sensors", block->sensors, block->sensor_table);
    cdbg_temp_show_sensor_table(*block);
    say("\n");
}

int cdbg_temp(args words, section_flags flags) {
    if (words.empty()) return show(words, flags);
    const option* const chosen = shell::find_row(nullptr, words[0], options);
    return chosen ? chosen->run(words.subspan(1), flags) : refuse("Unknown command argument\n");
}
