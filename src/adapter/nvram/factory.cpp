#include "adapter/nvram/factory.h"
#include "adapter/nvram/configuration.h"
#include "formats/maker.h"
#include "formats/nvram/config.h"
#include "formats/nvram/vpd.h"
#include "formats/text.h"

namespace adapter {

namespace {

struct Wiring {
    uint32_t port_mode, polarity;
    uint32_t pins[2][2]; // for each port: a byte for each signal, with the number of its pin, or 0xFF
};
constexpr Wiring nimbra_wiring = {4, 33, {{0x00040003, 0xFFFF0205}, {0x000C000B, 0xFFFFFFFF}}};
constexpr Wiring skarrow_wiring = {11, 0, {{0x000400FF, 0x03010205}, {0x000400FF, 0x03010205}}};
constexpr Wiring quillet_wiring = {9, 0, {{0x00040003, 0xFFFF0205}}}; // one port with four lanes

const Wiring& wiring_of(const Model& model) {
    if (model.chip == chip_cfg::nimbra_b) return nimbra_wiring;
    return model.chip == chip_cfg::quillet ? quillet_wiring : skarrow_wiring;
}

void add_block(Nvram& nvram, xcfg_kind kind, uint16_t ordinal,
               std::initializer_list<std::pair<uint32_t, uint32_t>> words = {}) {
    const formats::xcfg_layout& layout = formats::layout_of(kind);
    std::vector<uint8_t> block(layout.size);
    for (const auto& [offset, value] : words) formats::put(block, offset, value);
    initialize_nvm_xcfg_metadata_block(block, kind);
    nvram.write_item({.type = layout.type, .ordinal = ordinal}, block);
}

void add_shared_block(Nvram& nvram, const Model& model) {
    constexpr uint32_t one_port = 1 << 17, two_ports = 0, four_ports = 2 << 21, straight_lanes = 0x32103210;
    const uint32_t ports = model.functions == 1 ? one_port : model.functions == 2 ? two_ports : four_ports;
    add_block(nvram, xcfg_kind::shared, 0,
              {{in_shared::ports, ports},
               {in_shared::port_mode, wiring_of(model).port_mode},
               {in_shared::lane_maps, straight_lanes},
               {in_shared::polarity, wiring_of(model).polarity}});
}

void add_port_block(Nvram& nvram, const Model& model, uint16_t port) {
    constexpr uint32_t serdes_phy = 5;
    const auto& pins = wiring_of(model).pins[port % 2];
    add_block(nvram, xcfg_kind::port, port,
              {{in_port::ids, uint32_t{model.device_id} << 16 | maker::vendor_id},
               {in_port::speeds, model.port_speeds << 16 | model.port_speeds}, // supported and advertised speeds
               {in_port::serdes, serdes_phy},
               {in_port::pins, pins[0]},
               {in_port::pins + 4, pins[1]}});
}

void add_function_block(Nvram& nvram, const Model& model, uint16_t function) {
    constexpr uint32_t first_address = 0x100000; // after the maker's three bytes
    add_block(nvram, xcfg_kind::function, function,
              {{in_function::mac_high, uint32_t{maker::oui[0]} << 8 | maker::oui[1]},
               {in_function::mac_low, uint32_t{maker::oui[2]} << 24 | first_address | function},
               {in_function::device_id, model.device_id}});
}

void add_configuration(Nvram& nvram, const Model& model) {
    add_shared_block(nvram, model);
    for (uint16_t i = 0; i < model.functions; ++i) {
        add_port_block(nvram, model, i);
        add_function_block(nvram, model, i);
        add_block(nvram, xcfg_kind::oobm, i);
    }
    add_block(nvram, xcfg_kind::hcapi_rm, 0);
    add_block(nvram, xcfg_kind::security, 0);

    // These variables are used if the board has lost its shared configuration block.
    nvram.set_variable({.option = 13, .bits = 8, .index = 0, .value = {0}});
    nvram.set_variable({.option = 14, .bits = 8, .index = 0, .value = {0}});
}

// Writes the board's vital product data (VPD) twice: as an item of the NVRAM, and into a block at a fixed address,
// where the tool looks for it if there is no such item.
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

void write_factory_content(Nvram& nvram, const Model& model, const formats::version& release) {
    const std::string name = "Simulated adapter " + std::string(model.name);
    const std::string version = formats::dotted_bytes(formats::reader(release).be32());
    add_vpd(nvram, {.product_name = name,
                    .part_number = maker::find_part(model.device_id)->name,
                    .ec_number = "A0",
                    .serial_number = "0000000001",
                    .manufacturing_id = format("%04x", maker::vendor_id),
                    .v0 = "FFV" + version});
    add_configuration(nvram, model);
    add_package_log(nvram, name, version);
    for (const Image& image : factory_images(model, release)) nvram.write_item(image.entry, image.data);
}

}
