// What the NVRAM of a new board holds beside its firmware: who the board is, and how its ports are wired.
#include "adapter/chip.h"
#include "formats/maker.h"
#include "formats/nvram/config.h"
#include "formats/nvram/vpd.h"
#include "formats/text.h"

namespace adapter {

namespace {

using Block = std::vector<uint8_t>;

// Words of the configuration blocks, by their offset.
constexpr uint32_t shared_ports = 132, shared_port_mode = 184, shared_lane_maps = 188, shared_polarity = 192;
constexpr uint32_t port_ids = 140, port_speeds = 160, port_phy = 180, port_pins = 200;
constexpr uint32_t function_mac_high = 132, function_mac_low = 136, function_device = 140;

struct Wiring {
    uint32_t port_mode, polarity;
    uint32_t pins[2][2]; // of each port, a byte a signal; 0xFF: none
};
constexpr Wiring nimbra_wiring = {4, 33, {{0x00040003, 0xFFFF0205}, {0x000C000B, 0xFFFFFFFF}}};
constexpr Wiring skarrow_wiring = {11, 0, {{0x000400FF, 0x03010205}, {0x000400FF, 0x03010205}}};
constexpr Wiring quillet_wiring = {9, 0, {{0x00040003, 0xFFFF0205}}}; // one port of four lanes

const Wiring& wiring_of(const Model& model) {
    const maker::chip chip = maker::find_part(model.device_id)->chip;
    if (chip == maker::chip::quillet) return quillet_wiring;
    return chip == maker::chip::skarrow || chip == maker::chip::tavik ? skarrow_wiring : nimbra_wiring;
}

void add_block(Nvram& nvram, xcfg_kind kind, uint16_t ordinal,
               std::initializer_list<std::pair<uint32_t, uint32_t>> words = {}) {
    const formats::xcfg_layout& layout = formats::layout_of(kind);
    Block block(layout.size);
    for (const auto& [offset, value] : words) formats::put(block, offset, value);
    initialize_nvm_xcfg_metadata_block(block, kind);
    nvram.write_item({.type = layout.type, .ordinal = ordinal}, block);
}

void add_configuration(Nvram& nvram, const Model& model) {
    constexpr uint32_t one_port = 0x20000, four_ports = 2 << 21, straight_lanes = 0x32103210, serdes_phy = 5;
    const uint32_t mac_high = uint32_t{maker::oui[0]} << 8 | maker::oui[1];
    const Wiring& wiring = wiring_of(model);

    add_block(nvram, xcfg_kind::shared, 0,
              {{shared_ports, model.functions == 1   ? one_port
                              : model.functions == 4 ? four_ports
                                                     : 0},
               {shared_port_mode, wiring.port_mode},
               {shared_lane_maps, straight_lanes},
               {shared_polarity, wiring.polarity}});
    for (uint16_t i = 0; i < model.functions; ++i) {
        add_block(nvram, xcfg_kind::port, i,
                  {{port_ids, uint32_t{model.device_id} << 16 | maker::vendor_id},
                   {port_speeds, model.port_speeds << 16 | model.port_speeds}, // those it can, and those it advertises
                   {port_phy, serdes_phy},
                   {port_pins, wiring.pins[i % 2][0]},
                   {port_pins + 4, wiring.pins[i % 2][1]}});
        add_block(nvram, xcfg_kind::function, i,
                  {{function_mac_high, mac_high},
                   {function_mac_low, uint32_t{maker::oui[2]} << 24 | 0x100000u | i},
                   {function_device, model.device_id}});
        add_block(nvram, xcfg_kind::oobm, i);
    }
    add_block(nvram, xcfg_kind::hcapi_rm, 0);
    add_block(nvram, xcfg_kind::security, 0);

    nvram.set_variable({.option = 13, .bits = 8, .index = 0, .value = {0}}); // for a board that lost its shared block
    nvram.set_variable({.option = 14, .bits = 8, .index = 0, .value = {0}});
}

// As an item, and in the fixed block where older tools look.
void add_vpd(Nvram& nvram, const vpd_info_t& board) {
    constexpr size_t size = 200;
    const vpd_table_t table{board.product_name,
                            {{"PN", board.part_number},
                             {"EC", board.ec_number},
                             {"SN", board.serial_number},
                             {"MN", board.manufacturing_id},
                             {"V0", board.v0}}};
    std::string complaints;
    nvram.write_item({.type = NVM_TYPE_VPD}, create_vpd_image(table, size, vpd_revision, complaints));
    nvram.write(vpd_block_offset, formats::swapped_words(dg_vpd_build_image(board)));
}

void add_package_log(Nvram& nvram, const std::string& description, const std::string& version) {
    std::string log = "2020-01-01 00:00:00Z\t" + description + "\t" + version + "\tN/A\tN/A\t0\t0\n";
    log.resize((log.size() + 3) / 4 * 4);
    nvram.write_item({.type = NVM_TYPE_PKG_LOG}, formats::bytes_in(log));
}

}

void write_factory_content(Nvram& nvram, const Model& model, std::string_view release) {
    const std::string name = "Simulated adapter " + std::string(model.name), version(release);
    add_vpd(nvram, {.product_name = name,
                    .part_number = maker::find_part(model.device_id)->name,
                    .ec_number = "A0",
                    .serial_number = "0000000001",
                    .manufacturing_id = format("%04x", maker::vendor_id),
                    .v0 = "FFV" + version});
    add_configuration(nvram, model);
    add_package_log(nvram, name, version);
}

}
