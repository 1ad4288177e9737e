// The MAC addresses of a board: where they come from, and how they are written into its configuration.
#include "device/current.h"
#include "device/device.h"
#include "device/selection.h"
#include "nvram/directory.h"
#include "production/files.h"
#include "production/steps.h"
#include <algorithm>

using namespace production;
using formats::mac_profile;

namespace {

constexpr mac_profile::kind primary = mac_profile::primary, bmc = mac_profile::bmc;

// A kind of MAC address that a PCI function has: the number of its option for `nvm cfg`, and its name in messages.
struct address_kind {
    uint32_t option;
    const char* name;
};
enum { lan, iscsi, rdma };
constexpr address_kind address_kinds[] = {{primary, "Mac"}, {37, "ISCSI Mac"}, {38, "RDMA Mac"}};

std::optional<mac_profile> internal_profile(uint32_t index) {
    // clang-format off
    const mac_profile profiles[] = {
        {{{0, primary, 0}, {0, bmc, 1}, {1, primary, 2}, {1, bmc, 3},
          {2, primary, 4}, {2, bmc, 5}, {3, primary, 6}, {3, bmc, 7}}, 8},
        {{{0, primary, 0}, {0, bmc, 1}, {1, primary, 2}, {1, bmc, 3}, {2, primary, 6}, {2, bmc, 7}}, 8},
    };
    // clang-format on
    if (index < std::size(profiles)) return profiles[index];

    say("%s/%d: Bad profile index %u.\n", "program_mac_by_internal_profile", __LINE__, index);
    return std::nullopt;
}

std::optional<mac_profile> file_profile(const std::string& name) {
    std::string text, messages;
    std::optional<mac_profile> profile;
    if (read_text_file(name, text)) profile = parse_profile_file(text, name, messages);
    shell::print(messages);
    if (!profile) say("%s/%d: Error parsing profile input.\n", "program_mac_by_file_profile", __LINE__);
    return profile;
}

step_result fail_profile(board& board, int code) {
    const char* const kind = board.options.profile_index ? "index" : "file";
    warn("\nError (-mac_prof): Failed to program MAC addresses using profile %s. Prg failed or bad %s\n", kind, kind);
    return board.fail(code);
}

std::string gen_auto_mac_addr(const std::string& base, uint32_t offset) {
    const std::string mac = formats::mac_plus(base, offset);
    tell(colour::success, "Automatic generated MAC address  %s\n", mac.c_str());
    return mac;
}

bool batch_prompt_mac(const std::string& name, std::string& mac) {
    constexpr int tries = 6;
    constexpr size_t longest = 99;
    tell(colour::success, "Please enter new %s MAC address:", name.c_str());
    for (int tried = 0; tried < tries; ++tried) {
        if (tried > 0) warn("Wrong format, please enter mac address again:");
        const std::string entry = read_entry(longest, ";").value_or("");
        if (entry.empty()) {
            warn("\nWarning: Error has happened when entering the mac address!\n");
            return false;
        }
        const bool good = batch_parse_mac(formats::trimmed(entry), mac) == 0 && formats::is_station_mac(mac);
        say("User has entered the MAC address %s\n", good ? mac.c_str() : entry.c_str());
        if (good) return true;
    }
    warn("\nWarning: Sorry, you have reached maximum number of retries!\n");
    return false;
}

size_t addresses_needed(const board& board) { return board.profile ? 1 : board.devices.size(); }

// Returns how many addresses this board takes out of the range file. This is always a multiple of -stride, because the
// first address of the next board must be one too.
uint32_t addresses_to_take(const board& board) {
    constexpr char who[] = "parse_and_process_args";
    const auto devices = static_cast<uint32_t>(board.devices.size());
    const uint32_t used = board.profile ? board.profile->stride : devices;
    const uint32_t stride = board.options.stride.value_or(1);
    const uint32_t taken = (used + stride - 1) / stride * stride;
    if (board.profile || stride == 2) return taken;

    if (board.four_ports && devices == 4) {
        say("%s: Get MAC from file for 2 chips or 4 ports\n", who);
    } else {
        say("%s: Get MAC from file for %u port%s (mac_per_port=%d)\n", who, devices, devices == 1 ? "" : "s", 1);
    }
    return taken;
}

step_result take_from_range(board& board) {
    const std::string& file = board.options.mac_file;
    const uint32_t count = addresses_to_take(board);
    std::string first;
    if (const int failure = take_addresses(file, count, first)) return board.stop(failure);
    say("Taken from %s: %u address%s from %s on\n", file.c_str(), count, count == 1 ? "" : "es", first.c_str());

    for (uint32_t i = 0; i < addresses_needed(board); ++i) board.macs.push_back(formats::mac_plus(first, i));
    return step_result::go_on;
}

// Whether the last three bytes of the address are small enough to count on from FIRST for the whole board. After
// ff:ff:ff, the count would begin again at 00:00:00, with the addresses of the maker's first board.
bool has_room_to_count_on(const board& board, const std::string& first) {
    constexpr uint32_t last = 0xFFFFFF;

    uint32_t highest = board.options.auto_mac ? static_cast<uint32_t>(board.devices.size()) - 1 : 0;
    if (board.profile)
        highest = std::ranges::max(board.profile->records, {}, &mac_profile::record::increment).increment;
    if (mac_str_lo24_to_u32(first) + highest <= last) return true;

    warn("\nWarning: There are too few addresses from %s up to ff:ff:ff for this board.\n", first.c_str());
    return false;
}

// Asks the operator for the addresses that the command line hasn't given.
step_result ask_operator(board& board) {
    const std::string line(52, '-');
    tell(colour::success, "\n%s\n%s\n", line.c_str(), line.c_str());

    for (auto i = static_cast<uint32_t>(board.macs.size()); i < addresses_needed(board); ++i) {
        const std::string name = board.options.auto_mac ? "primary" : format("device %u primary", board.devices[i]);
        std::string mac;
        if (board.options.auto_mac && i > 0) {
            mac = gen_auto_mac_addr(board.macs[0], i);
        } else if (!batch_prompt_mac(name, mac)) {
            return board.stop(code::mac_input);
        }

        if (std::ranges::count(board.macs, mac)) {
            warn("\nWarning: %s is the address of another device.\n", mac.c_str());
            return board.stop(code::mac_input);
        }
        board.macs.push_back(mac);
    }
    return has_room_to_count_on(board, board.macs[0]) ? step_result::go_on : board.stop(code::primary_mac);
}

// Gives an entry of the Tcl array ::current another value until this object is destroyed.
class lent_entry {
public:
    lent_entry(Tcl_Interp* of, const char* name, std::string_view value)
        : interp(of), entry(name), before(shell::get(of, "::current", name)) {
        shell::set(interp, "::current", entry, value);
    }
    ~lent_entry() { shell::set(interp, "::current", entry, before); }
    lent_entry(const lent_entry&) = delete;
    lent_entry& operator=(const lent_entry&) = delete;

private:
    Tcl_Interp* interp;
    const char* entry;
    std::string before;
};

// While this object exists, `nvm cfg` works on the PCI function ORDINAL, and not on the selected one.
struct other_function {
    other_function(Tcl_Interp* interp, uint32_t ordinal)
        : mode(interp, "IS_SPECIAL_NVM_MODE", "1"),
          number(interp, "SPECIAL_NVM_MODE_FUNC_NUM", std::to_string(ordinal)) {}
    lent_entry mode, number;
};

// Writes a MAC address. Doesn't check whether it was stored: the caller reads it back.
void write_address(Tcl_Interp* interp, uint32_t option, const std::string& mac) {
    std::optional<lent_entry> factory_mode;
    if (is_chip_tavik(interp) || is_chip_skarrow2(interp)) factory_mode.emplace(interp, "IS_NVM_FACTORY_MODE", "1");
    attempt(interp, {"nvm", "cfg", format("%u=%s", option, mac.c_str())});
}

std::string read_address(Tcl_Interp* interp, uint32_t option) {
    evaluate(interp, {"nvm", "cfg", format("%u=", option)});
    return Tcl_GetStringResult(interp);
}

bool verify_mac_prg(const std::string& expected, const std::string& read) {
    if (read != expected) say("%s failed: ref=%s; ret=%s\n", __func__, expected.c_str(), read.c_str());
    return read == expected;
}

// Checks that the firmware reports the address MAC for the selected device, because the result will show what the
// firmware reports.
step_result check_told_address(board& board, const std::string& mac) {
    std::string told;
    if (board.no_reset || (batch_parse_mac(dg_get_info().mac, told) == 0 && told == mac)) return step_result::go_on;
    warn("\nError: Mac address %s is programmed, but the firmware reports %s\n", mac.c_str(), told.c_str());
    // The firmware isn't restarted if it is missing in the NVRAM. Then the computer must stay on.
    if (const std::string damage = nvram::damage_of_items(); !damage.empty()) warn("%s\n", damage.c_str());
    return board.fail(code::primary_mac);
}

step_result program_mac_addr(board& board, const std::string& mac, const address_kind& kind, uint32_t device) {
    say("Programming MAC addresses (%s) on device %u ..\n", mac.c_str(), device);
    board.at = device;
    if (do_select_device(board.interp, device) != 0) return board.fail(code::selection);

    if (!keeps_items([&] { write_address(board.interp, kind.option, mac); })) return board.fail(code::primary_mac);
    if (const std::string read = read_address(board.interp, kind.option); !verify_mac_prg(mac, read)) {
        warn("\nError: %s address %s not programmed (read back:%s)\n", kind.name, mac.c_str(), read.c_str());
        return board.fail(code::primary_mac);
    }
    return restart_firmware(board) ? check_told_address(board, mac) : board.fail(code::fastboot);
}

// Writes the addresses of a profile, and reads them back. Returns 0, or the diagnostic code of the first address that
// wasn't stored.
int program_mac_by_profile(Tcl_Interp* interp, const std::string& base, const mac_profile& profile) {
    tell(colour::success, "Program MAC addresses:\n");
    const bool kept = keeps_items([&] {
        for (const mac_profile::record& record : profile.records) {
            const other_function function(interp, record.ordinal);
            write_address(interp, record.type, gen_auto_mac_addr(base, record.increment));
        }
    });
    if (!kept) return code::primary_mac;

    tell(colour::success, "Verify MAC addresses:\n");
    for (const mac_profile::record& record : profile.records) {
        const other_function function(interp, record.ordinal);
        if (!verify_mac_prg(gen_auto_mac_addr(base, record.increment), read_address(interp, record.type)))
            return record.type == bmc ? code::bmc_mac : code::primary_mac;
    }
    return 0;
}

// Checks the selected device's address after the addresses of a profile were written to the first adapter.
step_result check_address_after_profile(board& board) {
    const uint32_t function = current_number(board.interp, "FUNC");
    const auto named = std::ranges::find_if(board.profile->records, [&](const mac_profile::record& record) {
        return record.ordinal == function && record.type == primary;
    });
    const bool is_in_profile = named != board.profile->records.end();
    if (is_in_profile && adapter_of(board.at) == adapter_of(board.devices.front()))
        return check_told_address(board, formats::mac_plus(board.macs[0], named->increment));

    const std::string stored = read_address(board.interp, primary);
    // Several functions can share a port. A good board may have no address for such a function.
    const bool shares_port = static_cast<int>(function) >= get_port_max(board.interp);
    if (shares_port && stored == "00:00:00:00:00:00") {
        warn("Warning! Device %u has no address of its own. The firmware uses %s, perhaps on every board.\n", board.at,
             dg_get_info().mac.c_str());
        return step_result::go_on;
    }
    if (is_in_profile || board.options.image.empty()) return check_told_address(board, stored);

    // -fnvm has given the device the address of the package, which is the same on every board.
    warn("\nError: After -fnvm, device %u has no address of its own. Use a profile with a primary address for ordinal "
         "%u.\n",
         board.at, function);
    return board.fail(code::primary_mac);
}

bool check_mac_stride(const std::string& mac, uint32_t stride) {
    say("mac_in_hex 0x%x, mac_stride_val 0x%x\n", mac_str_lo24_to_u32(mac), stride);
    return mac_str_lo24_to_u32(mac) % stride == 0;
}

}

// This step comes before the others, so that a wrong profile uses up no addresses and changes no board.
step_result production::load_profile(board& board) {
    const batch_options_t& options = board.options;
    if (!options.profile_index && options.profile_file.empty()) return step_result::go_on;
    if (options.mac_sources == 0) {
        warn("\nWarning: -mac_prof needs an address from -fmac, -m or -mac.\n");
        return board.stop(code::mac_input);
    }
    board.profile =
        options.profile_index ? internal_profile(*options.profile_index) : file_profile(options.profile_file);
    return board.profile ? step_result::go_on : fail_profile(board, code::primary_mac);
}

step_result production::get_addresses(board& board) {
    if (board.options.mac_sources == 0) return step_result::go_on;
    return board.options.mac_file.empty() ? ask_operator(board) : take_from_range(board);
}

step_result production::check_stride(board& board) {
    const std::optional<uint32_t> stride = board.options.stride;
    if (!stride || (!board.macs.empty() && check_mac_stride(board.macs[0], *stride))) return step_result::go_on;

    warn("\nWarning: Primary LAN MAC does not align.\n");
    return board.stop(code::mac_alignment);
}

step_result production::program_addresses(board& board) {
    if (board.macs.empty()) return step_result::go_on;
    if (!board.profile) {
        for (size_t i = 0; i < std::min(board.macs.size(), board.devices.size()); ++i) {
            const step_result then = program_mac_addr(board, board.macs[i], address_kinds[lan], board.devices[i]);
            if (then != step_result::go_on) return then;
        }
        return step_result::go_on;
    }

    board.first_only.emplace_back("-mac_prof");
    if (const int failure = program_mac_by_profile(board.interp, board.macs[0], *board.profile)) {
        if (!board.options.profile_index)
            say("%s/%d: Error programming MAC addr using profile.\n", "program_mac_by_file_profile", __LINE__);
        return fail_profile(board, failure);
    }
    if (!restart_firmware(board)) return board.fail(code::fastboot);
    return on_each_device(board, check_address_after_profile);
}

void production::display_mac_by_profile(Tcl_Interp* interp, const mac_profile& profile) {
    for (const mac_profile::record& record : profile.records) {
        const other_function function(interp, record.ordinal);
        say("Device %u: %s (%s)\n", record.ordinal + 1, read_address(interp, record.type).c_str(), record.name());
    }
}
