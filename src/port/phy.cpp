#include "port/phy.h"
#include "formats/nvram/nvram.h"
#include "host/time.h"
#include "port/bring_up.h"
#include "port/state.h"
#include <algorithm>

namespace {

using namespace chip;

constexpr int unsupported_speed = 6;
// In a `medium` value, these bits hold the speed. Bit 16 holds the duplex mode.
constexpr uint32_t speed_bits = 0xFF00;

struct speed {
    uint8_t code;
    uint32_t mbps;
};
// The last two rows are for links with PAM4 (see is_pam4). They have the same codes as links without PAM4.
constexpr speed speeds[] = {{speed_autoneg, 0},  {speed_10m, 10},     {speed_100m, 100},    {speed_1g, 1000},
                            {speed_2500m, 2500}, {speed_10g, 10000},  {speed_20g, 20000},   {speed_25g, 25000},
                            {speed_40g, 40000},  {speed_50g, 50000},  {speed_100g, 100000}, {speed_200g, 200000},
                            {speed_50g, 50100},  {speed_100g, 100100}};
constexpr uint32_t fastest_request = 50000; // link_params has only 16 bits for a speed

constexpr uint32_t full(speed_code code) { return uint32_t{code} << 8; }
constexpr uint32_t half(speed_code code) { return full(code) | half_duplex; }

// Bits 16 to 19 of the NVRAM's link configuration hold a number from 0 to 15, which requests a speed and a duplex mode.
// This table translates the number: for example, 3 requests 100 Mb/s with half duplex. The numbers 12 to 15 request
// autonegotiation, as 0 does.
constexpr uint32_t configured_media[16] = {full(speed_autoneg), full(speed_10m), half(speed_10m),   half(speed_100m),
                                           full(speed_100m),    full(speed_1g),  full(speed_2500m), full(speed_10g),
                                           full(speed_20g),     full(speed_25g), full(speed_40g),   full(speed_50g)};

constexpr uint8_t speed_in(uint32_t medium) { return static_cast<uint8_t>(medium >> 8); }

// Returns the speed and the duplex mode to use. Usually these are the ones in ASKED. The NVRAM's link configuration is
// used instead if ASKED requests the hardware's default speed, or if the configuration has priority.
uint32_t medium_for(lm_device& device, uint32_t asked) {
    constexpr const char* caller = "lm_set_phy_link_params";
    trace(device, trace_warning, "%s: speed 0x%x\n", caller, asked & speed_bits);
    if (speed_in(asked) != speed_hardware_default && !port::state_of(device).speed_from_config) return asked;

    trace(device, trace_warning, "%s: pdev->hw_info.link_config[phy_num] = 0x%x\n", caller, device.link_cfg);
    const uint32_t medium = configured_media[device.link_cfg >> 16 & 0xF];
    trace(device, trace_warning, "%s: speed 0x%x duplex 0x%x\n", caller, medium & speed_bits, medium & half_duplex);
    return medium;
}

uint16_t flow_control_for(uint32_t request, bool follows_autoneg) {
    constexpr uint32_t receive = 1, transmit = 2, automatic = 0x80000000;
    if (request == 0) return port::flow_none;
    if (request & automatic || follows_autoneg) return port::flow_auto;
    return (request & receive ? port::flow_rx : 0) | (request & transmit ? port::flow_tx : 0);
}

// Reads the state of the link. If the firmware brings up the port, the function first waits up to a second for the
// link. It doesn't wait if the tool has brought up the port, because the tool has already waited for the link then. If
// phy_loopback is requested, it doesn't wait either: the firmware then loops the port at the MAC, which needs no link.
void lm_link_report(lm_device& device) {
    constexpr uint32_t step_ms = 10, longest_ms = 1000;
    const bool may_wait = device.hwrm.brought_up && device.settings.req_medium != phy_loopback;
    port::read_link(device);
    for (uint32_t ms = 0; may_wait && device.link.link_state != link_up && ms < longest_ms; ms += step_ms) {
        os_if_mdelay(step_ms);
        port::read_link(device);
    }
}

int fill_window(lm_device& device, port::firmware_window& window, uint32_t start) {
    constexpr uint32_t window_size = 4096;
    std::vector<uint8_t> bytes(std::min(window_size, window.item_length - start));
    hwrm_nvm_read_input read = {.dir_idx = window.dir_idx, .offset = start, .len = static_cast<uint32_t>(bytes.size())};
    if (request_data(device, HWRM_NVM_READ, formats::bytes_of(read), read.host_dest_addr, bytes) != ok) return -1;

    window.start = start;
    window.bytes = std::move(bytes);
    return 0;
}

}

uint32_t port::mbps_of(uint8_t code) {
    const speed* const found = std::ranges::find(speeds, code, &speed::code);
    return found != std::end(speeds) ? found->mbps : 0;
}

void port::report_link(lm_device& device, bool up, uint32_t mbps) {
    if (!up) return mm_indicate_link(device, link_down, device.link.link_speed);

    const speed* const found = std::ranges::find(speeds, mbps, &speed::mbps);
    const uint32_t code = found != std::end(speeds) ? found->code : uint8_t{speed_autoneg};
    mm_indicate_link(device, link_up, code << 8 | device.settings.req_medium);
}

int lm_init_phy(lm_device& device) {
    constexpr uint8_t looped_medium = 9, its_loopback_mode = 6;
    const settings& wanted = device.settings;
    vlink_params_t& params = port::state_of(device).link_params;
    params.device = &device;
    params.mac_addr = device.mac_addr;
    if (const int status = lm_set_phy_link_params(device, wanted.medium_word(), wanted.req_flow_ctrl, 0)) return status;

    params.loopback_mode = wanted.req_medium == looped_medium ? its_loopback_mode : 0;
    lm_link_report(device);
    return 0;
}

int lm_set_phy_link_params(lm_device& device, uint32_t medium, uint32_t flow_control, uint8_t phy_num) {
    port::state& state = port::state_of(device);
    vlink_params_t& params = state.link_params;
    medium = medium_for(device, medium);
    params.req_duplex[phy_num] = medium & half_duplex ? port::duplex_half : port::duplex_full;

    const speed* const found = std::ranges::find(speeds, speed_in(medium), &speed::code);
    if (found == std::end(speeds) || found->code > speed_100g) return unsupported_speed;
    params.req_line_speed[phy_num] = static_cast<uint16_t>(std::min(found->mbps, fastest_request));
    params.req_flow_ctrl[phy_num] = flow_control_for(flow_control, found->mbps == 0 && state.flow_follows_autoneg);
    return 0;
}

bool um_phy_get_link_state(lm_device& device, uint32_t& medium) {
    port::read_link(device);
    medium = device.link.link_speed;
    return device.link.link_state == link_up;
}

int lm_phy_ext_fw_open(lm_device& device, uint32_t& length) {
    port::firmware_window& window = port::state_of(device).phy_firmware;
    window = {};

    hwrm_nvm_find_dir_entry_input find = {.dir_type = NVM_TYPE_EXT_PHY};
    hwrm_nvm_find_dir_entry_output item;
    if (request(device, HWRM_NVM_FIND_DIR_ENTRY, formats::bytes_of(find), up_to(item, item.dir_idx)) != ok) return -1;
    port::firmware_window opened = {item.dir_idx, item.dir_data_length};
    if (fill_window(device, opened, 0) != 0) return -1;

    window = std::move(opened);
    length = window.item_length;
    return 0;
}

int lm_phy_ext_fw_read_dword(lm_device& device, uint32_t offset, uint32_t& dword) {
    port::firmware_window& window = port::state_of(device).phy_firmware;
    if (offset >= window.item_length) return -1;

    const uint32_t size = std::min(4u, window.item_length - offset);
    const bool at_hand = offset >= window.start && offset + size <= window.start + window.bytes.size();
    if (!at_hand && fill_window(device, window, offset) != 0) return -1;

    dword = 0;
    std::copy_n(&window.bytes[offset - window.start], size, formats::bytes_of(dword).begin());
    return 0;
}
