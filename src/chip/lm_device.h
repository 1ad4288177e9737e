// One PCI function of an adapter: its identity, its BARs, the state of its driver, and the access to the chip's
// registers.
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

// The state of a PCI function's driver. driver/life_cycle.h shows how one state follows another.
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

inline constexpr uint16_t no_vnic = 0xFFFF; // the vnic_id after `driver chip_init` without the firmware

using mac_address = std::array<uint8_t, 6>;
using manuf_block = std::array<uint8_t, 800>; // one item of the manufacturing configuration (see firmware/manuf.h)

// The data that identifies a PCI function. If the function stops responding while the tool reads this data again, all
// old values are kept.
struct function_identity {
    uint16_t vendor_id = 0, device_id = 0, subsys_id = 0, subsys_vendor_id = 0;
    uint8_t irq = 0, pcie_lane_width = 0, pcie_lane_speed = 0;
    std::array<uint64_t, 3> bar_addr{}; // 0 if the PCI function doesn't have this BAR
    std::array<uint32_t, 3> bar_size{};

    uint32_t grc_base = 0; // where the registers that move the window are in BAR 0; 0 until the tool has found them
    uint32_t chip_id = 0;  // chip number << 16 | revision << 12 | metal << 4
    uint8_t chip_cfg_id = 0;
    uint32_t driver_flag = 0;
};

}

// clang-format off
namespace port { struct state; }
namespace classify { struct state; }
namespace traffic { struct state; }
namespace driver { struct state; }
namespace nvram { struct state; }
namespace debug { struct state; }
// clang-format on

struct lm_device : chip::function_identity {
    explicit lm_device(platform::PciFunction& io);
    ~lm_device();
    lm_device(const lm_device&) = delete;
    lm_device& operator=(const lm_device&) = delete;

    platform::PciFunction& pci_io;
    drv_state state = drv_state::found;
    // If this is a virtual function, its ids and BARs come from the SR-IOV capability of its parent, the physical
    // function, and not from its own configuration space.
    bool is_vf = false;
    // Where the physical function is on the PCI bus. For a virtual function this is its parent, whose bus number may be
    // lower than its own.
    platform::Location parent;
    uint8_t pf_num = 0, vf_num = 0; // numbers from 0: pf_num in the PCI device, vf_num in the physical function
    uint32_t func_num = 0;          // device * 8 + function
    uint8_t vf_index = 0;           // the virtual function's number among all virtual functions of the adapter, from 0

    // The virtual functions of this physical function: the firmware's id of the first one, how many there can be, how
    // many are enabled, and whether the firmware has given them their queues.
    uint16_t first_vf_id = 0, max_vfs = 0, num_vfs = 0;
    bool vfs_configured = false;

    // The number of the chip's ports, the PCI function's port, and its svif, the number of the source that a frame
    // comes from.
    uint8_t num_ports = 0, port_num = 0, svif = 0;
    uint16_t vnic_id = 0;

    chip::mac_address perm_mac{}, mac_addr{};
    uint32_t fw_version = 0, link_cfg = 0;
    uint8_t protocol = 0, features = 0; // bits 0, 1 and 2 of the features are the flags W, M and MF of um_dev_info_t
    bool vpd_present = false;
    uint8_t manuf_valid = 0; // which parts of the configuration were read from the board: bits of manuf_valid_bit
    chip::manuf_block shared_cfg{}, port_cfg{}, func_cfg{};

    // The present settings, and those that are restored when the driver is unloaded.
    chip::settings settings, setup_settings;
    chip::rings rings;
    // What the driver has reserved, the newest last (see instance/resources.h).
    std::vector<lm_resource_desc_t> resources;
    std::vector<chip::loan> loans; // memory and ids that the adapter may still use, because it didn't stop
    bool last_func = false;        // whether this function was set up last of all functions of its adapter
    chip::reported_link link;
    chip::statistics stats;

    chip::hwrm_channel hwrm;
    chip::interrupts intr;

    // The state that higher modules keep for this PCI function. Each module reaches its own state with its C++ function
    // state_of. These members stand last, so that they are destroyed before all others.
    std::shared_ptr<port::state> port;
    std::shared_ptr<classify::state> classify;
    std::shared_ptr<traffic::state> traffic;
    std::shared_ptr<driver::state> driver;
    std::shared_ptr<nvram::state> nvram;
    std::shared_ptr<debug::state> debug;
};

// Identifies a PCI function: reads its ids, where its BARs are, and which chip it belongs to. After that, the
// function's driver is in the state SETUP. Returns 0, or -1 if the driver wasn't in the state FOUND, the PCI function
// doesn't respond or its BAR 0 has no address.
int um_setup_drv(lm_device& device);
// Reads the PCI function's ids, BARs and chip again, in any state of the driver. If the driver isn't loaded, also calls
// chip::default_settings. Returns 0, or 1 if the PCI function doesn't respond or its BAR 0 has no address. In that case
// the old data is kept.
int lm_get_dev_info(lm_device& device);
// Sets perm_mac, the PCI function's own MAC address, to a default that contains the function's number. It is used if
// the board's NVRAM has no address yet.
void lm_get_shmem_info(lm_device& device);

// Read or write a register of the chip. They return 0, or -1 if the access fails or the driver hasn't reached the state
// SETUP.
int um_grc_read(lm_device& device, uint32_t address, uint32_t* value);
int um_grc_write(lm_device& device, uint32_t address, uint32_t value);
// Read or write a register of the chip in any state of the driver. If the PCI function doesn't respond, lm_reg_rd
// returns all ones, and lm_reg_wr does nothing.
uint32_t lm_reg_rd(lm_device& device, uint32_t address);
void lm_reg_wr(lm_device& device, uint32_t address, uint32_t value);

// Read or write 32 bits of the PCI function's configuration space, in its first 256 bytes. They return 0, or -1 if the
// access fails or the driver hasn't reached the state SETUP.
int um_pcicfg_read(lm_device& device, uint32_t offset, uint32_t* value);
int um_pcicfg_write(lm_device& device, uint32_t offset, uint32_t value);

// Read or write NBYTES bytes (1, 2, 4 or 8) of BAR 0, 1 or 2. They return 0, or -1 if an argument is invalid, the
// access fails, or the driver hasn't reached the state SETUP.
int um_bar_read(lm_device& device, uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t* value);
int um_bar_write(lm_device& device, uint8_t bar, uint32_t offset, uint32_t nbytes, uint64_t value);
int um_bar_write_buffer(lm_device& device, uint8_t bar, uint32_t offset, std::span<const uint32_t> dwords);

namespace chip {

// Whether the adapter still responds. Call this after you have written a register, because a write doesn't fail if the
// adapter has left the bus. Every read then returns all ones.
bool answers(lm_device& device);

inline constexpr uint32_t pcie_ep_fid = 0x2000; // selects the PCI function whose registers the PCIe block shows
void admit_function(lm_device& device, uint32_t function);

// Sets the bits of MASK in a register to those of VALUE. If the read fails, nothing is written.
void modify(lm_device& device, uint32_t address, uint32_t mask, uint32_t value);
// Reads a register again and again until its bits of MASK are equal to WANTED. Returns false if this doesn't happen in
// time, or if the PCI function doesn't respond.
[[nodiscard]] bool poll(lm_device& device, uint32_t address, uint32_t mask, uint32_t wanted, patience wait);

// Writes a line to the trace. The line begins with the PCI function's place on the PCI bus.
void trace(const lm_device& device, host::trace_point code, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

// Returns the state in SLOT, which is one of the pointers at the end of lm_device. If there is none yet, it is created.
template <class State> State& made(std::shared_ptr<State>& slot) {
    if (!slot) slot = std::make_shared<State>();
    return *slot;
}

}
