// nvm: reads and changes the NVRAM of the selected adapter.
#include "device/device.h"
#include "nvram/flash.h"
#include "nvram/items.h"
#include "nvram/nvm/subcommands.h"
#include "shell/console/editor.h"
#include "shell/print.h"

const char tcl_al_nvm_usage[] =
    "Access non-volatile memory.\n\n"
    "Usage: nvm read <addr> [bytecount]\n"
    "       nvm show [<addr> [bytecount]]\n"
    "       nvm fill <addr> <bytecount> <value32|inc|addr>\n"
    "           <addr>     : memory offset\n"
    "           <value32>  : a 32-bit value\n"
    "           inc      : for dword incremental pattern\n"
    "           addr     : for address pattern\n"
    "           <byte_list>: a Tcl list of byte values\n"
    "           <bytecount>: number of bytes\n"
    "       nvm upgrade [-F] -cfw <filename> | -qba <filename> | -tfw <filename> | \n"
    "                        -afw <filename> | -kfw <filename> | -bfw <filename> | \n"
    "                        -afwp <ordinal> <filename> | -tfwp <ordinal> <filename> | \n"
    "                        -kfwp <ordinal> <filename> | -bfwp <ordinal> <filename> | \n"
    "                        -cfwp <ordinal> <filename> \n"
    "                        -oobm <ordinal> <filename> \n"
    "                        -vpd <filename> \n"
    "                        -pcie <filename> \n"
    "                        -avs <filename> \n"
    "                        -pmac <filename> \n"
    "                        -m_pn <filename> \n"
    "                        -sbi <filename> | -srt <filename> | -crt <filename>\n"
    "                        (-oobm is not supported for now; a package's device ids are not checked)\n"
    "       nvm pkgdump [-force] <output package filename>\n"
    "       nvm pkgprg <input package filename> [-validate] [-noreset] [-noidcheck]\n"
    "       nvm pkginstall <input package filename> [-validate] [-noreset] [-noidcheck]\n"
    "       nvm cfg [item=choice]         : Sets item to requested choice value\n"
    "       nvm cfg {item=string}         : Sets item to requested string\n"
    "       nvm cfg [item=]               : Gets the current item value\n"
    "       nvm cfg -offset [item=]       : Gets the requested item offset in NVM\n"
    "       nvm cfg -shmem [item=]        : Gets the requested item offset in SHMEM\n"
    "       nvm cfg [board name]          : Sets default NVM configuration\n"
    "                                     : according to this board type\n"
    "       nvm cfg -dump <filename>      : Dump NVM configuration to file\n"
    "       nvm chk <board name> [-fix]   : Compare NVM configuration to the default\n"
    "                                     : setting of this board type.\n"
    "                                     : [-fix] fixes any differences found.\n"
    "       nvm getvar <item>             : Shows a variable of the firmware\n"
    "       nvm setvar <item> <value|list> <instance>\n"
    "       nvm prg [options] <offset> [<filename>|<hostaddr>] [size]\n"
    "           [options]                 : none of these is supported for now; the image is written as it is\n"
    "             -mem\n"
    "             -l\n"
    "             -force_mac              : by default, MAC address is preserved\n"
    "             -skip_ec\n"
    "             -skip_sn\n"
    "             -raw\n"
    "             -skip_config\n"
    "             -force_ibcfg\n"
    "             -force_febcfg\n"
    "             -force_niv\n"
    "             -no_idmatch\n"
    "             -idmatch\n"
    "           <offset>                  : where in NVM to start programming\n"
    "           [<filename>|<hostaddr>]   : binary file or host memory address\n"
    "           <size>                    : the number of bytes read from host memory\n"
    "       nvm dump [-l] [<offset> <length>] <filename>\n"
    "           [-l]         : little endian format\n"
    "           <offset>     : where in NVM to start dumping\n"
    "           <length>     : bytes to dump (multiple of 4)\n"
    "           <filename>   : output binary file\n"
    "       nvm dir [-show_free] # Display NVM directory, optionally show free space\n"
    "       nvm dir cleanup      # Cleanup NVM directory\n"
    "       nvm crc [[-fix] entry] # Display NVM directory of images and check CRCs, correct if '-fix' is included\n"
    "       nvm erase <entry>      # Take an item out of the directory\n"
    "       nvm blank | clear      # Wipe the directory, or all of the NVM\n"
    "Note: \"nvm show\" takes previous addr+bytecount as new addr\n"
    "Examples:\n"
    "       nvm read 0 0x100\n"
    "       nvm show 0 0x100\n"
    "       nvm fill 0x3000 0x100 0xfeed\n"
    "       nvm upgrade -F -cfw cfw.bin\n"
    "       nvm upgrade -vpd vpd.txt\n"
    "       nvm cfg 1=02:7d:5a:10:00:00\n"
    "       nvm cfg 1=\n"
    "       nvm cfg -offset 1=\n"
    "       nvm cfg -offset -shmem 1=\n"
    "       nvm cfg {<item>=a text}\n"
    "       nvm cfg <board name>\n"
    "       nvm cfg -dump cfg.txt\n"
    "       nvm chk <board name>\n"
    "       nvm chk <board name> -fix\n"
    "       nvm prg 0 image.bin\n"
    "       nvm dump image.bin\n"
    "       nvm dump 0x2000 0x1000 dir.bin\n"
    "       nvm dir\n"
    "       nvm crc -fix 1\n"
    "       nvm cfgchk cfw | cfw2 | cfwp | qba | pciecrc | iscsi | qcm\n"
    "       nvm getvar option\n"
    "       nvm setvar option=<val>\n";

namespace {

using shell::args, shell::many;

int configure(Tcl_Interp* interp, args words) {
    tcl_io_history_off = true; // the script may ask questions
    const int code = shell::call(interp, "nvmcfgT::nvm_cfg", words);
    tcl_io_history_off = false;
    return code;
}

int check_configuration(Tcl_Interp* interp, args words) { return shell::call(interp, "nvmcfgT::nvm_chk", words); }

enum needs : uint8_t { nothing = 0, pci = 1, ownership = 2 }; // ownership: no other driver uses the device

struct row {
    const char* name;
    nvram::subcommand* run;
    uint8_t needs;
    uint8_t least = 0, most = many;
    const char* expected = "";
};

// clang-format off
constexpr row subcommands[] = {
    {"read",       tcl_al_nvm_read_cmd,       nothing,         1, 2,    "nvm read addr [nbytes]"},
    {"disp",       tcl_al_nvm_show_cmd,       nothing,         0, 2,    "nvm disp [[<addr> [<nbytes>]]]"},
    {"show",       tcl_al_nvm_show_cmd,       nothing,         0, 2,    "nvm show [[<addr> [<nbytes>]]]"},
    {"fill",       tcl_al_nvm_fill_cmd,       pci | ownership, 3, 3,    "nvm fill addr bytecount dword_pttrn"},
    {"upgrade",    tcl_al_nvm_upgrade_cmd,    pci | ownership},
    {"cfg",        configure,                 pci},
    {"prg",        tcl_al_nvm_prg_cmd,        ownership,       1, many, "nvm prg ?options? offset <file|mem_addr> ?size?"},
    {"dump",       tcl_al_nvm_dump_cmd,       nothing},
    {"dir",        tcl_al_nvm_dir_cmd,        nothing},
    {"erase",      tcl_al_nvm_erase_cmd,      nothing,         1, 1,    "nvm erase <Index#>"},
    {"crc",        tcl_al_nvm_crc_cmd,        pci},
    {"chk",        check_configuration,       pci},
    {"usrblk",     tcl_al_nvm_usrblk_cmd,     pci},
    {"pkgdump",    tcl_al_nvm_pkgdump_cmd,    pci,             1, many, "nvm pkgdump [-force] <output package filename>"},
    {"cfgchk",     tcl_al_nvm_cfgchk_cmd,     pci,             1, 1,    "nvm cfgchk -cfw | -cfw2 | cfwp | qba | pciecrc | sbi | sit"},
    {"pkgprg",     tcl_al_nvm_pkgprg_cmd,     pci | ownership, 1, many, "nvm pkgprg <input package filename> [-validate] [-noreset] [-noidcheck"},
    {"pkginstall", tcl_al_nvm_pkginstall_cmd, pci | ownership, 1, many, "nvm pkginstall <input package filename> [-validate] [-noreset] [-noidcheck"},
    {"getvar",     tcl_al_nvm_getvar_cmd,     nothing,         1, 2,    "nvm getvar addr [nbytes]"},
    {"setvar",     tcl_al_nvm_setvar_cmd,     nothing},
    {"chk_pkgcfg", tcl_al_nvm_chk_pkgcfg_cmd, pci,             1, 1,    "nvm chk_pkgcfg <input package filename>"},
    {"clear",      tcl_al_nvm_clear_cmd,      pci | ownership, 0, 0,    "nvm clear"},
    {"blank",      tcl_al_nvm_blank_cmd,      pci | ownership, 0, 0,    "nvm blank"},
    {},
};
// clang-format on

}

int tcl_al_nvm_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc < 2) return shell::fail_args(interp, "nvm option=(upgrade) arg...");
    const row* const chosen = shell::find_row(interp, argv[1], subcommands);
    if (!chosen) return TCL_ERROR;

    if (dg_get_no_pci_mode()) {
        if (chosen->needs & pci) {
            say("This commnad don't support on NO_PCI mode\n");
            return TCL_ERROR;
        }
        if (uart_flash_init() != 0) return shell::fail(interp, "No known serial flash responds over the debug UART.");
    }
    if (chosen->needs & ownership && !nvram::may_write(interp)) return TCL_ERROR;

    const args words = shell::arguments(argc, argv).subspan(1);
    if (words.size() < chosen->least || words.size() > chosen->most) return shell::fail_args(interp, chosen->expected);
    return chosen->run(interp, words);
}
