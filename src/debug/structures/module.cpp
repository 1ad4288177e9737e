// Formats the page of a pluggable module's EEPROM that identifies the module.
#include "debug/structures/values.h"
#include "formats/names.h"
#include "shell/print.h"
#include <algorithm>
#include <array>

namespace {

using bytes = std::span<const uint8_t>;

using formats::code_name;

constexpr code_name identifiers[] = {
    {0x01, "GBIC"}, {0x03, "SFP/SFP+/SFP28"}, {0x0C, "QSFP (INF-8438)"}, {0x0D, "QSFP+"}, {0x11, "QSFP28"}};
constexpr code_name connectors[] = {{0x07, "LC (Lucent Connector)"},
                                    {0x0C, "MPO 1x12"},
                                    {0x21, "Copper pigtail"},
                                    {0x22, "RJ45 (Registered Jack)"},
                                    {0x23, "No separable connector"}};

struct compliance {
    size_t offset;
    std::array<const char*, 8> names; // from bit 7 down to bit 0
};
// clang-format off
constexpr compliance qsfp_compliance[] = {
    {3, {"", "10GBASE-LRM ", "10GBASE-LR ", "10GBASE-SR ", "40GBASE-CR4 ", "40GBASE-SR4 ", "40GBASE-LR4 ",
         "40G Active Cable "}},
    {6, {"", "", "", "", "1000BASE-T ", "1000BASE-CX ", "1000BASE-LX ", "1000BASE-SX "}},
    {7, {"V ", "S ", "I ", "L ", "M ", "", "LC ", "ELe "}},
    {8, {"ELa ", "SN ", "SL ", "LL ", "", "", "", ""}},
};
constexpr compliance sfp_compliance[] = {
    {3, {"10GBASE-ER ", "10GBASE-LRM ", "10GBASE-LR ", "10GBASE-SR ", "", "", "", ""}},
    {6, {"BASE-PX ", "BASE-BX10 ", "100BASE-FX ", "100BASE-LX/LX10 ", "1000BASE-T ", "1000BASE-CX ", "1000BASE-LX ",
         "1000BASE-SX "}},
    {7, {"V ", "S ", "I ", "L ", "M ", "SA ", "LC ", "ELe "}},
    {8, {"ELa ", "SN ", "SL ", "LL ", "active cable ", "passive cable ", "", ""}},
};
// clang-format on

std::string dump(bytes page) {
    std::string text;
    for (size_t offset = 0; offset < page.size(); offset++) {
        if (offset % 32 == 0) text += format("\n%04zx:", offset);
        text += format("%02x%s", page[offset], offset % 4 == 3 ? " " : "");
    }
    return text;
}

// Returns the text of 16 characters at OFFSET. If the cage is empty, these are zeros, so they are replaced by blanks.
std::string label(bytes page, size_t offset) {
    std::string text(&page[offset], &page[offset + 16]);
    std::ranges::replace(text, '\0', ' ');
    return formats::printable(text);
}

std::string standards(bytes page) {
    const bool is_qsfp = page[0] == 0x0C || page[0] == 0x0D || page[0] == 0x11;
    std::string text;
    for (const auto& [offset, names] : is_qsfp ? qsfp_compliance : sfp_compliance)
        for (size_t place = 0; place < names.size(); place++)
            if (page[offset] & 0x80 >> place) text += names[place];

    if (is_qsfp ? page[3] & 0x80 : page[36]) text += format("extended:%02x", page[is_qsfp ? 64 : 36]);
    return text;
}

}

std::string disp_sfp_eeprom(bytes page) {
    return dump(page) +
           format("\nven_name@14:[%s]  tranceiverId@00:%02x-%s", label(page, 0x14).c_str(), page[0],
                  name_of(identifiers, page[0], "")) +
           format("\n      PN@28:[%s] connectorType@02:%02x-%s", label(page, 0x28).c_str(), page[2],
                  name_of(connectors, page[2], "")) +
           format("\n     OUI@25:%02x-%02x-%02x", page[0x25], page[0x26], page[0x27]) +
           "       complianceCode@03-0a:" + standards(page);
}
