// One PCI function of the adapter: its identity, its BARs and the window to the chip's registers.
#pragma once
#include "chip/firmware/channel.h"
#include "chip/instance/chains.h"
#include "chip/instance/interrupts.h"
#include "chip/instance/link.h"
#include "chip/instance/resources.h"
#include "chip/instance/settings.h"
#include "chip/instance/statistics.h"
#include "chip/sizes.h"
#include "host/trace.h"

enum class drv_state : uint32_t {
    unloaded,
    found,
    setup,
    initialized,
    running,
    shutdown,
    paused,
    wol,
    chip_initialized_only,
    unloading
};

namespace chip {

inline constexpr uint16_t no_vnic = 0xFFFF; // after a bare chip init

using mac_address = std::array<uint8_t, 6>;
using manuf_block = std::array<uint8_t, 800>; // an item of the manufacturing configuration

}

// clang-format off
namespace port { struct state; }
namespace classify { struct state; }
namespace traffic { struct state; }
namespace driver { struct state; }
namespace nvram { struct state; }
namespace debug { struct state; }
// clang-format on

struct lm_device {
    explicit lm_device(platform::PciFunction& io);
    ~lm_device();
    lm_device(const lm_device&) = delete;
    lm_device& operator=(const lm_device&) = delete;

    platform::PciFunction& pci_io;
    drv_state state = drv_state::found;
    bool is_vf = false;             // its ids and BARs come from its parent's SR-IOV capability, not from its own space
    platform::Location parent;      // the physical function, which may be on the bus before a virtual one's
    uint8_t pf_num = 0, vf_num = 0; // its number, and the virtual one's place there
    uint32_t func_num = 0;          // device * 8 + function
    uint8_t vf_index = 0;           // the virtual function's number among all of its adapter, counted from 0

    // Virtual functions of a physical one: the firmware's ids, those enabled, and whether it gave them their queues.
    uint16_t first_vf_id = 0, max_vfs = 0, num_vfs = 0;
    bool vfs_configured = false;

    uint16_t vendor_id = 0, device_id = 0, subsys_id = 0, subsys_vendor_id = 0;
    uint8_t irq = 0, pcie_lane_width = 0, pcie_lane_speed = 0;
    std::array<uint64_t, 3> bar_addr{}; // 0: not present
    std::array<uint32_t, 3> bar_size{};

    uint32_t grc_base = 0; // the window registers' place in BAR 0; 0 until it is found
    uint32_t chip_id = 0;  // device id << 16 | revision << 12 | metal << 4
    uint8_t chip_cfg_id = 0;
    uint32_t driver_flag = 0;
    uint8_t num_ports = 0, port_num = 0, svif = 0; // of the chip; the function's port and source interface
    uint16_t vnic_id = 0;

    chip::mac_address perm_mac{}, mac_addr{};
    uint32_t fw_version = 0, link_cfg = 0;
    uint8_t protocol = 0, features = 0; // bit 0 W, 1 M, 2 MF
    bool vpd_present = false;
    uint8_t manuf_valid = 0; // what was read from the board: bits of manuf_valid_bit
    chip::manuf_block shared_cfg{}, port_cfg{}, func_cfg{};

    chip::settings settings, setup_settings; // as they are, and as an unload brings them back
    chip::rings rings;
    std::vector<lm_resource_desc_t> resources; // the newest last
    std::vector<chip::loan> loans;             // of loads that the adapter didn't see the end of
    bool last_func = false;                    // of its adapter's functions that were set up
    chip::reported_link link;
    chip::statistics stats;

    chip::hwrm_channel hwrm;
    chip::interrupts intr;

    // What the upper rooms keep of the function, each behind a state_of of its own. They go before all of the above.
    std::shared_ptr<port::state> port;
    std::shared_ptr<classify::state> classify;
    std::shared_ptr<traffic::state> traffic;
    std::shared_ptr<driver::state> driver;
    std::shared_ptr<nvram::state> nvram;
    std::shared_ptr<debug::state> debug;
};

// FOUND to SETUP: reads the function's identity, BARs and chip. 0, or -1 when it doesn't answer.
int um_setup_drv(lm_device& device);
int lm_get_dev_info(lm_device& device);    // the same again, in any state
void lm_get_shmem_info(lm_device& device); // perm_mac becomes that of a board which has none in its NVRAM yet

// Registers of the chip. From SETUP on: 0, or -1 when the function doesn't answer.
int um_grc_read(lm_device& device, uint32_t address, uint32_t* value);
int um_grc_write(lm_device& device, uint32_t address, uint32_t value);
uint32_t lm_reg_rd(lm_device& device, uint32_t address); // in any state; all ones when the function doesn't answer
void lm_reg_wr(lm_device& device, uint32_t address, uint32_t value);

// The first 256 bytes of its configuration space, by dwords. From SETUP on: 0, or -1.
int um_pcicfg_read(lm_device& device, uint32_t offset, uint32_t* value);
int um_pcicfg_write(lm_device& device, uint32_t offset, uint32_t value);

// BARs 0 to 2, by bytes 1, 2, 4 or 8 wide. From SETUP on: 0, or -1 with a trace that says why not.
int um_bar_read(lm_device& device, uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t* value);
int um_bar_write(lm_device& device, uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t value);
int um_bar_write_buffer(lm_device& device, uint8_t bar, uint32_t offset, std::span<const uint32_t> dwords);

namespace chip {

bool answers(lm_device& device); // a write doesn't tell, and an adapter that has left the bus reads as all ones

inline constexpr uint32_t pcie_ep_fid = 0x2000; // the function that the PCIe block's registers show
void admit_function(lm_device& device, uint32_t function);

// The bits of MASK become those of VALUE. Nothing is written to a function that doesn't answer the read.
void modify(lm_device& device, uint32_t address, uint32_t mask, uint32_t value);
// Looks, and after each wait again, until the bits of MASK are WANTED. False: they never were, or nobody answers.
[[nodiscard]] bool poll(lm_device& device, uint32_t address, uint32_t mask, uint32_t wanted, patience wait);

// A line of the trace that names the function.
void trace(const lm_device& device, host::trace_point code, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// What a slot of lm_device holds, made at its first use.
template <class State> State& made(std::shared_ptr<State>& slot) {
    if (!slot) slot = std::make_shared<State>();
    return *slot;
}

}
