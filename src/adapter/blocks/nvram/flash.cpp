// The two ways to access the NVRAM without the firmware. One is the NVM controller in the chip's registers. The other
// is the controller of the serial flash, in the processor's address space, with a window that shows the flash memory.
#include "adapter/chip.h"

namespace adapter {

namespace {

constexpr uint32_t nvm_command = 0x86400, nvm_write_data = 0x86408, nvm_address = 0x8640C, nvm_read_data = 0x86410;
constexpr uint32_t nvm_arbitration = 0x86420, nvm_enable = 0x86424, nvm_size = 0x8642C;
constexpr uint32_t done = 0x8, doit = 0x10, writes = 0x20, first = 0x80, last = 0x100;
constexpr uint32_t request_lock = 0x2, release_lock = 0x20, granted = 0x200;
constexpr uint32_t may_read = 1, may_write = 3; // bits of nvm_enable

constexpr uint32_t spi_data = 0xB0011800, spi_control = 0xB0011804, spi_registers_end = 0xB0011818, window = 0xC0000000;
constexpr uint32_t start_transfer = 0x800, program_mode = 1 << 27, status_write_enabled = 2;
constexpr uint32_t part_id = 0xEF4016, page = 256, sector = 4096, block = 0x8000;
static_assert(nvram_size == 1 << (part_id & 0xFF));

enum Opcode : uint8_t {
    write_disable = 0x04,
    read_status = 0x05,
    write_enable = 0x06,
    sector_erase = 0x20,
    block_erase = 0x52,
    chip_erase = 0x60,
    read_id = 0x9F
};

uint32_t word_at(const Chip& chip, uint32_t offset) { return formats::get<uint32_t>(chip.nvram.bytes(), offset); }

// The NVM controller carries out a command as soon as it is written. It ignores the command if the host doesn't hold
// the lock, hasn't enabled the access, or continues a burst that it hasn't begun.
struct NvmController {
    Chip& chip;
    bool in_burst = false;

    void arbitrate(uint32_t value) {
        if (value & request_lock) chip.registers.stored(nvm_arbitration) = granted;
        if (value & release_lock) chip.registers.stored(nvm_arbitration) = 0;
    }

    bool move_word(uint32_t command) {
        Bus& bus = chip.registers;
        const uint32_t offset = bus.stored(nvm_address) % nvram_size, enable = command & writes ? may_write : may_read;
        if (!bus.stored(nvm_arbitration) || (bus.stored(nvm_enable) & enable) != enable) return false;
        if (!(command & first) && (!in_burst || (command & writes && offset % page == 0))) return false;

        in_burst = !(command & last);
        if (command & writes) {
            const uint32_t word = formats::swapped(bus.stored(nvm_write_data));
            return chip.nvram.write(offset, formats::bytes_of(word)) == HWRM_ERR_SUCCESS;
        }
        bus.stored(nvm_read_data) = formats::swapped(word_at(chip, offset));
        return true;
    }

    void run(uint32_t command) {
        const bool moved = command & doit && move_word(command);
        chip.registers.stored(nvm_command) = (command & ~(done | doit)) | (moved ? done : 0);
    }
};

struct SerialFlash {
    Chip& chip;
    bool write_enabled = false;

    void erase(uint32_t address, uint32_t unit) {
        if (write_enabled) chip.nvram.write(address % nvram_size / unit * unit, std::vector<uint8_t>(unit, 0xFF));
        write_enabled = false;
    }

    void control(uint32_t value) {
        chip.processor.stored(spi_control) = value & ~start_transfer;
        const uint32_t length = value >> 19 & 7; // in bytes, with the opcode
        if (!(value & start_transfer) || length < 1 || length > 4) return;

        uint32_t& data = chip.processor.stored(spi_data);
        switch (data >> (length - 1) * 8 & 0xFF) {
        case read_id: data = part_id; break;
        case read_status: data = write_enabled ? status_write_enabled : 0; break;
        case write_enable: write_enabled = true; break;
        case write_disable: write_enabled = false; break;
        case sector_erase: erase(data, sector); break;
        case block_erase: erase(data, block); break;
        case chip_erase: erase(data, nvram_size);
        }
    }

    // Writes a 32-bit word into the flash memory. A write can only change bits from 1 to 0. Only an erase changes them
    // back to 1.
    void program(uint32_t offset, uint32_t value) {
        const uint32_t word = word_at(chip, offset) & value;
        if (chip.processor.stored(spi_control) & program_mode) chip.nvram.write(offset, formats::bytes_of(word));
    }
};

}

void add_flash(Chip& chip) {
    NvmController& controller = chip.own<NvmController>();
    chip.registers.stored(nvm_size) = nvram_size_code;
    chip.registers.claim(nvm_command, 4, {}, [&](uint32_t, uint32_t value) { controller.run(value); });
    chip.registers.claim(nvm_arbitration, 4, {}, [&](uint32_t, uint32_t value) { controller.arbitrate(value); });

    SerialFlash& flash = chip.own<SerialFlash>();
    chip.processor.claim(spi_data, 4, {});
    chip.processor.claim(spi_control, 4, {}, [&](uint32_t, uint32_t value) { flash.control(value); });
    chip.processor.claim(spi_control + 4, spi_registers_end - (spi_control + 4), {});
    chip.processor.claim(
        window, nvram_size, [&](uint32_t address) { return word_at(chip, address - window); },
        [&](uint32_t address, uint32_t value) { flash.program(address - window, value); });
}

}
