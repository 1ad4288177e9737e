// The simulated adapter: a board with its PCI functions, firmware, NVRAM and debug UART. The tool reaches all of them
// only through the interfaces of platform/.
#pragma once
#include "adapter/clock.h"
#include "platform/platform.h"
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>

namespace adapter {

struct Chip;

// The PCI functions and the serial ports of the computer that has the boards.
using Functions = std::vector<std::unique_ptr<platform::PciFunction>>;
using Ports = std::vector<std::unique_ptr<platform::SerialPort>>; // the index is the port's number

class Board {
public:
    // WORDS is the board's name and then its faults, such as "skarrow silent stuck=0x250000:0". If WORDS is empty, the
    // default board is simulated. The board's NVRAM is a file in FOLDER, such as "skarrow.nvram". If there is no such
    // file, it is created with the content that the factory leaves. PLACE is the number of the board's slot, from 0.
    // Each slot has its own bus, debug UART and NVRAM files: a Skarrow in the second slot has "skarrow2.nvram".
    Board(Clock& clock, platform::Memory& memory, std::string_view words, const std::filesystem::path& folder,
          uint8_t place = 0);
    ~Board(); // afterwards, the host must not use the board's PCI functions

    const std::string& error() const;                   // why the board can't be used, or an empty string
    void plug_into(Functions& functions, Ports& ports); // adds the board's PCI functions and its debug UART

    // Reads or writes memory at a PCI address. The PCI functions use the addresses that are in their BARs at present.
    // Returns false if no function of the board responds.
    bool access_memory(uint64_t address, int width, uint64_t& value, bool writes);

    // Replaces the board by a new one of the same kind: the new board has just got power, and has no PCI addresses yet.
    // It has the same NVRAM and faults as the old board, and most of its registers still have the old values.
    void swap();

    bool fail(std::string_view fault); // adds a fault, written as in WORDS; returns false if there is no such fault
    void repair();                     // removes all faults, and fittings such as a plugged module too
    uint64_t requests() const;         // how many requests the firmware has received
    size_t ids_taken() const;          // how many rings, filters and similar resources the functions hold
    Chip& inside() { return *chip; }   // for tests that change the chip itself

private:
    const uint8_t place;
    std::unique_ptr<Chip> chip;
    std::string problem;
};

}
