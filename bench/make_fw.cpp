// Writes sample firmware for each simulated board: the next release as a package (BOARD.pkg), and as an image of the
// NVRAM (BOARD.img). The build runs this program as `make_fw FOLDER`.
#include "adapter/board.h"
#include "adapter/chip.h"
#include "adapter/nvram/factory.h"
#include "formats/crc.h"
#include "formats/nvram/package.h"
#include "linux/simulated_memory.h"
#include <fstream>
#include <iostream>

namespace {

constexpr formats::version release = {1, 1, 0, 0};
constexpr std::string_view release_name = "1.1.0.0";
constexpr std::string_view vpd_patch = "R.V0 = \"FFV1.1.0.0\"\n";

// Builds the package. A board on which it is installed keeps its VPD and its configuration. In the VPD, only the
// version number of the firmware changes.
std::vector<uint8_t> package_of(const adapter::Chip& chip) {
    std::array<uint8_t, pkg_stream_size> stream{};
    pkg_tlv_set(stream, pkg_property::description,
                formats::bytes_in("Simulated adapter " + std::string(chip.model.name)));
    pkg_tlv_set(stream, pkg_property::version, formats::bytes_in(release_name));
    pkg_tlv_set(stream, pkg_property::device_ids, formats::bytes_of(chip.model.device_id));

    std::vector<formats::package_item> items;
    for (const nvm_dir_entry_t& entry : chip.nvram.directory()) {
        if (entry.type == NVM_TYPE_PKG_LOG) continue;
        const pkg_action action = entry.type == NVM_TYPE_VPD ? pkg_action::create : formats::dump_directive(entry.type);
        items.push_back({action, entry, chip.nvram.data(entry)});
    }
    const formats::bytes patch = formats::bytes_in(vpd_patch);
    items.push_back({pkg_action::patch, {.type = NVM_TYPE_VPD, .checksum = formats::crc32(patch)}, patch});
    return formats::build_package(stream, items);
}

// Returns the content of the NVRAM up to the end of its last item.
formats::bytes image_of(const adapter::Nvram& nvram) {
    uint32_t end = 0;
    for (const nvm_dir_entry_t& entry : nvram.directory()) end = std::max(end, entry.offset + entry.length);
    return nvram.bytes().first(end);
}

bool save(const std::filesystem::path& path, formats::bytes data) {
    if (std::ofstream(path, std::ios::binary) << formats::text_in(data) << std::flush) return true;
    std::cerr << "Can't write " << path << "\n";
    return false;
}

bool make(const std::filesystem::path& folder, const std::string& name) {
    adapter::Clock clock{0};
    platform::SimulatedMemory memory{1 << 20};
    adapter::Board board(clock, memory, name, folder);
    std::filesystem::remove(folder / (name + ".nvram")); // the board still has it in memory
    if (!board.error().empty()) {
        std::cerr << board.error() << "\n";
        return false;
    }

    adapter::Chip& chip = board.inside();
    adapter::write_factory_content(chip.nvram, chip.model, release);
    return save(folder / (name + ".img"), image_of(chip.nvram)) && save(folder / (name + ".pkg"), package_of(chip));
}

}

int main(int count, char* words[]) {
    if (count != 2) return 2;
    std::filesystem::create_directories(words[1]);
    for (const adapter::Model& model : adapter::models) {
        if (!make(words[1], std::string(model.name))) return 1;
    }
}
