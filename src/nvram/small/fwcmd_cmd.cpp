// fwcmd: writes a firmware image into the chip's memory, or asks the firmware to reset itself when the computer
// restarts. The result is 0, or 1 if the command failed. If the request for the reset fails, but the adapter still
// responds, the command only prints a warning, and the result is 0.
#include "chip/firmware/requests.h"
#include "device/access.h"
#include "device/current.h"
#include "nvram/commands.h"
#include "nvram/items.h"
#include "shell/print.h"
#include "shell/words.h"
#include "shell/yield.h"

namespace {

using shell::args;

constexpr char see_usage[] = "see fwcmd usage";
constexpr char usage[] =
    "Usage: fwcmd upload ADDRESS FILE, where ADDRESS is a multiple of 4\n       fwcmd reset warm\n";

int failed(Tcl_Interp* interp, const std::string& message) {
    shell::print(message);
    return shell::fail(interp, "1");
}

int tcl_al_fwcmd_upload(Tcl_Interp* interp, args words) {
    constexpr size_t end_mark = 12; // bytes of zeros
    uint32_t address;
    if (words.size() != 2 || !shell::number(nullptr, words[0], address) || address % 4 != 0)
        return failed(interp, format("Wrong number of parameters or format: see fwcmd usage\n%s", usage));

    std::vector<uint8_t> image;
    if (nvm_read_file(interp, shell::view(words[1]), image) != TCL_OK)
        return failed(interp, format("   Cannot open firmware image \"%s\" to upload.\n", Tcl_GetString(words[1])));
    image.resize((image.size() + 3) / 4 * 4 + end_mark);
    if (image.size() - 1 > UINT32_MAX - address) return failed(interp, "The image reaches past the last address.\n");

    for (formats::reader in(image); in.left() > 0; address += 4) {
        if (dg_reg_write(address, in.get<uint32_t>()) != 0)
            return failed(interp, format("The upload failed at 0x%x.\n", address));
        dg_delay_us_yield(1);
    }
    return shell::answer(interp, "0");
}

int reset(Tcl_Interp* interp, args words) {
    if (words.empty() || !shell::view(words[0]).starts_with("warm"))
        return failed(interp, format("wrong # args: should be \"%s\"\n%s", see_usage, usage));

    lm_device* const device = device::selected();
    if (!device || fw_warmboot_reset(*device) != chip::ok)
        say("Warning: Fail to tell RodOD FW to reset on warm boot.\n");
    return shell::answer(interp, "0");
}

int fastboot(Tcl_Interp* interp, args) {
    const std::string build = shell::get(interp, "::current", "CHIP_CFG_COMPILE");
    return failed(interp, "Command not supported in " + build + " build\n");
}

constexpr shell::option options[] = {{"upload", tcl_al_fwcmd_upload}, {"reset", reset}, {"fastboot", fastboot}, {}};

}

int tcl_al_fwcmd_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (!cmd_has_full_access(interp)) return TCL_ERROR;
    const int status = shell::dispatch(interp, shell::arguments(argc, argv), options, see_usage);
    if (argc < 2) Tcl_AppendResult(interp, "\n", usage, nullptr);
    return status != TCL_OK || device::answers() ? status : failed(interp, "");
}
