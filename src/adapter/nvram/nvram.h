// The board's NVRAM, which is stored in a file: its directory, items, variables and one-time programmable values.
#pragma once
#include "adapter/faults.h"
#include "formats/nvram/nvram.h"
#include "formats/requests/hwrm.h"
#include <memory>
#include <span>
#include <string>

namespace adapter {

struct Model;

inline constexpr uint32_t nvram_size_code = 5, nvram_size = 0x20000 << nvram_size_code;

class Nvram {
public:
    explicit Nvram(Faults& chip_faults) : faults(chip_faults) {}
    Nvram(const Nvram&) = delete;
    Nvram& operator=(const Nvram&) = delete;

    std::string open(const std::string& path, const Model& model); // returns an error message, or an empty string

    std::span<const uint8_t> bytes() const;
    hwrm_error write(uint64_t offset, std::span<const uint8_t> data);
    hwrm_error erase();

    std::span<const nvm_dir_entry_t> directory() const; // all slots, also the empty ones
    const nvm_dir_entry_t* item(uint32_t slot) const;   // null if the slot has no valid item
    const nvm_dir_entry_t* find_item(uint16_t type, uint16_t ordinal) const;
    std::span<const uint8_t> data(const nvm_dir_entry_t& item) const;
    // Writes an item. If the directory has an item of the same type, ordinal and extension, it is replaced.
    hwrm_error write_item(nvm_dir_entry_t item, std::span<const uint8_t> data);
    hwrm_error modify_item(uint32_t slot, uint64_t offset, std::span<const uint8_t> data);
    hwrm_error erase_item(uint32_t slot);

    struct Variable {
        uint16_t option, bits; // the place is free if `bits` is 0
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
        uint32_t certificate_size; // 0 if there is no certificate
        uint8_t certificate[4096];
    };
    std::span<Identity> identities(); // one for each slot of the board's key store

    // Must be called after a change of otp() or identities(). PART is what has changed.
    void save(std::span<const uint8_t> part) const;

private:
    struct File;

    std::string create(const std::string& path, const Model& model, std::string_view signature);
    bool has_master_block() const;
    uint32_t item_block() const;
    uint32_t choose_slot(const nvm_dir_entry_t& item) const;
    hwrm_error write_entry(uint32_t slot, const nvm_dir_entry_t& entry);
    // Returns an offset at which the item of this slot has room for LENGTH bytes, or 0 if there is no room.
    uint32_t find_room(uint32_t length, uint32_t slot) const;

    Faults& faults;
    std::shared_ptr<File> file; // mapped into memory, so the file is complete however the program ends
};

}
