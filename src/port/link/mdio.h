// Reads and writes the registers of an external 10GBASE-T PHY over the MDIO bus.
#pragma once
#include "host/time.h"
#include "port/pm_intf.h"

namespace port {

struct phy_register {
    uint8_t mmd;
    uint16_t number;
};
inline constexpr phy_register pma_control = {1, 0};

struct copper_phy {
    lm_device& device;
    uint8_t address;

    uint16_t read(phy_register reg) const { return pm_intf_miim_c45_read(device, address, reg.mmd, reg.number); }
    void write(phy_register reg, uint32_t value) const {
        pm_intf_miim_c45_write(device, address, reg.mmd, reg.number, static_cast<uint16_t>(value));
    }

    // Changes the bits of MASK to those of VALUE. Returns false if they had these values already; then nothing is
    // written.
    bool change(phy_register reg, uint32_t mask, uint32_t value) const {
        const uint32_t before = read(reg), after = (before & ~mask) | value;
        if (after != before) write(reg, after);
        return after != before;
    }

    bool await(phy_register reg, bool (*is_there)(uint16_t value), chip::patience wait) const {
        for (uint32_t i = 0; i < wait.polls; ++i) {
            if (is_there(read(reg))) return true;
            os_if_udelay(wait.us);
        }
        return false;
    }
};

}
