#include "device/current.h"
#include "device/device.h"
#include "production/console.h"
#include "production/nictest.h"
#include <algorithm>
#include <charconv>

using namespace production;

namespace {

constexpr char last_letter = 'I';

uint8_t chip_bit(Tcl_Interp* interp) {
    using namespace chip_bits;
    constexpr std::pair<bool (*)(Tcl_Interp*), uint8_t> chips[] = {{is_chip_nimbra_a, NA}, {is_chip_nimbra_b, NB},
                                                                   {is_chip_skarrow, SK},  {is_chip_tavik, TV},
                                                                   {is_chip_quillet, QL},  {is_chip_skarrow2, SK2}};
    for (const auto& [is_chip, bit] : chips) {
        if (is_chip(interp)) return bit;
    }
    return 0;
}

bool read_device_id(Tcl_Interp* interp, int& id) {
    if (Tcl_GetInt(nullptr, shell::get(interp, "::current", "DID").c_str(), &id) == TCL_OK) return true;
    warn("Nictest_init: Failed to get device ID. Unknown device or no HUT installed !\n%s\n",
         device::obstacle().c_str());
    return false;
}

// Sets the tests of a group to their defaults for CHIP. If CHIP is 0, all of them are turned off.
void set_group(test_matrix& matrix, test_table table, size_t group, uint8_t chip) {
    if (group >= groups_of(table).size()) return;
    std::ranges::transform(groups_of(table)[group].tests, matrix.groups[group].begin(),
                           [&](const nictest_entry_t& test) { return test.chips & chip ? choice::on : choice::off; });
}

// Whether no test of the table `sysop` is on.
bool nictest_none_selected(const test_matrix& matrix) {
    const auto groups = groups_of(test_table::sysop);
    for (size_t group = 0; group < groups.size(); ++group) {
        if (std::ranges::count(std::span(matrix.groups[group]).first(groups[group].tests.size()), choice::on))
            return false;
    }
    return true;
}

int refuse_text(choice value) {
    nictest_option_error(value == choice::on ? "-T" : "-t");
    return 1;
}

}

void nictest_option_error(std::string_view option) {
    constexpr std::string_view options[] = {"-none",  "-t",          "-T",          "-I",     "-cof", "-help",
                                            "-debug", "-skipCommon", "-link_speed", "-brief", "-log"};
    if (!std::ranges::count(options, option))
        return shell::print("You have typed a non-existing option; please check usage.\n");

    shell::print(format("We had problem processing the option %s; please check usage.\nuse nictest -help.\n",
                        std::string(option).c_str()));
}

int Nictest_init(Tcl_Interp* interp, test_table table, test_matrix& matrix) {
    int id;
    if (!read_device_id(interp, id)) return -1;

    const uint8_t chip = chip_bit(interp);
    if (chip == 0) {
        warn("Nictest_init: Unknown device ID %d\n", id);
        return 1;
    }
    for (size_t group = 0; group < groups_of(table).size(); ++group) set_group(matrix, table, group, chip);
    return 0;
}

int nictest_select(Tcl_Interp* interp, test_table table, std::string_view text, choice value, test_matrix& matrix) {
    int id;
    if (!read_device_id(interp, id)) return -1;

    const std::string items = str_to_upper(text);
    for (const char *at = items.data(), *end = at + items.size(); at != end;) {
        const char letter = *at++;
        if (letter < 'A' || letter > last_letter) return refuse_text(value);

        const auto group = static_cast<size_t>(letter - 'A');
        size_t number = 0;
        if (const char* const next = std::from_chars(at, end, number).ptr; next != at) {
            // Runs with -sysop and runs without it use different tables of tests, but may get the same arguments. So a
            // test that is missing in this run's table can be turned off, but not on.
            const size_t own = group < groups_of(table).size() ? groups_of(table)[group].tests.size() : 0;
            if (number - 1 >= (value == choice::off ? matrix.groups[group].size() : own)) return refuse_text(value);
            matrix.at({letter, number}) = value;
            at = next;
        } else if (value == choice::on && chip_bit(interp) == 0) {
            warn("Nictest_init: Unknown device ID 0x%x\n", id);
            return 1;
        } else {
            set_group(matrix, table, group, value == choice::on ? chip_bit(interp) : 0);
        }
    }
    return 0;
}

void nictest_clear_all(test_matrix& matrix) { matrix = {}; }

void nictest_default_select(Tcl_Interp* interp, test_matrix& matrix, test_table table) {
    const auto disable = [&](std::string_view tests) { nictest_select(interp, table, tests, choice::off, matrix); };
    if (table == test_table::nictest) {
        disable("A8");
        if (is_chip_nimbra_a(interp)) disable("E6F6G6G15G16I");
        if (!is_first_port_func(interp)) disable("C2C3C4DEFGI");
    } else if (!is_first_port_func(interp)) {
        const bool last_port = static_cast<int>(current_number(interp, "PORT_ID")) >= get_port_max(interp) - 1;
        disable(last_port ? "D" : "DE");
    }
}

bool nictest_need_reset(Tcl_Interp* interp, const test_matrix& matrix) {
    if (nictest_none_selected(matrix)) return false;
    if (is_chip_quillet(interp)) return matrix.is_on(sysop_test::crystal);
    if (is_chip_nimbra_a(interp) || chip_bit(interp) == 0) return true;
    return !matrix.is_on(sysop_test::prbs) && !matrix.is_on(sysop_test::socket);
}
