#include "driver/life_cycle.h"
#include "chip/instance/rings.h"
#include "classify/state.h"
#include "device/env.h"
#include "driver/bring_up.h"
#include "driver/config.h"
#include "driver/direct.h"
#include "driver/state.h"
#include "formats/maker.h"
#include "host/console.h"
#include "host/host.h"
#include "port/phy.h"
#include "traffic/service.h"
#include <algorithm>
#include <tuple>

namespace {

// The numbers that the driver passes to lm_hw_alloc_resource_id for each kind of ring. In the firmware's numbering, the
// number for transmit rings stands for RX, and the number for receive rings stands for ROCE_CMPL.
enum pool : uint8_t { completion_pool = 0, transmit_pool = 2, receive_pool = 3, aggregation_pool = 4 };

constexpr char no_adapter[] = "The adapter doesn't answer.";

std::array<bool, 1040> vnic_taken; // for all devices: which VNICs are in use

int fail(const lm_device& device, const char* message, host::trace_point at = trace_error) {
    chip::trace(device, at, "%s\n", message);
    return -1;
}

// Starts the chip, either through the firmware or by writing its registers. The tool doesn't ask the management
// processor how much of the chip must be started: it starts each PCI function in the same way, whether or not another
// PCI function is in use.
int lm_chip_init(lm_device& device) {
    constexpr uint32_t function_level_load = 264;
    driver::state& own = driver::state_of(device);
    own.load_code = function_level_load;
    const int status = hwrm_get_mode() != 0 ? hwrm_init(device) : lm_init_common_chip_part(device);
    if (status != 0) return status;

    own.load_done = own.common_init_done = true;
    if (maker::has(device.chip_id >> 16, maker::forgets_address)) lm_get_shmem_info(device);
    return 0;
}

// Stops the chip. The firmware stops it if the firmware has started it, whatever the mode is now.
int lm_chip_stop(lm_device& device) { return device.hwrm.brought_up ? hwrm_fini(device) : driver::stop_blocks(device); }

void clear_interrupt_counts(lm_device& device) {
    device.intr.intr_cnt = device.intr.intr_rounds = device.intr.last_intr = 0;
}

int um_chip_init(lm_device& device) {
    clear_interrupt_counts(device);
    um_intr_enable(device, false);
    return lm_chip_init(device) == 0 ? 0 : fail(device, "lm_chip_init failed.");
}

int um_chip_start(lm_device& device) {
    const host::critical_section no_interrupts;
    if (um_init_resc(device) != 0) return -1;

    driver::write_placement(device);
    for (uint32_t ring = 0; ring < device.rings.rx.size(); ++ring) lm_post_buffers(device, ring, nullptr, false);
    for (uint32_t ring = 0; ring < device.rings.agg.size(); ++ring) lm_post_buffers(device, ring, nullptr, true);
    return lm_init_phy(device) == 0 ? 0 : fail(device, "Debug Break Message: lm_init_phy failed.");
}

bool ejects_statistics(const lm_device& device) {
    return device.pf_num == 0 && !device.is_vf && device.settings.stat_ejection;
}

void add_ejection_ring(lm_device& device) {
    chip::settings& settings = device.settings;
    ++settings.agg_ring_cnt;
    ++settings.cag_ring_cnt[chip::agg_cmp];
    chip::on_release(device, [&settings] {
        --settings.agg_ring_cnt;
        --settings.cag_ring_cnt[chip::agg_cmp];
    });
}

// Reserves an id for each ring, and stores the ids in IDS. The resource stack also remembers each id, because the
// firmware may later replace the one in IDS.
bool um_hw_ring_alloc(lm_device& device, pool from, const char* name, std::span<uint16_t> ids) {
    for (uint16_t& place : ids) {
        uint32_t id = 0;
        if (lm_hw_alloc_resource_id(device, from, id) != 0) {
            chip::trace(device, trace_error, "um_init_drv: allocated Physcial %s Ring Failed\n", name);
            return false;
        }
        chip::lend(device, [from, id](lm_device&) { lm_hw_free_resource_id(from, id); });
        place = static_cast<uint16_t>(id);
    }
    return true;
}

// Reserves the ids of the completion rings. The transmit, receive and aggregation slots with the same index share a
// completion ring. If the chip writes the counters of flows to a ring, this ring gets a completion ring of its own.
bool take_completion_ids(lm_device& device) {
    auto& slots = device.rings.cag_ring_hw_id;
    std::vector<uint16_t> ids(std::max(slots[chip::tx_cmp].size(), slots[chip::rx_cmp].size()));
    if (ejects_statistics(device)) ids.emplace_back();
    if (ejects_statistics(device) && slots[chip::agg_cmp].size() != ids.size()) {
        fail(device, "Debug Break Message: Chip initialization failed with ejection STAT.");
        return false;
    }
    if (!um_hw_ring_alloc(device, completion_pool, "COMP", ids)) return false;

    for (auto& of_kind : slots) std::copy_n(ids.begin(), std::min(ids.size(), of_kind.size()), of_kind.begin());
    return true;
}

bool um_get_free_cid(lm_device& device) {
    const auto free = std::ranges::find(vnic_taken, false);
    if (free == vnic_taken.end()) {
        fail(device, "um_init_drv: allocated VNIC Failed");
        return false;
    }
    *free = true;
    chip::lend(device, [free](lm_device&) { *free = false; });
    device.vnic_id = static_cast<uint16_t>(free - vnic_taken.begin());
    return true;
}

bool take_ids(lm_device& device) {
    chip::rings& rings = device.rings;
    return um_hw_ring_alloc(device, transmit_pool, "TX", rings.tx_ring_hw_id) &&
           um_hw_ring_alloc(device, receive_pool, "RX", rings.rx_ring_hw_id) &&
           um_hw_ring_alloc(device, aggregation_pool, "AGG", rings.agg_ring_hw_id) && take_completion_ids(device) &&
           um_get_free_cid(device);
}

int initialise(lm_device& device) {
    if (ejects_statistics(device)) add_ejection_ring(device);
    if (lm_alloc_resc(device) != 0 || !take_ids(device)) return -1;
    if (um_chip_init(device) != 0) {
        host::trace(trace_error, nullptr, "Chip initialization failed.\n");
        return -1;
    }

    um_intr_attach(device, [](lm_device& served) { um_isr_handler(served); });
    if (um_chip_start(device) == 0 && chip::answers(device)) return 0;

    lm_chip_stop(device); // the chip uses the rings, whose memory is freed next
    return fail(device, "Debug Break Message: Chip initialization failed.");
}

int initialise_chip_only(lm_device& device) {
    device.vnic_id = chip::no_vnic;
    if (lm_alloc_resc(device) != 0 || um_init_resc(device) != 0) return -1;
    if (um_chip_init(device) == 0) {
        if (chip::answers(device)) return 0;
        lm_chip_stop(device);
    }
    return fail(device, "Debug Break Message: Chip initialization failed.");
}

// Loading the driver finds out facts about the PCI function, such as its port. This function makes sure that they are
// forgotten when the driver is unloaded. One bit of driver_flag is kept: it says whether TPA is on, which is a setting,
// and lm_reset_lmdev_config resets it.
void forget_when_released(lm_device& device) {
    const uint32_t flags = device.driver_flag & ~chip::tpa_enabled;
    auto learned = std::tie(device.num_ports, device.port_num, device.svif, device.first_vf_id, device.max_vfs);
    const auto before = std::apply([](auto... values) { return std::tuple(values...); }, learned);
    chip::on_release(device, [&device, flags, learned, before]() mutable {
        device.driver_flag = flags | (device.driver_flag & chip::tpa_enabled);
        learned = before;
    });
}

// Loads the driver. Ctrl-C has no effect until the load has succeeded or failed. Otherwise, the chip would keep its
// rings, because the tool can't unload a driver that is loaded only partly.
int leave_setup(lm_device& device, int (*steps)(lm_device&), drv_state reached) {
    const host::hold_ctrl_c until_loaded;
    if (!chip::answers(device)) return fail(device, no_adapter);

    chip::take_back_lent(device);
    chip::push_marker(device);
    forget_when_released(device);
    if (steps(device) != 0) {
        um_util_free_resources(device);
        device.vnic_id = 0;
        return -1;
    }
    device.state = reached;
    return 0;
}

bool is_loaded(const lm_device& device) {
    return device.state == drv_state::initialized || device.state == drv_state::running ||
           device.state == drv_state::chip_initialized_only;
}

void return_to_setup(lm_device& device) {
    const host::critical_section no_interrupts;
    um_intr_enable(device, false);
    device.state = drv_state::setup;
    um_util_free_resources(device);
    clear_interrupt_counts(device);
    device.link = {};
    device.stats = {.flows = std::move(device.stats.flows)}; // only `stats clear` removes the flows' counters
    *device.driver = {};
    classify::state_of(device) = {};

    device.settings = device.setup_settings;
    lm_reset_lmdev_config(device);
    device.vnic_id = 0;
}

}

int um_init_drv(lm_device& device) {
    if (device.state != drv_state::setup) {
        chip::trace(device, trace_error, "Expecting SETUP state. Current state is %d\n",
                    static_cast<int>(device.state));
        return -1;
    }
    // The driver announces new frames and buffers to the chip in BAR 1.
    if (device.bar_addr[1] == 0) return fail(device, "BAR 1 of this device has no address: restart the computer");
    return leave_setup(device, initialise, drv_state::initialized);
}

int um_chip_init_drv(lm_device& device) {
    if (device.state != drv_state::setup) return fail(device, "Expecting SETUP state.");
    return leave_setup(device, initialise_chip_only, drv_state::chip_initialized_only);
}

int um_start_drv(lm_device& device) {
    if (device.state != drv_state::initialized && device.state != drv_state::running &&
        device.state != drv_state::paused)
        return fail(device, "Inappropriate state transfer.");
    if (!chip::answers(device)) return fail(device, no_adapter);

    const host::critical_section no_interrupts;
    lm_stats_zero_mirror(device);
    um_attach_timer(device);
    um_intr_enable(device, true);
    device.state = drv_state::running;
    return 0;
}

int um_unload_drv(lm_device& device) {
    if (!is_loaded(device)) return fail(device, "ERROR: Wrong driver state - must be \"RUNNING\" or \"INITIALIZED\"!");

    const host::hold_ctrl_c until_unloaded;
    if (device.intr.timer_attached) um_detach_timer(device);
    device.state = drv_state::unloading;
    const bool stopped = lm_chip_stop(device) == 0;
    const bool quiet = um_set_intr(device, 0) == 0;
    return_to_setup(device);
    return stopped && quiet && chip::answers(device) ? 0 : -1;
}

int um_fini_drv(lm_device& device) {
    if (is_loaded(device)) {
        um_unload_drv(device);
    } else if (device.last_func) { // this is only a message: nothing is reset here
        chip::trace(device, trace_verbose, "Reseting the chip[%x:%x]\n", device.pci_io.location().bus, device.func_num);
    }
    device.state = drv_state::unloaded;
    um_util_free_resources(device);
    return 0;
}

void driver::attach_to_devices() { device::set_driver({um_fini_drv, um_poll}); }
