// The chip's two temperature sensors, and the firmware that reads them. For tests the host can give the firmware other
// temperatures instead.
#include "formats/firmware/thermal.h"
#include "adapter/parts/scratchpad.h"
#include "formats/firmware/anchors.h"
#include "formats/firmware/management.h"
#include <utility>

namespace adapter {

namespace {

using namespace firmware;

constexpr uint32_t block_address = place::crt + place::thermal, management = place::crt_management;

struct Monitor {
    uint32_t data_register;
    uint8_t degrees;
    const member& published;
};
constexpr Monitor monitors[] = {{0x04010194, 52, mgmt_shmem["pcie_temperature"]},
                                {0x04010184, 58, mgmt_shmem["pm_temperature"]}};
constexpr uint8_t sensor_count = std::size(monitors);

constexpr uint32_t sensor_address(uint32_t index) {
    return block_address + uint32_t{sizeof(thermal_block)} + index * uint32_t{sizeof(thermal_sensor)};
}

// Returns what a sensor's register shows at a temperature. The value falls when the temperature rises.
uint32_t converted(const Model& model, double degrees) {
    if (!model.has_dazorez()) return static_cast<uint32_t>((410.04 - degrees) / 0.48705);
    return static_cast<uint32_t>((477.5 - degrees * (model.revision == 0 ? 95.0 / 92 : 1)) / 0.5894);
}

class Thermometer {
public:
    explicit Thermometer(Chip& chip) : memory(chip.own<Scratchpad>()) {}

    void poll() {
        auto block = memory.get<thermal_block>(block_address);
        for (uint32_t index = 0; index < sensor_count; ++index) {
            if (block.host_flags & injection_requested)
                fake[index] = static_cast<uint8_t>(memory.get<thermal_sensor>(sensor_address(index)).injected);
            const uint8_t degrees =
                block.host_flags & injection_enabled && fake[index] ? fake[index] : monitors[index].degrees;
            if (std::exchange(known[index], degrees) == degrees) continue;

            record(index, degrees);
            block.temperature = std::ranges::max(known);
        }
        if (block.host_flags & history_requested) tell_history();
        block.host_flags &= ~(injection_requested | history_requested);
        block.polls = memory.now() / 10;
        memory.put(block_address, block);
    }

private:
    void record(uint32_t index, uint8_t degrees) {
        constexpr uint8_t room = sizeof thermal_sensor::samples;
        auto sensor = memory.get<thermal_sensor>(sensor_address(index));
        sensor.type = static_cast<uint8_t>(index);
        sensor.temperature = sensor.last_valid = sensor.samples[sensor.next_sample % room] = degrees;
        sensor.next_sample = static_cast<uint8_t>((sensor.next_sample + 1) % room);
        if (sensor.sample_count < room) sensor.sample_count++;
        memory.put(sensor_address(index), sensor);
        memory.set(management, monitors[index].published, degrees);
        memory.set(management, mgmt_shmem["last_temp_update_timestamp"], memory.now());
    }

    void tell_history() {
        for (uint32_t index = 0; index < sensor_count; ++index) {
            const auto sensor = memory.get<thermal_sensor>(sensor_address(index));
            std::string line = "temperatures of sensor " + std::to_string(index) + ":";
            for (size_t sample = 0; sample < std::min<size_t>(sensor.sample_count, sizeof sensor.samples); ++sample)
                line += ' ' + std::to_string(sensor.samples[sample]);
            memory.say(line);
        }
    }

    Scratchpad& memory;
    std::array<uint8_t, sensor_count> known{}, fake{};
};

}

void add_thermal(Chip& chip) {
    constexpr uint32_t normal = 2;
    auto& memory = chip.own<Scratchpad>();
    auto& thermometer = chip.own<Thermometer>();
    for (const Monitor& it : monitors) chip.registers.stored(it.data_register) = converted(chip.model, it.degrees);

    memory.put(block_address, thermal_block{thermal_signature, sensor_address(0), sensor_count});
    memory.set(management, mgmt_shmem["thermal"], block_address);
    memory.set(management, mgmt_shmem["thermal_mode"], normal);
    memory.set(management, mgmt_shmem["thermal_feedback"], normal);
    thermometer.poll();
    memory.watch(block_address, sizeof(thermal_block), [&thermometer] { thermometer.poll(); });
}

}
