// The steps that write a board's firmware, its one-time-programmable values, its FRU and SEEPROM memories, and its
// certificate.
#include "device/current.h"
#include "device/device.h"
#include "production/files.h"
#include "production/steps.h"
#include "shell/interp.h"
#include <algorithm>
#include <fcntl.h>
#include <unistd.h>

using namespace production;

namespace {

// Runs WORK on the adapters that -dev names. Without -dev, WORK runs only on the first adapter, because most of this
// work can't be undone.
step_result on_named_adapters(board& board, const char* option, step* work) {
    if (board.options.device_given) return on_each_adapter(board, work);
    board.first_only.emplace_back(option);
    return work(board);
}

// Whether the command line has no other options than this step's own, "-none", and perhaps "-log" and "-bus". COUNT is
// the number of arguments that are expected without "-log" and "-bus", including the program's name.
bool stands_alone(const batch_options_t& options, size_t count) {
    return options.no_tests && options.word_count == count + (options.log_file.empty() ? 0 : 2);
}

step_result refuse_company(board& board, const char* name) {
    warn("\nWarning: %s can be specified only with -none and -log.\n", name);
    return board.stop(code::bad_option);
}

// Prints the firmware's trace. Its lines are indented, because they may contain any text, even "Result = PASS", and
// nobody must take that for the tool's own result.
void show_firmware_trace(Tcl_Interp* interp) {
    const shell::message_output usual =
        shell::set_message_output([](std::string_view line) { shell::print("        " + std::string(line)); });
    evaluate(interp, {"dump_primate_trace"});
    shell::set_message_output(usual);
}

// Runs a command for the one-time-programmable values. The command returns 0 if it has succeeded, or 1 if there was
// nothing to do. The step fails if the command returns a number above MOST.
step_result run_otp_command(board& board, const words& command, int most, const char* failure, int code) {
    const bool evaluated = attempt(board.interp, command);
    const int answer = evaluated ? integer_result(board.interp).value_or(-1) : -1;
    board.nothing_to_do = answer == 1;
    if (answer >= 0 && answer <= most) return step_result::go_on;

    show_firmware_trace(board.interp);
    if (!evaluated) say("%s\n", failure);
    return board.fail(code);
}

int batch_fru_result_code(std::string_view text) {
    // clang-format off
    constexpr std::pair<std::string_view, int> results[] = {
        {"PASS", 0},
        {"ERR_FRU_ACCESS", 451},         {"ERR_FORCE_GEN1", 456},      {"ERR_CHDMP_CHK", 457},
        {"ERR_LED_MAN_TEST", 458},       {"ERR_BLANK_TEST", 459},      {"ERR_FRU_WRITE", 461},
        {"ERR_FRU_READ", 462},           {"ERR_FRU_UNKNOWN_SPEC", 463},
        {"ERR_FRU_FILES_MISMATCH", 464}, {"ERR_READ_SN", 467},         {"ERR_READ_MAC", 468},
        {"ERR_SEEPROM_ACCESS", 472},     {"ERR_SEEPROM_PROGRAM", 473}, {"ERR_SEEPROM_HEALTH", 474},
    };
    // clang-format on
    const auto found = std::ranges::find(results, text, [](const auto& row) { return row.first; });
    return found == std::end(results) ? code::unknown : found->second;
}

// Runs the command `fru` or `seeprom`, which returns the name of a result. If the command fails without one, the board
// fails with CODE.
step_result run_eeprom_command(board& board, const char* name, words command, int code) {
    command.insert(command.begin(), name);
    if (attempt(board.interp, command)) code = batch_fru_result_code(Tcl_GetStringResult(board.interp));
    return code == 0 ? step_result::go_on : board.fail(code);
}

bool has_fru_words(const batch_options_t& options) {
    if (options.fru.size() == 1) return stands_alone(options, 4);
    if (options.serial_file.empty() || options.mac_sources != 1 || !options.no_tests) return true;

    const bool mac_is_asked_for = options.mac.empty() && options.mac_file.empty();
    return options.word_count >= (options.log_file.empty() ? 6u : 8u) - mac_is_asked_for;
}

bool nvm_program_package(board& board, words command) {
    Tcl_Interp* const interp = board.interp;
    const batch_options_t& options = board.options;
    const uint8_t adapter = adapter_of(board.at);
    // Whether this run's -fnvm has written a package to the adapter.
    const bool has_package = std::erase(board.programmed, adapter) > 0;
    if (access(command[2].c_str(), R_OK) != 0) {
        warn("Warning! File does not exist!\n");
        return false;
    }
    if (!options.id_check) command.push_back("-noidcheck");
    command.push_back(format("-leave_mark%s%s", board.macs.empty() ? "" : "-mac", options.vpd ? "-vpd" : ""));
    if (has_package) command.push_back("-take_mark");
    if (!evaluate(interp, command)) {
        warn("Warning! Failed to program the NVM...\nnvm_prg: %s\n", shell::error_text(interp).c_str());
        return false;
    }
    board.programmed.push_back(adapter);
    if (!is_chip_tavik(interp) && !is_chip_skarrow2(interp)) return true;

    say("Tavik devices: calling fw_sync\n");
    if (evaluate(interp, {"fw_sync"}) && !*Tcl_GetStringResult(interp)) return true;
    warn("Warning! Failed to perform HWRM_FW_SYNC ... got \n%s.\n", Tcl_GetStringResult(interp));
    return false;
}

// Removes devices from the list that are no longer present, because new firmware may provide fewer PCI functions than
// the old one. The board fails if -dev names a device that is now missing, or if an adapter has no device left.
step_result count_devices_again(board& board) {
    std::vector<uint32_t> present = board.devices;
    std::erase_if(present, std::not_fn(is_present));
    if (present == board.devices) return step_result::go_on;

    tell(colour::attention, "Number of devices reduced from %zu to %zu\n", board.devices.size(), present.size());
    const auto is_missed = [&](uint32_t number) {
        return !std::ranges::count(present, number) &&
               (board.options.device_given || !std::ranges::count(present, adapter_of(number), adapter_of));
    };
    if (const auto missed = std::ranges::find_if(board.devices, is_missed); missed != board.devices.end()) {
        board.at = *missed;
        return board.fail(code::no_device);
    }
    board.devices = present;
    return step_result::go_on;
}

step_result image_to_adapter(board& board) {
    const batch_options_t& options = board.options;
    if (!options.second_image.empty()) {
        warn("\nWarning! Second MVM image should be used with -asiccnt 2!\n");
        return board.fail(code::nvram_image);
    }
    if (!nvm_program_package(board, {"nvm", "pkgprg", options.image, "-validate", "-noreset"}) &&
        board.fail_or_go_on(code::nvram_image) != step_result::go_on)
        return step_result::show_result;
    if (board.no_reset) return step_result::go_on;

    tell(colour::plain, "Resetting RodOD/core(all)...\n");
    if (!reset_all(board) || !refresh_device(board.interp)) {
        warn("Warning! reset all failed!\n");
        if (board.fail_or_go_on(code::nvram_image) != step_result::go_on) return step_result::show_result;
    }
    return count_devices_again(board);
}

step_result package_to_adapter(board& board) {
    if (!nvm_program_package(board, {"nvm", "pkginstall", board.options.package, "-validate"}) &&
        board.fail_or_go_on(code::nvram_image) != step_result::go_on)
        return step_result::show_result;
    return count_devices_again(board);
}

step_result blank_adapter(board& board) {
    if (attempt(board.interp, {"nvm", "blank"})) return step_result::go_on;
    say("NVM Blank Failed\n");
    return board.fail(code::blank);
}

step_result seeprom_to_adapter(board& board) {
    return run_eeprom_command(board, "seeprom", board.options.seeprom, code::seeprom);
}

step_result force_adapter_to_gen1(board& board) {
    if (evaluate(board.interp, {"force_gen_link"})) {
        tell(colour::plain, "PCIE link is now Gen1.\n");
        return step_result::go_on;
    }
    tell(colour::plain, "Failed forcing PCIE link to Gen1...\n%s\n", error_trail(board.interp));
    return board.stop(code::gen1);
}

void show_signing_log(const std::string& folder) {
    const std::string path = folder + "/sign.log";
    if (std::string text; access(path.c_str(), R_OK) == 0 && read_text_file(path, text)) {
        msg_printf(no_colour, print_inform, "%s", text.c_str());
    } else {
        msg_printf(no_colour, print_warning, "Warning: cert_sign: %s file not found.\n", path.c_str());
    }
}

// Installs a signed certificate on an adapter with a Tavik. On an adapter with another chip, only prints that the
// option is ignored. The adapters of a run may have different chips.
step_result provision_adapter(board& board) {
    const batch_options_t& options = board.options;
    Tcl_Interp* const interp = board.interp;
    if (!is_chip_tavik(interp)) {
        constexpr char ignored[] = "Not a Tavik device. %s option ignored.\n";
        if (options.provision) say(ignored, "-pvsn_prg");
        if (!options.cert_tool.empty()) say(ignored, "-cert_tool");
        return step_result::go_on;
    }
    if (!options.provision) return step_result::go_on;

    const auto stop = [&](const char* what, int code = code::provisioning) {
        warn("Failed to %s.\n", what);
        return board.stop(code);
    };
    if (!attempt(interp, {"is_fastboot_mode"})) return stop("check fastboot");
    if (*Tcl_GetStringResult(interp) != '1' && !attempt(interp, {"fwutil", "nocfg"})) return stop("run fastboot");

    const descriptor no_other_run = lock(".", O_RDONLY); // all runs in this folder use the same two files
    if (no_other_run < 0) return stop("lock the folder");
    if (!attempt(interp, {"provision", "export_csr", "0", "csr.der", "overwrite"})) return stop("export CSR");

    words sign = {"provision", "sign_cert", "csr.der", "cert.der", options.cert_tool.empty() ? "-" : options.cert_tool};
    if (options.provision_for_production) sign.push_back("prod");
    const bool is_signed = attempt(interp, sign);
    if (!attempt(interp, {"_prvsn::get_out_dir"})) return stop("find output directory");
    show_signing_log(Tcl_GetStringResult(interp));
    if (!is_signed) return stop("sign certificate", code::signing_tool);

    return attempt(interp, {"provision", "import_cert", "0", "cert.der"}) ? step_result::go_on
                                                                          : stop("import certificate");
}

}

step_result production::promote_crid(board& board) {
    if (!board.options.promote) return step_result::go_on;
    if (!stands_alone(board.options, 3)) return refuse_company(board, "promote");
    board.first_only.emplace_back("-promote");
    return run_otp_command(board, {"promote", "crid"}, 1, "CRID promotion Failed", code::promotion);
}

step_result production::promote_otp(board& board) {
    if (!board.options.promote_otp) return step_result::go_on;
    if (!stands_alone(board.options, 6)) return refuse_company(board, "promote_otp");
    board.first_only.emplace_back("-promote_otp");

    const auto value = [&](size_t i) { return std::to_string((*board.options.promote_otp)[i]); };
    return run_otp_command(board, {"promote_otp_vals", "crid", value(0), "srtrid", value(1), "crtrid", value(2)}, 1,
                           "OTP promotion Failed", code::promotion);
}

step_result production::read_otp(board& board) {
    if (!board.options.get_otp) return step_result::go_on;
    if (!stands_alone(board.options, 3)) return refuse_company(board, "get_crid");
    return run_otp_command(board, {"get_otp_vals"}, 0, "Get OTP Failed", code::otp_read);
}

step_result production::blank_nvram(board& board) {
    return board.options.blank ? on_named_adapters(board, "-blank", blank_adapter) : step_result::go_on;
}

// This step comes before the others, so that a wrong command line uses up no addresses and changes no board.
step_result production::check_fru_words(board& board) {
    if (board.options.fru.empty() || has_fru_words(board.options)) return step_result::go_on;
    warn("\nWarning: -fru lock/unlock/validate can be issued with -none and -log."
         "\n-fru validate needs bin and spec files, and can be used with mac and serial number input options"
         "\ne.g. -fru validate binfile.bin specfile.spec -sn4 sn4.txt -fmac MACID.TXT\n");
    return board.stop(code::bad_option);
}

step_result production::set_fru(board& board) {
    words operation = board.options.fru;
    if (operation.empty()) return step_result::go_on;
    if (operation.size() > 1 && !board.serial_number.empty()) operation.push_back(board.serial_number);
    if (operation.size() > 1 && !board.macs.empty()) operation.push_back(board.macs[0]);

    board.no_reset = true;
    board.first_only.emplace_back("-fru");
    const step_result then = run_eeprom_command(board, "fru", operation, code::fru);
    board.macs.clear(); // they were for the FRU, not for the NVRAM
    return then;
}

step_result production::set_seeprom(board& board) {
    return board.options.seeprom.empty() ? step_result::go_on
                                         : on_named_adapters(board, "-seeprom", seeprom_to_adapter);
}

step_result production::force_gen1(board& board) {
    if (!board.options.gen1) return step_result::go_on;
    if (!board.options.image.empty()) return on_named_adapters(board, "-gen1", force_adapter_to_gen1);

    warn("\nWarning: \"-fnvm\" not specified, ignoring \"-gen1\".\n");
    return step_result::go_on;
}

step_result production::program_image(board& board) {
    return board.options.image.empty() ? step_result::go_on : on_each_adapter(board, image_to_adapter);
}

step_result production::install_package(board& board) {
    return board.options.package.empty() ? step_result::go_on : on_each_adapter(board, package_to_adapter);
}

step_result production::batch_provision_board(board& board) {
    const bool asked_for = board.options.provision || !board.options.cert_tool.empty();
    return asked_for ? on_named_adapters(board, "-pvsn_prg", provision_adapter) : step_result::go_on;
}
