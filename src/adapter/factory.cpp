#include "adapter/chip.h"
#include "formats/maker.h"
#include <cstdio>
#include <cstring>
#include <numeric>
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

// A revision word, then PCI VPD resources: a name, keywords, a checksum, zeros and an end tag.
Block make_vpd(const Model& model) {
    constexpr size_t size = 204;
    const std::string name = "Simulated adapter " + std::string(model.name);
    char vendor[5];
    std::snprintf(vendor, sizeof vendor, "%04x", maker::vendor_id);

    std::string vpd("\x01\0\0\0\x82", 5);
    const auto add = [&](std::string_view head, std::string_view text) {
        vpd.append(head).push_back(static_cast<char>(text.size()));
        vpd.append(text);
    };
    vpd.append({static_cast<char>(name.size()), '\0'}).append(name);
    vpd.append({'\x90', static_cast<char>(size - vpd.size() - 4), '\0'});
    add("PN", maker::find_part(model.device_id)->name);
    add("EC", "A0");
    add("SN", "0000000001");
    add("MN", vendor);
    add("V0", "FFV1.0.0.0");
    vpd.append({'R', 'V', static_cast<char>(size - vpd.size() - 4)});
    vpd.push_back(static_cast<char>(-std::accumulate(vpd.begin() + 4, vpd.end(), 0)));
    vpd.resize(size - 1);
    vpd.push_back('\x78');
    return {vpd.begin(), vpd.end()};
}

Block make_block(std::initializer_list<std::pair<uint32_t, uint32_t>> words) {
    Block block(nvm_cfg_size);
    set_word(block, 0, metadata_words);
    for (const auto& [offset, value] : words) set_word(block, offset, value);
    set_word(block, nvm_cfg_size - 4, static_cast<uint32_t>(crc32(0, block.data(), nvm_cfg_size - 4)));
    return block;
}

}

void write_factory_content(Nvram& nvram, const Model& model) {
    const auto add = [&](nvm_type type, uint16_t ordinal, const Block& data) {
        nvram.write_item({.type = type, .ordinal = ordinal}, data);
    };
    const uint32_t device = uint32_t{model.device_id} << 16 | maker::vendor_id;
    const uint32_t mac_high = uint32_t{maker::oui[0]} << 8 | maker::oui[1];

    add(NVM_TYPE_VPD, 0, make_vpd(model));
    add(NVM_TYPE_SCFG, 0, make_block({{shared_ports, model.functions == 1 ? 0x20000u : 0}}));
    for (uint16_t i = 0; i < model.functions; ++i) {
        const uint32_t mac_low = uint32_t{maker::oui[2]} << 24 | 0x100000u | i;
        add(NVM_TYPE_PCFG, i, make_block({{port_ids, device}, {port_speeds, model.port_speeds}, {port_phy, 5}}));
        add(NVM_TYPE_FCFG, i,
            make_block(
                {{function_mac_high, mac_high}, {function_mac_low, mac_low}, {function_device, model.device_id}}));
    }
    nvram.set_variable({.option = 13, .bits = 8, .index = 0, .value = {0}}); // the shared words' fields again
    nvram.set_variable({.option = 14, .bits = 8, .index = 0, .value = {0}});
}

}
