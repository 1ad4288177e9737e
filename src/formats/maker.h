// The ids that belong to the maker of the adapters. They are placeholders, which the next owner replaces. Outside this
// file, only tests and examples contain these ids. The maker's name is in other files, for example in messages. See
// "The data of the maker" in docs/developing.md.
#pragma once
#include <array>
#include <cstdint>

namespace maker {

inline constexpr uint16_t vendor_id = 0x7D5A;
// The first three bytes of every MAC address. They mark it as locally administered.
inline constexpr uint8_t oui[3] = {0x02, 0x7D, 0x5A};
// Keep this id, because only simulated adapters use it, and the tests expect it.
inline constexpr uint16_t vf_device_id = 0x166F;
// The subsystem vendor id of a customer whose boards store their family version in the VPD keyword VA, not V0.
inline constexpr uint16_t oem_vendor_id = 0x7D5B;
// If a link partner sends these 20 bits in its next pages during autonegotiation, the tool assumes that the partner
// offers the first of the speeds that next pages can contain. Keep this number: only the driver of a SerDes that no
// known chip has uses it.
inline constexpr uint32_t next_page_partner = 0x7D5A0;

// If the tool makes a package from a board of one of these customers, the package contains the product name and the
// family version from the board's VPD.
struct customer {
    uint16_t id;                 // the subsystem vendor id of the customer's boards
    const char* version_keyword; // the VPD keyword that contains the family version
    uint16_t va_subsystem = 0;   // a board with this subsystem id uses the keyword VA instead
};
inline constexpr customer customers[] = {{oem_vendor_id, "VA"}, {0x7D5C, "V0", 0x0A01}, {0x7D5D, "V0"}};

enum class chip { nimbra_a, nimbra_b, skarrow, tavik, quillet };

// What distinguishes a board from others with the same chip.
enum trait : uint8_t {
    fiber = 1, // the medium of the ports
    copper = 2,
    smartnic = 4,
    no_metal_id = 8,     // the register with the metal revision must not be read
    forgets_address = 16 // the MAC address must be read again when the driver has loaded
};

struct part {
    uint16_t device_id;
    maker::chip chip;
    char name[8];
    uint8_t traits = 0;
};

// A board needs a row for its PCI device id. If the chip's register GRC(chip_num) contains another number, this number
// needs a row too, because the tool recognises the chip by this register.
inline constexpr part parts[] = {
    {0x16C8, chip::nimbra_a, "NA-C8", fiber},
    {0x16C9, chip::nimbra_a, "NA-C9", fiber},
    {0x16CA, chip::nimbra_a, "NA-CA", fiber | forgets_address},
    {0x16D0, chip::nimbra_a, "NA-D0", fiber},
    {0x16D1, chip::nimbra_a, "NA-D1", fiber},
    {0x16D2, chip::nimbra_a, "NA-D2", copper},
    {0x16CE, chip::nimbra_b, "NB-CE", fiber},
    {0x16CF, chip::nimbra_b, "NB-CF", fiber},
    {0x16D6, chip::nimbra_b, "NB-D6", fiber},
    {0x16D7, chip::nimbra_b, "NB-D7", fiber},
    {0x16D8, chip::nimbra_b, "NB-D8", copper},
    {0x16D9, chip::nimbra_b, "NB-D9", copper},
    {0x16DA, chip::nimbra_b, "NB-DA", fiber},
    {0x16DB, chip::nimbra_b, "NB-DB", fiber},
    {0x16DF, chip::nimbra_b, "NB-DF", fiber},
    {0x16E0, chip::nimbra_b, "NB-E0", copper},
    {0x16E2, chip::nimbra_b, "NB-E2"},
    {0x1602, chip::skarrow, "SK-02"},
    {0x16F0, chip::skarrow, "SK-F0"},
    {0x16F1, chip::skarrow, "SK-F1"},
    {0x16F2, chip::skarrow, "SK-F2"},
    {0x16F5, chip::skarrow, "SK-F5"},
    {0x16F6, chip::skarrow, "SK-F6"},
    {0x16F8, chip::skarrow, "SK-F8"},
    {0x16F9, chip::skarrow, "SK-F9"},
    {0x16FA, chip::skarrow, "SK-FA"},
    {0x16FC, chip::skarrow, "SK-FC"},
    {0xC322, chip::skarrow, "SKC322"},
    {0xC324, chip::skarrow, "SKC324"},
    {0xC452, chip::skarrow, "SKC452"},
    {0xC454, chip::skarrow, "SKC454"},
    {0xC604, chip::skarrow, "SKC604"},
    {0xD730, chip::skarrow, "SKD730", no_metal_id},
    {0xD732, chip::skarrow, "SKD732"},
    {0xD742, chip::skarrow, "SKD742"},
    {0xD802, chip::skarrow, "SKD802", smartnic},
    {0xD804, chip::skarrow, "SKD804", smartnic},
    {0xD808, chip::skarrow, "SKD808", smartnic},
    {0x1750, chip::tavik, "TV-50"},
    {0x1751, chip::tavik, "TV-51"},
    {0x1752, chip::tavik, "TV-52"},
    {0x1720, chip::quillet, "QL-20"},
    {0x1725, chip::quillet, "QL-25"},
};

constexpr const part* find_part(uint32_t device_id) { // returns null if the id is unknown
    for (const part& row : parts) {
        if (row.device_id == device_id) return &row;
    }
    return nullptr;
}

constexpr bool has(uint32_t device_id, trait wanted) {
    const part* const found = find_part(device_id);
    return found && (found->traits & wanted);
}

// Boards with these two device ids use the same package.
inline constexpr std::array<uint16_t, 2> twins = {0x16E2, 0x16D9};

// The ids that the tool uses for a board without a configuration.
struct assumed_ids {
    uint32_t port, subsystem;      // each with the vendor id in its low half
    uint16_t function, function_2; // two values in the configuration of a function
};
inline constexpr assumed_ids nimbra = {0x16D10000 | vendor_id, 0x04020000 | vendor_id, 0x16AE, 0x160A};
inline constexpr assumed_ids skarrow = {0x16F00000 | vendor_id, 0x16F00000 | vendor_id, 0x16AE, 0x160A};
inline constexpr assumed_ids tavik = {0x17500000 | vendor_id, 0x17500000 | vendor_id, 0x1750, 0x1750};

// The device ids of the simulated boards.
namespace simulated {
inline constexpr uint16_t nimbra = 0x16D7, skarrow = 0x16F0, tavik = 0x1750, quad = 0x1751, quillet = 0x1720;
}

}
