// A simulated board whose port configuration a test can change, and whose ports the test can bring up.
#pragma once
#include "adapter/chip.h"
#include "adapter/parts/port_macro.h"
#include "bench.h"
#include "chip/firmware/manuf.h"
#include "port/bring_up.h"
#include "port/link/steps.h"
#include "port/phy.h"
#include <gtest/gtest.h>

struct PortBench : Bench {
    // The places of settings in the NVRAM, as byte offsets. The first line is for the item that all ports share, the
    // second line for the item of a single port.
    enum : uint32_t { board_word = 132, port_mode = 184, second_phy = 185, lane_maps = 188, polarity = 192 };
    enum : uint32_t { leds = 148, flow = 164, eee = 168, phy = 176, fec = 183, pins = 200, second_phy_type = 208 };

    adapter::Chip& chip = board->inside();
    adapter::PortMacro& macro = chip.own<adapter::PortMacro>();
    lm_device& first = device();
    std::string& said = console.written;

    explicit PortBench(std::string_view words = "") : Bench(words) { refresh(); }

    static lm_device& function(size_t port) { return *br_devices()[port]->device; }

    void set_shared(uint32_t offset, std::vector<uint8_t> bytes) { change(NVM_TYPE_SCFG, 0, offset, bytes); }
    void set_port(uint32_t offset, std::vector<uint8_t> bytes, uint16_t port = 0) {
        change(NVM_TYPE_PCFG, port, offset, bytes);
    }

    // Brings up a port. Returns the link's speed as the tool reads it, and checks that the simulated chip has the same
    // speed.
    uint32_t bring_up(uint8_t speed_code = chip::speed_autoneg, uint8_t port = 0) {
        function(port).settings.req_line_speed = speed_code;
        lm_init_port(function(port));
        return link(port);
    }
    uint32_t link(uint8_t port = 0) {
        uint32_t medium;
        const bool up = um_phy_get_link_state(function(port), medium);
        const uint32_t speed = up ? port::macro_of(first).ports[port].link_speed : 0;
        EXPECT_EQ(speed, chip.ports[port].line_speed()) << said;
        return speed;
    }

    uint16_t core(uint8_t device, uint8_t lane, uint16_t reg) { return macro.core.read({1, device, 0, lane, reg}); }
    uint32_t grc(uint32_t address) { return chip.registers.read(address); }

    size_t times_said(std::string_view text) const {
        size_t times = 0;
        for (size_t at = 0; (at = said.find(text, at)) != std::string::npos; ++at) ++times;
        return times;
    }

private:
    void change(uint16_t type, uint16_t ordinal, uint32_t offset, const std::vector<uint8_t>& bytes) {
        const auto slot = chip.nvram.find_item(type, ordinal) - chip.nvram.directory().data();
        ASSERT_EQ(chip.nvram.modify_item(static_cast<uint32_t>(slot), offset, bytes), HWRM_ERR_SUCCESS);
        refresh();
    }
    void refresh() {
        for (size_t i = 0; i < br_devices().size(); ++i) lm_read_dev_info(function(i));
    }
};
