// Checks the PCIe link and the chip's first two PCIe functions.
#include "chip/lm_device.h"
#include "debug/sections/endpoint.h"
#include "debug/sections/health/checks.h"

using namespace debug;
using namespace debug::endpoint;
using chip::pcie_ep_fid;

namespace {

constexpr uint32_t functions = 2;

// Selects the PCIe function whose registers are read next. Returns false if there is no such function. All registers of
// a missing function have the same value, so two of them are compared.
bool select_function(uint32_t function) {
    return selected(pcie_ep_fid, function, tl_control_1).all != host_reg(identity).all;
}

// Returns how often the PCIe link had to recover. The history has a byte for each time, and ends at a byte that is 0 or
// 0xFF.
uint32_t count_recoveries(reg older, reg newer) {
    uint32_t count = 0;
    for (uint64_t history = uint64_t{older.all} << 32 | newer.all;; history >>= 8, ++count) {
        if (const auto cause = static_cast<uint8_t>(history); cause == 0 || cause == 0xFF) return count;
    }
}

void report_link(uint32_t function) {
    const reg link = host_reg(link_status);
    if (link(16, 19) < 3)
        print("\nPF%u: Non-GEN3 detected: 0x%x\n, Lane Width: 0x%x\n", function, link(16, 19), link(20, 25));
    if (link(0, 1)) print("ASPM enabled: 0x%x\n", link(0, 1));

    const reg history_0 = host_reg(recovery_hist_0), history_1 = host_reg(recovery_hist_1);
    if (const uint32_t count = count_recoveries(history_0, history_1); count > 1) {
        print("PCIE(recovery_hist_0) = 0x%x \nPCIE(recovery_hist_1) = 0x%x \n", history_0, history_1);
        print("PF%u PCIe recover %u times\n", function, count);
    }
}

std::string details(reg status, const char* name) {
    return fill("(0x%x): do \"reg read $::PCIE(%s) -detail \" for details", {status, name});
}

void check_function(findings& found, uint32_t f) {
    constexpr uint32_t status_errors = 0xF9000000, link_is_up = 0x6000;
    constexpr uint32_t harmless_tl_bits = 1 << 18 | 1 << 8, advisory = 1 << 13;

    const reg command = host_reg(status_command);
    if (!command[2]) found.error("PF%u Bus master cleared !!! (0x%x)\n", f, command);
    if (!command[1]) found.error("PF%u MEM master cleared !!! (0x%x)\n", f, command);
    if (command.all & status_errors) found.error("PF%u PCIE err bit(s) set: 0x%x\n", f, command.all & status_errors);
    if (const reg r = host_reg(tl_rst_ctrl); r(2, 3))
        found.error("PF%u PCIE link training has been hold off (0x%x)\n", f, r);

    if (const reg r = host_reg(dl_status); r.all != link_is_up) {
        found.error("PF%u PCI link error %s\n", f, details(r, "dl_status"));
        if (const reg capability = host_reg(link_capability); capability(0, 3) != 3)
            found.error("PCI link cap %s\n", details(capability, "link_capability_ip_blk"));
    }
    if (const reg r = host_reg(tl_ctrlstat_5); r.all & ~harmless_tl_bits)
        found.error("PF%u PCI uncorrectable error %s\n", f, details(r, "tl_ctrlstat_5"));
    if (const reg r = host_reg(dlattn_vec); r.all)
        found.error("PF%u PCI correctable error %s\n", f, details(r, "dlattn_vec"));
    if (const reg r = host_reg(corr_err_status); r.all & ~advisory)
        found.error("PF%u PCI correctable error %s\n", f, details(r, "corr_err_status"));
    if (const reg r = host_reg(device_status); r[21]) found.error("PF%u PCI non-posted req pending (0x%x) \n", f, r);
}

}

void hwdiag_pcie_pf_state(findings& found) {
    constexpr unsigned is_virtual = 16, hides_function_1 = 11;
    if (const reg id = host_reg(pcie_ep_fid); id[is_virtual]) found.error("PCIE non-PF id!! 0x%x\n", id);

    uint32_t visible = functions;
    for (uint32_t function = 0; function < functions; ++function) {
        if (!select_function(function)) continue;
        report_link(function);
        if (host_reg(tl_control_1)[hides_function_1]) visible = 1;
        break;
    }
    for (uint32_t function = 0; function < visible; ++function) {
        if (select_function(function)) check_function(found, function);
    }
}
