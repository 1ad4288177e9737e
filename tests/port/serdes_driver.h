// Runs the SerDes drivers on a simulated core without a chip. The tests call them by the functions of phyhub.h, as the
// tool does.
#pragma once
#include "port/serdes/driver.h"
#include "port/serdes/phyhub.h"
#include "serdes_bench.h"
#include <gtest/gtest.h>

// kind builds the simulated core, while type goes into the handles that the driver calls take.
// Nothing here checks that the two fit together.
struct CoreKind {
    const char* name;
    adapter::serdes::Kind kind;
    uint32_t type;
};
inline constexpr CoreKind qscf_20 = {"Qscf20", adapter::serdes::qscf, PHYHUB_CORE_QSCF};
inline constexpr CoreKind qscf_21 = {"Qscf21", with_id(adapter::serdes::qscf, 0xC0D5), PHYHUB_CORE_QSCF};
inline constexpr CoreKind qscf_16 = {"Qscf16", adapter::serdes::qscf16, PHYHUB_CORE_QSCF16};
inline constexpr CoreKind qsce_18 = {"Qsce", adapter::serdes::qsce, PHYHUB_CORE_QSCE};

using Slot = phyhub_driver_t;

struct DriverBench : SerdesBench {
    uint32_t type;
    phyhub_core_init_config_t init = {.lane_map = {4, {0, 1, 2, 3}, {0, 1, 2, 3}}, .flags = PHYHUB_INIT_VERIFY};

    explicit DriverBench(const CoreKind& of) : SerdesBench(of.kind), type(of.type) {}

    // lanes is a mask: 0xC means lanes 2 and 3, and calls for the whole core pass 0. type is read
    // anew for each handle, so probe() changes it for later calls.
    phyhub_phy_access_t handle(uint32_t lanes) { return {.access = access(lanes), .type = type}; }
    uint16_t& pcs(uint16_t reg, uint8_t lane = 0) { return core.registers.at(adapter::serdes::pcs, lane, reg); }
    uint16_t& pmd(uint16_t reg, uint8_t lane = 0) { return core.registers.at(adapter::serdes::pmd, lane, reg); }
    // Joins two bytes of the lane's variables, number 1 on top: 0x04 and 0x24 give 0x424.
    int lane_word(uint8_t lane) { return core.micro.lane_variable(lane, 1) << 8 | core.micro.lane_variable(lane, 0); }
    int core_word() { return core.micro.core_word(); }

    // Resets the core, and gives it this reference clock.
    void power_up(uint32_t clock) {
        core.reset();
        core.reference_mhz = clock == PHYHUB_REFCLK_125 ? 125 : 156.25;
        init.interface.ref_clock = clock;
    }
    int core_init() { return phyhub_core_init(handle(0), init, 0); }
    int speed(uint32_t lanes, const phyhub_phy_inf_config_t& config, uint32_t flags = 0) {
        return phyhub_phy_interface_config_set(handle(lanes), flags, config);
    }
    void start(uint32_t lanes, const phyhub_phy_inf_config_t& config) {
        // The core is initialised only if it isn't running yet, so a test can call start() again,
        // or change init first, without losing the state of the core. The lanes and the speed are
        // set up each time.
        const bool microcode_runs = pmd(core.design.core_released.reg) & 0x8000;
        if (!microcode_runs || !core.registers.get(core.design.core_released)) { EXPECT_EQ(core_init(), 0); }
        EXPECT_EQ(phyhub_phy_init(handle(lanes), {}), 0);
        EXPECT_EQ(speed(lanes, config), 0);
    }

    template <class Operation, class... Args> int set(uint32_t lanes, Operation Slot::*slot, Args&&... args) {
        return phyhub_call(handle(lanes), slot, args...);
    }
    // Keys come from the type of the slot and Args from the call, so that a plain literal such as
    // 1 can be cast to the key's type. An error fails the test but doesn't end it.
    template <class Value, class... Keys, class... Args>
    Value get(uint32_t lanes, serdes::getter<Value, Keys...> Slot::*slot, Args... keys) {
        Value value = {};
        EXPECT_EQ(phyhub_get(handle(lanes), slot, value, static_cast<Keys>(keys)...), 0);
        return value;
    }

    uint32_t probe() {
        uint32_t identified = 0;
        type = PHYHUB_CORE_NONE;
        EXPECT_EQ(phyhub_core_probe(access(0), type, identified), 0);
        return type;
    }

    // Calls STEP again and again. Each time another of its register accesses fails, and STEP must then return an error.
    // Loading the microcode takes thousands of accesses: only a few of them are tried.
    void fail_each_access(
        const std::function<int()>& step, const std::function<void()>& before = [] {}) {
        // Tries accesses 0 to 250 one by one, then 4251, 8252 and so on. The loop ends when STEP
        // finishes before it reaches the chosen access, so the last pass leaves a completed STEP
        // behind.
        for (uint64_t spared = 0;; spared += spared < 250 ? 1 : 4001) {
            before();
            // Counted after before(), whose own accesses must not use up the spared ones.
            failing_access = reads + writes + spared;
            const int result = step();
            const bool was_hit = reads + writes > failing_access;
            // Disarmed before the check, because a failed ASSERT leaves this function at once and
            // the test goes on with the same bus.
            failing_access = UINT64_MAX;
            ASSERT_EQ(result < 0, was_hit) << "access " << spared << ": " << result;
            if (!was_hit) break;
        }
    }

    // Returns the speed of the link that the driver reports, or 0 without a link.
    uint32_t link_rate(uint32_t lanes) {
        uint32_t link = 0;
        phyhub_phy_inf_config_t config;
        EXPECT_EQ(phyhub_phy_link_status_get(handle(lanes), link), 0);
        // Read with or without a link, so the driver must be able to return the configuration in
        // both cases.
        EXPECT_EQ(phyhub_phy_interface_config_get(handle(lanes), init.interface.ref_clock, config), 0);
        return link ? config.data_rate : 0;
    }
};

struct EachCore : testing::TestWithParam<CoreKind> {
    DriverBench bench{GetParam()};
    const bool is_16 = GetParam().type == PHYHUB_CORE_QSCF16;
    // The low six bits hold the model: 0xC0D5 & 0x3F is 0x15, which is 21.
    const bool is_21 = (GetParam().kind.serdes_id & 0x3F) == 21;
};

#define FOR_EACH_CORE(Suite)                                                                                           \
    using Suite = EachCore;                                                                                            \
    INSTANTIATE_TEST_SUITE_P(, Suite, testing::Values(qscf_20, qscf_21, qscf_16),                                      \
                             [](const auto& test) { return test.param.name; })

// GoogleTest finds this by the argument's type. Without it, a failing test would show the
// parameter as raw bytes.
inline void PrintTo(const CoreKind& core, std::ostream* out) { *out << core.name; }

constexpr phyhub_phy_inf_config_t at_10g = {PHYHUB_IF_SFI, 10000}, at_25g = {PHYHUB_IF_KR, 25000};
