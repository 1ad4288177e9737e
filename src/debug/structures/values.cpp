#include "debug/structures/values.h"
#include "debug/format.h"
#include "formats/chip_cfg.h"
#include "formats/names.h"
#include "formats/requests/hwrm_names.h"
#include "shell/print.h"
#include <ctime>

namespace {

using bytes = std::span<const uint8_t>;

struct region {
    uint32_t start;
    const char* format;
};
constexpr region regions[] = {{0xC0000000, "nvram[0x%x]"},      {0x61640000, "BONO(b0tcm[0x%x])"},
                              {0x61600000, "BONO(atcm[0x%x])"}, {0x61440000, "KONG(b0tcm[0x%x])"},
                              {0x61400000, "KONG(atcm[0x%x])"}, {0x61200000, "TANG(scpad[0x%x])"},
                              {0x61000000, "APE(scpad[0x%x])"}, {0x00100000, "RODOD(scpad[0x%x])"}};

constexpr const char* chips[] = {"nimbra (NJ_A) ",
                                 "skarrow2 (KQ2_A) ",
                                 "fpga (NJB_E) ",
                                 "nimbra (NJB_A) ",
                                 "skarrow fpga (KQ_E) ",
                                 "skarrow (KQ_A) ",
                                 "tavik fpga (TQ_E) ",
                                 "tavik (TQ_A) ",
                                 "Quillet FPGA (QJ_E) ",
                                 "Quillet ASIC (QJ_A) ",
                                 "tavikB0 fpga (TQB_E) ",
                                 "tavikB0 (TQB_A) ",
                                 "skarrow2 fpga Zebu (KQ2_E_ZEBU) ",
                                 "skarrow2 fpga Vertex7 (KQ2_E_FPGA_V7) ",
                                 "skarrow2 fpga UltraScale (KQ2_E_FPGA_US) ",
                                 "skarrow2 Palladium (KQ2_E_PLD) ",
                                 "Moss Hollow (RV418K) ",
                                 "skarrow2 (KQ2_A_ZEBU) ",
                                 "Tavik2 fpga Zebu (TQ2_E_ZEBU) ",
                                 "Tavik2 fpga UltraScale (TQ2_E_FPGA_US) ",
                                 "Tavik2 fpga Vertex7 (TQ2_E_FPGA_V7) ",
                                 "Tavik2 (TQ2_A_ZEBU) ",
                                 "Tavik2 (TQ2_A) ",
                                 "Not Valid"}; // skarrow_large
static_assert(std::size(chips) == chip_cfg::count);

// The bits of the processor's Configurable Fault Status Register, in the order in which they are printed.
struct fault {
    int bit;
    const char* meaning;
};
constexpr fault faults[] = {
    {7, "mmfsr[7] MMARVALID: MMAR holds a valid fault address"},
    {4, "mmfsr[4] MSTKERR: stacking for an exception entry has caused one or more access violations."},
    {3, "mmfsr[3] MUNSTKERR: unstack for an exception return has caused one or more access violations."},
    {1, "mmfsr[1] DACCVIOL: the processor attempted a load or store at a location that does not permit the operation."},
    {0,
     "mmfsr[0] IACCVIOL: the processor attempted an instruction fetch from a location that does not permit execution."},
    {15, "bfsr[7] BFARVALID: BFAR holds a valid fault address."},
    {12, "bfsr[4] STKERR: stacking for an exception entry has caused one or more BusFaults."},
    {11, "bfsr[3] UNSTKERR: unstack for an exception return has caused one or more BusFaults."},
    {10, "bfsr[2] IMPRECISERR: a data bus error has occurred, but the return address in the stack frame is not related "
         "to the instruction that caused the error."},
    {9, "bfsr[1] PRECISERR: a data bus error has occurred, and the PC value stacked for the exception return points to "
        "the instruction that caused the fault."},
    {8, "bfsr[0] IBUSERR: instruction bus error."},
    {25, "ufsr[9] DIVBYZERO: the processor has executed an SDIV or UDIV instruction with a divisor of 0."},
    {24, "ufsr[8] UNALIGNED: the processor has made an unaligned memory access."},
    {19, "ufsr[3] NOCP: the processor has attempted to access a coprocessor."},
    {18, "ufsr[2] INVPC: the processor has attempted an illegal load of EXC_RETURN to the PC, as a result of an "
         "invalid context, or an invalid EXC_RETURN value."},
    {17, "ufsr[1] INVSTATE: the processor has attempted to execute an instruction that makes illegal use of the EPSR."},
    {16, "ufsr[0] UNDEFINSTR: the processor has attempted to execute an undefined instruction."},
};

// clang-format off
constexpr formats::code_name async_events[] = {
    {0x00, "LINK_STATUS_CHANGE"},         {0x01, "LINK_MTU_CHANGE"},            {0x02, "LINK_SPEED_CHANGE"},
    {0x03, "DCB_CONFIG_CHANGE"},          {0x04, "PORT_CONN_NOT_ALLOWED"},      {0x05, "LINK_SPEED_CFG_NOT_ALLOWED"},
    {0x06, "LINK_SPEED_CFG_CHANGE"},      {0x07, "PORT_PHY_CFG_CHANGE"},        {0x08, "RESET_NOTIFY"},
    {0x09, "ERROR_RECOVERY"},             {0x0A, "RING_MONITOR_MSG"},           {0x10, "FUNC_DRVR_UNLOAD"},
    {0x11, "FUNC_DRVR_LOAD"},             {0x12, "FUNC_FLR_PROC_CMPLT"},        {0x20, "PF_DRVR_UNLOAD"},
    {0x21, "PF_DRVR_LOAD"},               {0x30, "VF_FLR"},                     {0x31, "VF_MAC_ADDR_CHANGE"},
    {0x32, "PF_VF_COMM_STATUS_CHANGE"},   {0x33, "VF_CFG_CHANGE"},              {0x34, "LLFC_PFC_CHANGE"},
    {0x35, "DEFAULT_VNIC_CHANGE"},        {0x36, "HW_FLOW_AGED"},               {0x37, "DEBUG_NOTIFICATION"},
    {0x38, "EEM_CACHE_FLUSH_REQ"},        {0x39, "EEM_CACHE_FLUSH_DONE"},       {0x3A, "TCP_FLAG_ACTION_CHANGE"},
    {0x3B, "EEM_FLOW_ACTIVE"},            {0x3C, "EEM_CFG_CHANGE"},             {0x3D, "ZQLIB_DEFAULT_VNIC_CHANGE"},
    {0x3E, "ZQLIB_LINK_STATUS_CHANGE"},   {0x3F, "QUIESCE_DONE"},               {0x40, "DEFERRED_RESPONSE"},
    {0x41, "PFC_WATCHDOG_CFG_CHANGE"},    {0x42, "ECHO_REQUEST"},               {0x43, "PHC_MASTER"},
    {0x44, "PPS_TIMESTAMP"},              {0x45, "ERROR_REPORT"},               {0x46, "MAX_RGTR_EVENT_ID"},
    {0xFE, "FW_TRACE_MSG"},               {0xFF, "HWRM_ERROR"},
};
// clang-format on

// The firmware counts time in tenths of a second.
struct period {
    explicit period(uint32_t ticks)
        : weeks(ticks / 6048000), days(ticks / 864000 % 7), hours(ticks / 36000 % 24), minutes(ticks / 600 % 60),
          seconds(ticks % 600 / 10.0) {}

    uint32_t weeks, days, hours, minutes;
    double seconds;
};

std::string disp_uptime(uint32_t ticks) { return debug::elapsed(ticks) + " since POR"; }

std::string disp_time_since_por(uint32_t ticks) { return ticks ? disp_uptime(ticks) : "NOT UPDATE"; }

std::string disp_timestamp(uint32_t ticks) {
    const period time(ticks);
    std::string text = time.weeks ? format("%dW", time.weeks) : "";
    if (!text.empty() || time.days) text += format("%dd", time.days);
    if (!text.empty() || time.hours) text += format("%02d:", time.hours);
    if (!text.empty() || time.minutes) text += format("%02d:", time.minutes);
    return text + format("%-9.1f%s", time.seconds, text.empty() ? " sec" : "");
}

// DATE is in seconds, but its days are counted as if each year had 16 months of 32 days.
std::string disp_date(uint32_t date) {
    if (!date) return "date not available";

    const uint32_t days = date / 86400, hour = date / 3600 % 24;
    return format("%d %d/%d %02d:%02d:%02d %s", days / 512 + 2000, days / 32 % 16, days % 32, (hour + 11) % 12 + 1,
                  date / 60 % 60, date % 60, hour < 12 ? "AM" : "PM");
}

std::string calendar_time(time_t seconds) {
    tm parts{};
    char text[26];
    return asctime_r(gmtime_r(&seconds, &parts), text);
}

std::string disp_ver4(uint32_t version) { return formats::dotted_bytes(version); }

std::string disp_chip_id(uint32_t config) {
    constexpr uint32_t ours = chip_cfg::nimbra_b, fast_boot = 0x80, emulator = 0x40;
    const uint32_t id = config & 0x3F;
    std::string text = id < std::size(chips) ? chips[id] : "Not Valid";
    if (config & fast_boot) text += "Fastboot mode";
    if (config & emulator) text += ", Palladium";
    return id == ours ? text : text + format(", diag compiled for %s", chips[ours]);
}

std::string disp_temperature(uint32_t degrees) {
    return degrees == 0 ? "INVALID" : degrees == 255 ? "OVERFLOW" : format("%d øC", degrees);
}

std::string disp_fixed_point(uint16_t value) {
    return format("0x%04x: %s øC", value, debug::in_degrees(value).c_str());
}

std::string disp_thermal_state(uint32_t state) {
    constexpr const char* states[] = {"INVALID", "BOOT", "NORMAL", "REDUCED", "CRITICAL"};
    return states[state < std::size(states) ? state : 0];
}

std::string disp_arm_fault_status(uint32_t status) {
    std::string text;
    for (const auto& [bit, meaning] : faults)
        if (status >> bit & 1) text += format("\n%s", meaning);
    return text;
}

std::string disp_target_id(uint32_t target) {
    constexpr const char* groups[] = {"BCAST", "ALL_IPC", "ALL_PF", "ALL_VF", "PF_VF"};
    constexpr uint32_t first_group = 0x3FFB, ape = 0x100;
    const uint32_t id = target & 0x3FFF, port = target >> 14;
    if (id >= first_group) return format("P%d:%-10s", port, groups[id - first_group]);
    return id == ape ? format("%-13s", "APE") : format("P%d:0x%04x      ", port, id);
}

const char* event_name(uint16_t id) { return name_of(async_events, id, "Unknown decode"); }

std::string disp_async_event_id(uint32_t info) { return format("%-25s %08x", event_name(info & 0xFF), info >> 8); }

std::string ring_id(uint32_t ring) {
    return ring >= 0xFFFE ? format("%-7s", ring == 0xFFFF ? "IPC" : "NONE") : format("0x%04x ", ring);
}

std::string id_set(bytes set, const char* (*name)(uint16_t)) {
    std::string text = "{";
    for (uint16_t id = 0; id < set.size() * 8; id++)
        if (set[id / 8] >> id % 8 & 1) text += format("%s, ", name(id));
    return text + '}';
}

// Formats DATA, which consists of elements of WIDTH bytes. FORMAT has one conversion for each element.
std::string each(const char* format, bytes data, size_t width) {
    std::vector<debug::value> values;
    for (; !data.empty(); data = data.subspan(width)) values.emplace_back(firmware::value_of(data.first(width)));
    return debug::fill(format, values);
}

std::string disp_mac_addr(bytes address) { return each("%02x-%02x-%02x-%02x-%02x-%02x", address, 1); }

std::string disp_ipv6_addr(bytes address) { return each("%x:%x:%x:%x:%x:%x:%x:%x", address, 2); }

std::string disp_hex_bytes(bytes buffer) {
    std::string text = "\n";
    for (size_t line = 0; line < 64; line += 16) {
        text += format("  %04zx:", line);
        for (const uint8_t byte : buffer.subspan(line, 16)) text += format(" %02x", byte);
        text += '\n';
    }
    return text + "  ...\n";
}

std::string disp_cpu_mem_location(uint32_t address) {
    for (const region& within : regions)
        if (address >= within.start) return debug::fill(within.format, {address - within.start});
    return format("Unknown(0x%x)", address);
}

std::string disp_channel_id(uint8_t channel) {
    constexpr const char* processors[] = {"MGMT", "RT=", "KONG", "BONO", "INTERNAL"};
    constexpr int first_root = 0x10, first_processor = 0x20, last_processor = 0x24, first_vf = 0x80;
    if (channel < first_root) return format("PF%d", channel);
    if (channel < first_processor) return format("Root PF%d", channel - first_root);
    if (channel <= last_processor) return processors[channel - first_processor];
    return channel >= first_vf ? format("VF%d", channel - first_vf) : format("UNKNOWN CHNL %d", channel);
}

}

namespace debug {

std::string in_words(firmware::form shown, bytes data) {
    using enum firmware::form;
    const auto value = static_cast<uint32_t>(firmware::value_of(data));
    const auto half = static_cast<uint16_t>(value);
    switch (shown) {
    case location: return disp_cpu_mem_location(value);
    case nvram_offset: return format("nvram[0x%05x]", value);
    case version: return disp_ver4(value);
    case uptime: return disp_uptime(value);
    case since_power_on: return disp_time_since_por(value);
    case timestamp: return disp_timestamp(value);
    case date: return disp_date(value);
    case calendar: return calendar_time(value);
    case chip_config: return disp_chip_id(value);
    case temperature: return disp_temperature(value);
    case fixed_point: return disp_fixed_point(half);
    case voltage: return format("0x%04x: ", value) + in_volts(half);
    case thermal_state: return disp_thermal_state(value);
    case dword_count: return format("%d bytes (applicable to ZV2 only)", value * 4);
    case dma_length: return value < 0xFFFF ? format("0x%05x", value * 4) : ">=0xFFFF";
    case mbufs: return format("%d mbuf (%d bytes)", value, value * 128);
    case channel: return disp_channel_id(data[0]);
    case target: return disp_target_id(value);
    case event: return disp_async_event_id(value);
    case ring: return ring_id(value);
    case request: return hwrm_req_name(half);
    case error: return hwrm_err_name(half);
    case fault_status: return disp_arm_fault_status(value);
    case text: return text_of(data);
    case version64: return each("%d.%d.%d.%d", data, 2);
    case mac: return disp_mac_addr(data);
    case ipv6: return disp_ipv6_addr(data);
    case host_address: return format("%03lx%08x", firmware::value_of(data) >> 32, value);
    case request_set: return id_set(data, hwrm_req_name);
    case event_set: return id_set(data, event_name);
    case sfp_eeprom: return disp_sfp_eeprom(data);
    case hex_dump: return disp_hex_bytes(data);
    case dcbx_entries: return "\ndcbx_app_cfg[0]:\ndcbx_app_cfg[1]:";
    default: return std::to_string(value);
    }
}

std::string elapsed(uint32_t tenths) {
    const period time(tenths);
    std::string text = time.weeks ? format("%02d week%s", time.weeks, time.weeks > 1 ? "s " : " ") : "";
    if (!text.empty() || time.days) text += format("%d day%s", time.days, time.days > 1 ? "s " : " ");
    if (!text.empty() || time.hours) text += format("%2d hr ", time.hours);
    if (!text.empty() || time.minutes) text += format("%2d min ", time.minutes);
    return text + format("%03.1f sec", time.seconds);
}

std::string in_degrees(uint16_t fixed_point) {
    const int thousandths = static_cast<int16_t>(fixed_point) * 1000 / 256;
    return format("%.3f", thousandths / 1000.0);
}

std::string in_volts(uint16_t tenth_millivolts) {
    return format("%u.%04u V", tenth_millivolts / 10000, tenth_millivolts % 10000);
}

}
