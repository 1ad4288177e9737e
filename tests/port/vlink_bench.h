// The test bench for external PHYs: a simulated PHY on the board's MDIO bus, the library's records for this PHY, and a
// list of what is written to it. The test cases are texts. Each word of a text is a place and its value, in
// hexadecimal:
//   1.CA10=18B  register CA10 in device 1, by clause 45
//   m.1C=7800   register 1C, by clause 22
//   @A5A8=1FF   a register of the chip
//   gpio2=1     a pin that is driven
//   speed=3E8   a member of the library's records, see `members`
#pragma once
#include "adapter/parts/module.h"
#include "adapter/parts/pins.h"
#include "external_phy.h"
#include "formats/text.h"
#include "port/vlink/templates.h"
#include "port_bench.h"
#include "serial_controller.h"
#include <bit>
#include <cstdlib>
#include <cstring>
#include <sstream>

struct VlinkBench : PortBench {
    static constexpr uint32_t emac = 0x4050000, shmem = 0x1F000, shmem2 = 0x1FF00, version_word = 0x1FF80;
    static constexpr uint8_t address = 5;

    vlink_params_t params;
    vlink_phy_t& phy = params.phys[1];
    vlink_vars_t vars;
    const vlink::handle on{phy, params};
    adapter::Module& module = chip.own<adapter::Module>();
    std::string written; // what was written to the PHY, in order
    std::map<std::string, int> reads;

    VlinkBench() {
        vlink::trace_code = trace_error;
        macro.phys[address] = {[this](uint8_t device, uint16_t reg) { return read(device, reg); },
                               [this](uint8_t device, uint16_t reg, uint16_t value) { write(device, reg, value); }};
        chip.own<adapter::Pins>().drive = [this](uint32_t which, bool level) {
            const auto pin = static_cast<uint32_t>(std::countr_zero(which));
            record(format("gpio%d=%d", pin, level));
            simulated->drive(pin, level);
        };
    }
    ~VlinkBench() { vlink::trace_code = trace_warning; }

    // Begins a test case. The PHY has its state after power-on, and is the only external PHY of port 0. Only full
    // duplex is requested. Then the places in WORDS get the values that WORDS gives them.
    void start(vlink::kind kind, const std::string& words = "") {
        for (const uint32_t at : std::exchange(chip_words, {})) chip.registers.stored(at) = 0;
        chip.registers.stored(emac + 0xB4) = 0x80000000; // clause 45
        board->repair();
        stuck.clear(), reads.clear(), written.clear(), said.clear();
        simulated.emplace(chip, model_of(kind));
        vars = {};
        params = {.shmem_base = shmem, .shmem2_base = shmem2, .num_phys = 2, .device = &first};
        phy = vlink::template_of(kind);
        phy.address = address, phy.device = Phy::serdes_device, phy.mdio_base = emac;
        phy.version_address = version_word, phy.req_duplex = 1;
        given(words);
    }

    // Sets the places that WORDS name. With `==`, as in `1.0==8000`, the register returns this value at every read. If
    // a word names no place, it is the name of a fault, such as those of TDWX_BOARD, and the simulated board gets this
    // fault.
    void given(const std::string& words) {
        for (const auto& [word, key, value] : parse(words)) {
            if (word.find("==") != word.npos) {
                stuck[key] = static_cast<uint16_t>(value);
            } else if (key.find('.') != key.npos) {
                phy_word(key) = static_cast<uint16_t>(value);
            } else if (key[0] == '@') {
                chip_word(key) = value;
            } else if (members.contains(key)) {
                std::memcpy(members.at(key).data(), &value, members.at(key).size());
            } else {
                EXPECT_TRUE(board->fail(word)) << word;
            }
        }
    }

    // WORDS names some places. Returns a text of the same form, with the present values of these places.
    std::string state(const std::string& words) {
        std::string now;
        for (const auto& [word, key, expected] : parse(words)) {
            uint32_t value = key[0] == '@' ? chip_word(key) : members.contains(key) ? 0 : phy_word(key);
            if (members.contains(key)) std::memcpy(&value, members.at(key).data(), members.at(key).size());
            now += format("%s%s=%X", now.empty() ? "" : " ", key.c_str(), value);
        }
        return now;
    }

private:
    using Phy = adapter::ExternalPhy;

    static Phy::Kind model_of(vlink::kind kind) {
        using enum vlink::kind;
        const std::map<vlink::kind, Phy::Kind> models = {
            {qp11, Phy::qp11},     {qp12, Phy::qp12},     {qp21, Phy::qp21},       {qp22, Phy::qp22},
            {qp31, Phy::qp31},     {qg51se, Phy::qg51se}, {sfx7101, Phy::sfx7101}, {loomcore, Phy::loomcore},
            {serdes, Phy::serdes}, {xgxs, Phy::serdes}};
        return models.contains(kind) ? models.at(kind) : Phy::qp4xx;
    }

    static std::string name(uint8_t device, uint32_t reg) {
        return device == adapter::PortMacro::clause22 ? format("m.%X", reg) : format("%d.%X", device, reg);
    }

    static std::vector<std::tuple<std::string, std::string, uint32_t>> parse(const std::string& words) {
        std::vector<std::tuple<std::string, std::string, uint32_t>> found;
        std::istringstream input(words);
        for (std::string word; input >> word;)
            found.emplace_back(word, word.substr(0, word.find('=')), strtoul(&word[word.rfind('=') + 1], nullptr, 16));
        return found;
    }

    uint32_t& chip_word(const std::string& key) {
        return chip.registers.stored(chip_words.emplace_back(std::stoul(key.substr(1), nullptr, 16)));
    }

    void record(const std::string& word) { written += (written.empty() ? "" : " ") + word; }

    uint16_t& phy_word(const std::string& key) {
        const auto device = static_cast<uint8_t>(key[0] == 'm' ? adapter::PortMacro::clause22 : std::stoi(key));
        return simulated->stored(device, static_cast<uint16_t>(std::stoi(key.substr(key.find('.') + 1), nullptr, 16)));
    }

    uint16_t read(uint8_t device, uint16_t reg) {
        const std::string key = name(device, reg);
        ++reads[key];
        return stuck.contains(key) ? stuck[key] : simulated->read(device, reg);
    }

    void write(uint8_t device, uint16_t reg, uint16_t value) {
        record(format("%s=%X", name(device, reg).c_str(), value));
        simulated->write(device, reg, value);
    }

    SerialController serial{chip};
    std::optional<Phy> simulated;
    std::map<std::string, uint16_t> stuck;
    std::vector<uint32_t> chip_words;

    template <class T> static std::span<uint8_t> member(T& value) { return formats::bytes_of(value); }
    // clang-format off
    const std::map<std::string, std::span<uint8_t>> members = {
        {"type", member(phy.type)},              {"flags", member(phy.flags)},           {"media", member(phy.media_type)},
        {"req", member(phy.req_line_speed)},     {"req_flow", member(phy.req_flow_ctrl)}, {"can", member(phy.speed_cap_mask)},
        {"req_duplex", member(phy.req_duplex)},  {"port", member(params.port)},          {"loop", member(params.loopback_mode)},
        {"phys", member(params.num_phys)},       {"features", member(params.feature_flags)},
        {"lanes", member(params.lane_config)},   {"eee_mode", member(params.eee_mode)},
        {"req0", member(params.req_line_speed[0])}, {"forced_flow", member(params.forced_flow_ctrl)},
        {"mode", member(vars.phy_flags)},        {"up", member(vars.phy_link_up)},       {"speed", member(vars.line_speed)},
        {"duplex", member(vars.duplex)},         {"flow", member(vars.flow_ctrl)},       {"ieee_fc", member(vars.ieee_fc)},
        {"status", member(vars.link_status)},    {"eee", member(vars.eee_status)},       {"fault", member(vars.fault)},
        {"checks", member(vars.link_checks)},
    };
    // clang-format on
};
