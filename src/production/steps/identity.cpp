// The serial number and the deviation string of a board: how they are read, and how they are written into its VPD.
#include "formats/line_files.h"
#include "nvram/vpd.h"
#include "production/files.h"
#include "production/steps.h"
#include "shell/interp.h"

using namespace production;

namespace {

struct keyword_file {
    const char *keyword, *title, *name;
};
constexpr keyword_file serial_file = {"serial_number", "Serial Number", "serial number"};
constexpr keyword_file deviation_file = {"devn_rev_string", "VB", "VB"};

struct serial_format {
    std::string (*check)(const std::string& text);
    const char* mark; // the format's name in messages
    size_t kept_from;
};
constexpr serial_format serial_formats[] = {
    {sn_check_fmt1, "", 0}, {sn_check_fmt2, " (sn2)", 12}, {sn_check_fmt3, " (sn3)", 0}, {sn_check_fmt4, " (sn4)", 0}};

// Returns the value that a file gives for a keyword. If there is none, prints a message and returns an empty string.
std::string read_value(const std::string& name, const keyword_file& kind) {
    std::string text, messages;
    if (!read_text_file(name, text)) {
        warn("Failed to open %s file:%s\n", kind.title, name.c_str());
        return {};
    }

    unsigned comments;
    const std::string value = batch_read_keyword_file(text, kind.keyword, comments, messages);
    while (comments-- > 0) tell(colour::success, "skipping #\n");
    warn("%s", messages.c_str());
    if (!value.empty())
        tell(colour::success, "User has entered the %s: %s(%zu).\n", kind.name, value.c_str(), value.size());
    return value;
}

bool has_format(const std::string& text, const serial_format& format) {
    const std::string complaint = format.check(text);
    shell::print(complaint);
    return complaint.empty();
}

std::string read_serial_number(const std::string& name, const serial_format& format) {
    const std::string text = read_value(name, serial_file);
    if (text.empty() || has_format(text, format)) return text;

    warn("Wrong format%s of serial number in file.\n", format.mark);
    return {};
}

std::string ask_serial_number(const serial_format& format) {
    constexpr int tries = 6;
    constexpr size_t longest = 79;
    tell(colour::success, "Please enter serial number:");
    for (int tried = 0; tried < tries; ++tried) {
        if (tried > 0) warn("Wrong format, Please re-enter serial number:");
        const std::optional<std::string> entry = read_entry(longest);
        if (!entry) return {};
        if (!has_format(*entry, format)) continue;

        tell(colour::success, "User has entered the serial number: %s\n", entry->c_str());
        return *entry;
    }
    warn("\nWarning: Sorry, you have reached maximum number of retries!\n");
    return {};
}

bool write_field(Tcl_Interp* interp, const char* field, const std::string& value) {
    tell(colour::progress, "Programming VPD %s field (%s)\n", field, value.c_str());
    if (evaluate(interp, {"vpd", "write", field, value})) return true;

    const std::string reason = shell::error_text(interp);
    warn("Failed to program VPD %s field\n%s%s", field, reason.c_str(), reason.empty() ? "" : "\n");
    return false;
}

using vpd_fields = std::vector<std::pair<const char*, std::string>>;

vpd_fields fields_of(const board& board) {
    const batch_options_t& options = board.options;
    vpd_fields fields;
    if (options.devnrev) fields.emplace_back("VB", board.deviation);
    if (options.serial_format) fields.emplace_back("SN", board.serial_number);
    if (options.serial_format == 1)
        fields.emplace_back("V2", std::to_string(5000 + std::stoi(board.serial_number.substr(3, 3))));

    if (!board.macs.empty() && options.serial_format.value_or(1) == 1) {
        std::string digits = str_to_upper(board.macs[0]);
        std::erase(digits, ':');
        fields.emplace_back("V4", digits);
    }
    return fields;
}

bool write_fields(Tcl_Interp* interp, const vpd_fields& fields) {
    return std::ranges::all_of(fields,
                               [&](const auto& field) { return write_field(interp, field.first, field.second); });
}

bool holds_fields(Tcl_Interp* interp, const vpd_fields& fields) {
    vpd_item_t vpd;
    if (get_vpd_image(interp, vpd) != 0 || !vpd.sound) return false;

    return std::ranges::all_of(fields, [&](const auto& field) {
        const auto tag = std::ranges::find(vpd.table.tags, field.first, &vpd_tag_t::name);
        return tag != vpd.table.tags.end() && tag->data == field.second;
    });
}

}

step_result production::get_deviation(board& board) {
    const batch_options_t& options = board.options;
    if (!options.devnrev) return step_result::go_on;

    if (!options.vpd) {
        warn("Option \"-devnrev\" must be used with option \"-vpd\".\n");
        return board.stop(code::vpd);
    }
    if (options.devnrev_file.empty()) {
        warn("Please specify a valid file name with \"-devnrev\" option.\n");
        return board.stop(code::vpd);
    }
    board.deviation = read_value(options.devnrev_file, deviation_file);
    if (const std::string upper = str_to_upper(board.deviation); upper != board.deviation) {
        say("Not upper case: %s vs. %s\n", upper.c_str(), board.deviation.c_str());
        warn("Wrong format of VB string in the file.\n");
        return board.stop(code::vpd);
    }
    return board.deviation.empty() ? board.stop(code::vpd) : step_result::go_on;
}

step_result production::get_serial_number(board& board) {
    const batch_options_t& options = board.options;
    if (!options.serial_format) return step_result::go_on;

    const serial_format& format = serial_formats[*options.serial_format - 1];
    const std::string text =
        options.serial_file.empty() ? ask_serial_number(format) : read_serial_number(options.serial_file, format);
    if (text.empty()) return board.stop(code::serial_number);

    board.serial_number = text.substr(format.kept_from);
    return step_result::go_on;
}

step_result production::program_vpd(board& board) {
    if (!board.options.vpd) return step_result::go_on;

    shell::set(board.interp, "::current", "IS_VPD_IMAGE", "1");
    const vpd_fields fields = fields_of(board);
    if (fields.empty()) return step_result::go_on;

    board.first_only.emplace_back("-vpd");
    bool written = false;
    const bool kept = keeps_items([&] { written = write_fields(board.interp, fields); });
    if (!written || !kept) return board.stop(code::vpd);
    if (holds_fields(board.interp, fields)) return step_result::go_on;

    warn("The VPD on the board differs from what was written.\n");
    return board.stop(code::vpd);
}
