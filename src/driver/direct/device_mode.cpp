// Sets which frames a PCI function receives: all frames of its port, or only those to its own address if several PCI
// functions share the port.
#include "classify/lookups/contexts.h"
#include "driver/config.h"
#include "driver/direct/steps.h"
#include "driver/filters.h"
#include "driver/state.h"
#include <utility>

namespace {

using namespace direct;

void add_own_context(lm_device& device, const cfa_l2_filter_t& filter) {
    uint32_t index = 0;
    if (lm_cfa_add_prof_l2_ctxt_tcam_record(device, classify::rx, filter, classify::any_index, &index) != 0)
        return chip::trace(device, trace_error, "No L2 context is left for the function's address\n");

    driver::state_of(device).rx_l2_ctxt_idx.push_back(index);
    const auto [source, target] = driver::default_route(device, classify::rx);
    lm_cfa_cfg_prof_ctxt_remap(device, classify::rx, index, source, target);
}

void receive_by_address(lm_device& device) {
    if (driver::vnic_is_anothers(device)) return;

    // Stopping the PCI function also removes these L2 contexts. But the stop may fail before it gets that far, so they
    // are also removed when the driver is unloaded.
    chip::on_release(device, [&device] { lm_del_l2_ctxt_tcam_records(device); });
    add_own_context(device, {.present = cfa_l2_filter_t::has_mac, .mac = device.perm_mac});
    if (device.driver_flag & chip::p3)
        add_own_context(device, {.present = cfa_l2_filter_t::has_t_mac, .t_mac = device.perm_mac});
}

void route_interface(lm_device& device, classify::engine side, driver::route way) {
    lm_cfa_cfg_spif_ctxt(device, side, device.pf_num, way.source, way.target);
}

void configure_single_function(lm_device& device) {
    constexpr reg re_loopback_header{0x14AF01C}, re_interface{0x14AF024}, rxp_loopback_header{0x21F01C};
    constexpr reg rxp_interface{0x21F024}, te_header{0x242F00C}, te_interfaces{0x242F020};
    constexpr uint32_t header = 0x001C0403, interface = 0x89;
    if (device.is_vf) {
        receive_by_address(device);
    } else if (!driver::vnic_is_anothers(device)) {
        route_interface(device, classify::rx, driver::default_route(device, classify::rx));
    }
    write(device, {{re_loopback_header, header},
                   {re_interface, interface},
                   {rxp_loopback_header, header},
                   {rxp_interface, interface}});

    route_interface(device, classify::tx, driver::default_route(device, classify::tx));
    write(device, {{te_header[device.pf_num], header}, {te_interfaces, interface * 0x01010101}});
}

}

void lm_cfg_device_mode(lm_device& device) {
    if (device.settings.device_mode != chip::device_mode::npar) return configure_single_function(device);

    receive_by_address(device);
    route_interface(device, classify::tx, driver::default_route(device, classify::tx));
}

void lm_del_l2_ctxt_tcam_records(lm_device& device) {
    for (const uint32_t index : std::exchange(driver::state_of(device).rx_l2_ctxt_idx, {}))
        lm_cfa_del_prof_l2_ctxt_tcam_record(device, classify::rx, index);
}
