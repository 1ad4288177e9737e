#include "driver/commands/buffers.h"
#include "device/device.h"
#include "driver/commands/options.h"
#include "driver/direct.h"
#include "driver/direct/steps.h"
#include "host/console.h"

namespace {

constexpr uint32_t buffer_bytes = 128;

constexpr struct {
    const char* name;
    void (*run)(lm_device& device);
} steps[] = {{"tx", direct::lm_init_tx_buffer_manager},
             {"rx", direct::share_out_receive_buffers},
             {"map", direct::map_receive_queues},
             {}};

const chip::sizes* known_sizes() {
    const lm_device* const device = device::selected();
    if (!device || device->state < drv_state::setup) return nullptr; // its chip isn't known yet
    const chip::sizes& sizes = chip::sizes_of(device->chip_cfg_id);
    return sizes.ports != 0 ? &sizes : nullptr;
}

}

int tcl_al_buffer_sizes_cmd(ClientData, Tcl_Interp* interp, int, Tcl_Obj* const[]) {
    Tcl_Obj* const list = Tcl_NewListObj(0, nullptr);
    if (const chip::sizes* const sizes = known_sizes()) {
        for (const uint32_t size :
             {sizes->tx_queues, sizes->tx_bytes / buffer_bytes, sizes->rx_queues, sizes->rx_bytes / buffer_bytes})
            Tcl_ListObjAppendElement(interp, list, Tcl_NewWideIntObj(size));
    }
    return shell::answer(interp, list);
}

// Which features the chip has, and how many ports, is only known while the driver is loaded. This command also works
// without a loaded driver. So it first reads these facts from the chip, and restores the old values at its end.
int tcl_al_init_buffers_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    const shell::args words = shell::arguments(argc, argv);
    if (words.size() != 1) return shell::fail_args(interp, "tx|rx|map");
    const auto* const step = shell::find_row(interp, words[0], steps, "step");
    if (!step) return TCL_ERROR;
    if (!known_sizes())
        return shell::fail(interp, "Refused: the packet buffers are only known of a Nimbra, Skarrow or Tavik that is "
                                   "selected on PCI. Nothing was changed.");

    const host::hold_ctrl_c until_done;
    return driver::apply_to_chip(interp, "The adapter doesn't answer", [&](lm_device& device) {
        const auto before = std::tuple(device.driver_flag, device.num_ports, device.port_num);
        driver::learn_chip(device);
        if (device.settings.device_mode == chip::device_mode::npar) device.port_num = 0;
        step->run(device);
        std::tie(device.driver_flag, device.num_ports, device.port_num) = before;
        return 0;
    });
}
