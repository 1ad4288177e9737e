// The board's NVRAM in a file: directory, items, variables and one-time values.
#pragma once
#include "adapter/faults.h"
#include "formats/nvram/nvram.h"
#include "formats/requests/hwrm.h"
#include <span>
#include <string>

namespace adapter {

struct Model;

inline constexpr uint32_t nvram_size_code = 5, nvram_size = 0x20000 << nvram_size_code;

class Nvram {
public:
    explicit Nvram(Faults& chip_faults) : faults(chip_faults) {}
    ~Nvram();
    Nvram(const Nvram&) = delete;
    Nvram& operator=(const Nvram&) = delete;

    std::string open(const std::string& path, const Model& model); // why it can't be used, or empty

    std::span<const uint8_t> bytes() const;
    hwrm_error write(uint64_t offset, std::span<const uint8_t> data);
    hwrm_error erase();

    std::span<const nvm_dir_entry_t> directory() const; // with its empty slots
    const nvm_dir_entry_t* item(uint32_t slot) const;   // null: there is none
    const nvm_dir_entry_t* find_item(uint16_t type, uint16_t ordinal) const;
    std::span<const uint8_t> data(const nvm_dir_entry_t& item) const;
    hwrm_error write_item(nvm_dir_entry_t item, std::span<const uint8_t> data); // replaces one of its name
    hwrm_error modify_item(uint32_t slot, uint64_t offset, std::span<const uint8_t> data);
    hwrm_error erase_item(uint32_t slot);

    struct Variable {
        uint16_t option, bits; // 0 bits: a free place
        uint32_t index;
        uint8_t value[64];
    };
    const Variable* find_variable(uint16_t option, uint32_t index) const;
    hwrm_error set_variable(const Variable& variable);

    struct Otp {
        uint16_t crid, srt_rev_id, crt_rev_id;
    };
    Otp& otp();

    struct Identity {
        bool has_key;
        uint8_t key[32];
        uint32_t certificate_size; // 0: there is none
        uint8_t certificate[4096];
    };
    std::span<Identity> identities(); // by slot

private:
    struct File;

    std::string create(const std::string& path, const Model& model, std::string_view signature);
    bool has_master_block() const;
    uint32_t item_block() const;
    uint32_t choose_slot(const nvm_dir_entry_t& item) const;
    hwrm_error write_entry(uint32_t slot, const nvm_dir_entry_t& entry);
    uint32_t find_room(uint32_t length, uint32_t slot) const; // for the item of this slot; 0: none

    Faults& faults;
    File* file = nullptr; // mapped, so that it is complete however the program ends
};

}
