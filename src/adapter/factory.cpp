#include "adapter/chip.h"
#include "formats/maker.h"
#include <cstring>
#include <vector>
#include <zlib.h>

namespace adapter {

namespace {

constexpr uint32_t metadata_words = 32;

// Words of the configuration items, by their offset.
constexpr uint32_t shared_ports = 132;
constexpr uint32_t port_ids = 140, port_speeds = 160, port_phy = 180;
constexpr uint32_t function_mac_high = 132, function_mac_low = 136, function_device = 140;

using Block = std::vector<uint8_t>;

void set_word(Block& block, uint32_t offset, uint32_t value) { std::memcpy(&block[offset], &value, sizeof value); }

Block make_block(std::initializer_list<std::pair<uint32_t, uint32_t>> words) {
    Block block(nvm_cfg_size);
    set_word(block, 0, metadata_words);
    for (const auto& [offset, value] : words) set_word(block, offset, value);
    set_word(block, nvm_cfg_size - 4, uint32_t(crc32(0, block.data(), nvm_cfg_size - 4)));
    return block;
}

// A revision word, then PCI VPD resources, closed by a checksum and filled up with zeros.
Block make_vpd(const Model& model) {
    constexpr size_t area = 200;
    Block vpd{1, 0, 0, 0};
    const auto add = [&](std::string_view head, std::string_view text) {
        vpd.insert(vpd.end(), head.begin(), head.end());
        vpd.push_back(uint8_t(text.size()));
        if (head == "\x82") vpd.push_back(0);
        vpd.insert(vpd.end(), text.begin(), text.end());
    };
    char vendor[5];
    std::snprintf(vendor, sizeof vendor, "%04x", maker::vendor_id);

    add("\x82", std::string("Simulated adapter ") + std::string(model.name));
    vpd.push_back(0x90);
    const size_t read_only = area + 4 - (vpd.size() + 2) - 1;
    vpd.push_back(uint8_t(read_only));
    vpd.push_back(0);
    add("PN", maker::find_part(model.device_id)->name);
    add("EC", "A0");
    add("SN", "0000000001");
    add("MN", vendor);
    add("V0", "FFV1.0.0.0");

    const size_t rest = area + 4 - vpd.size() - 4; // behind RV and its length, before the end tag
    vpd.insert(vpd.end(), {'R', 'V', uint8_t(rest)});
    uint8_t sum = 0;
    for (size_t i = 4; i < vpd.size(); ++i) sum = uint8_t(sum + vpd[i]);
    vpd.push_back(uint8_t(-sum));
    vpd.resize(area + 3);
    vpd.push_back(0x78);
    return vpd;
}

}

void write_factory_content(Nvram& nvram, const Model& model) {
    const auto add = [&](nvm_type type, uint16_t ordinal, const Block& data) {
        nvram.write_item({.type = type, .ordinal = ordinal}, data);
    };
    const uint32_t device = uint32_t(model.device_id) << 16 | maker::vendor_id;
    const uint32_t mac_high = uint32_t(maker::oui[0]) << 8 | maker::oui[1];

    add(NVM_TYPE_VPD, 0, make_vpd(model));
    add(NVM_TYPE_SCFG, 0, make_block({{shared_ports, model.functions == 1 ? 0x20000u : 0}}));
    for (uint16_t i = 0; i < model.functions; ++i) {
        const uint32_t mac_low = uint32_t(maker::oui[2]) << 24 | 0x100000u | i;
        add(NVM_TYPE_PCFG, i, make_block({{port_ids, device}, {port_speeds, model.port_speeds}, {port_phy, 5}}));
        add(NVM_TYPE_FCFG, i,
            make_block(
                {{function_mac_high, mac_high}, {function_mac_low, mac_low}, {function_device, model.device_id}}));
    }
    nvram.set_variable({.option = 13, .bits = 8, .index = 0, .value = {0}}); // the shared words' fields again
    nvram.set_variable({.option = 14, .bits = 8, .index = 0, .value = {0}});
}

}
