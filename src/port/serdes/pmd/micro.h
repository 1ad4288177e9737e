// The microcontroller in the PMD of a SerDes core: its commands, its variables and its microcode. The microcontroller
// adapts the receivers to their signals.
#pragma once
#include "port/serdes/pmd/pmd.h"

namespace serdes {

struct microcode {
    uint16_t version, crc;
    std::span<const uint8_t> bytes;
};
const microcode& qsce_microcode();
const microcode& qscf_microcode();
const microcode& kavrel16_microcode();

enum class uc_size : uint8_t { byte, word };

// The configuration of the microcode, for the whole core and for one lane. Each is a 16-bit word in the
// microcontroller's RAM. It can be written only while the datapath of the core, or of the lane, is held in reset.
struct uc_core_config {
    uint32_t core_cfg_from_pcs = 0, vco_code = 0, cfg_bit9 = 0, cfg_bit10 = 0;
    uint32_t vco_mhz = 0; // if it isn't 0, a write computes the VCO code from it
    uint32_t word = 0;    // the whole word, as it was read
};

enum : uint32_t { media_backplane, media_cable, media_optical };
struct uc_lane_config {
    uint32_t an_from_pcs = 0, an_enabled = 0;
    uint32_t equaliser = 0, option3 = 0, second_equaliser = 0;
    uint32_t media = media_backplane;
    uint32_t option6 = 0, option7 = 0, option8 = 0;
    uint32_t forced_speed = 0;
    uint32_t option10 = 0;
    uint32_t word = 0; // the whole word, as it was read
};

// The place of a field in a lane's configuration word.
struct lane_field {
    uint32_t uc_lane_config::*field;
    uint8_t low;
    uint32_t mask = 1;
};

// What differs between the microcontroller of qsce and that of Qscf and Qscf16: the access to the RAM, and the format
// of the configuration words.
struct micro_generation {
    uint16_t (*ram_read)(const lanes&, uc_size, uint16_t address);
    void (*ram_write)(const lanes&, uc_size, uint16_t address, uint16_t value);
    void (*reset_set)(const micro_family&, const lanes&, bool hold);
    void (*load)(const micro_family&, const lanes&, std::span<const uint8_t> image);

    // The caller of core_init can provide a loader, a function that writes the microcode in its own way. These
    // functions prepare the microcontroller for the loader, and end the loading.
    void (*ram_clear)(const lanes&);
    void (*loader_begin)(const lanes&, bool wait);
    void (*loader_end)(const lanes&);

    std::span<const lane_field> lane_fields;
    uc_core_config (*core_config_of)(const micro_family&, uint32_t word);
    uint32_t (*core_word_of)(const micro_family&, const uc_core_config&);
    uint32_t (*eye_height)(const micro_family&, const lanes&, uint8_t steps);
};
extern const micro_generation qscf_generation;

struct micro_family {
    const micro_generation& generation = qscf_generation;
    const microcode& (*image)();
    uint32_t program_bytes;
    uint8_t rams_to_clear = 1; // how many RAMs are cleared before the microcode is loaded
    // Values for some other registers, which are also written when the microcontroller is put into reset.
    std::span<const step> last_reset_values = {};
    bits command = pmd(0xD03D), data = pmd(0xD03E);
    pmd_error not_ready;

    uint16_t core_variables = 0x400, core_bytes;
    uint16_t lane_variables, lane_bytes = 0x130;
    uint16_t eye_variable = 17, stop_variable = 21;
    uint16_t core_word_bits, lane_word_bits; // the bits that may be written
    uint32_t lowest_vco_mhz;
    uint32_t eye_millivolts = 0; // the height of the eye at full scale
    uint32_t stop_ms;
    bool can_force_stop, held_lane_is_stopped;
};

constexpr uint32_t hasty_polls = 11; // the number of polls at the start of a wait that have no pause between them

enum : uint8_t { uc_cmd_control = 1, uc_cmd_crc = 20 };

// Waits until the microcontroller is ready for a command, but at most for about TIMEOUT_MS milliseconds.
void uc_ready_wait(const pmd_family& family, const lanes& on, uint32_t timeout_ms);
inline constexpr uint32_t uc_start_ms = 100; // the microcontroller may need this time to start
// Waits until the last command is done, and then sends COMMAND. To wait until COMMAND is done too, call uc_ready_wait.
void uc_cmd_send(const pmd_family& family, const lanes& on, uint8_t command, uint8_t supplement,
                 std::optional<uint16_t> data = {});

// Read and write the RAM of the microcontroller in a Qscf or Qscf16 core.
uint16_t uc_ram_read(const lanes& on, uc_size size, uint16_t address);
void uc_ram_write(const lanes& on, uc_size size, uint16_t address, uint16_t value);

// Read and write variables of the microcode, either of the whole core or of one lane. OFFSET counts bytes.
uint16_t uc_core_var_read(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset);
uint16_t uc_lane_var_read(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset);
void uc_core_var_write(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset, uint16_t value);
void uc_lane_var_write(const pmd_family& family, const lanes& on, uc_size size, uint16_t offset, uint16_t value);

uc_core_config uc_core_config_get(const pmd_family& family, const lanes& on);
void uc_core_config_set(const pmd_family& family, const lanes& on, const uc_core_config& config);
uc_lane_config uc_lane_config_get(const pmd_family& family, const lanes& on);
void uc_lane_config_set(const pmd_family& family, const lanes& on, const uc_lane_config& config);
void core_held_check(const pmd_family& family, const lanes& on);

// Stops or resumes the adaptation of the receivers.
void uc_lane_stop_set(const pmd_family& family, const lanes& on, bool stop);
uint8_t lane_stopped_get(const pmd_family& family, const lanes& on);
void lane_stopped_check(const pmd_family& family, const lanes& on);
// Returns the margins of the eye diagram on the left, on the right, above and below.
std::array<uint32_t, 4> eye_margin_get(const pmd_family& family, const lanes& on);

// Holds the microcontroller in reset, or releases it. Holding it also resets the registers through which the host
// reaches its RAM.
void uc_reset_set(const pmd_family& family, const lanes& on, bool hold);

void ucode_load(const pmd_family& family, const lanes& on, std::span<const uint8_t> image);
void ucode_crc_start(const pmd_family& family, const lanes& on, const microcode& image);
void ucode_crc_finish(const pmd_family& family, const lanes& on, const microcode& image, uint32_t timeout_ms);
// Starts the check of the CRC, and waits for its end.
void ucode_crc_verify(const pmd_family& family, const lanes& on, const microcode& image);

// Returns the 16-bit word that begins at byte 2 * INDEX of the image. Bytes after the end of the image count as 0.
uint32_t ucode_word(std::span<const uint8_t> image, size_t index);

}
