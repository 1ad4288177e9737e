// provision: the steps that give a board its certificate. The procedures of the Tcl namespace _prvsn carry them out.
#include "nvram/commands.h"
#include "shell/print.h"
#include "shell/words.h"

const char tcl_al_provision_usage[] =
    "Certificate provisioning.\n\n"
    "Usage: provision export_csr <slot_num> <csr_der_file> [overwrite]\n"
    "                     <slot_num>: Provision slot number, 0-7 (input)\n"
    "                     <csr_der_file>: CSR file in DER format (output)\n"
    "                     [overwrite]: Overwrite if the file already exists\n"
    "                 sign_cert <csr_der_file> <cert_der_file> <sign_tool> [prod]\n"
    "                     <csr_der_file>: CSR file in DER format (input)\n"
    "                     <cert_der_file>: Cert file in DER format (output)\n"
    "                     <sign_tool>: Signing tool and its location (input). Use \"-\" for default.\n"
    "                     [prod]: Use production CA database instead of a test one (input).\n"
    "                 import_cert <slot_num> <cert_der_file>\n"
    "                     <slot_num>: Provision slot number, 0-7 (input)\n"
    "                     <cert_der_file>: Cert file in DER format (input)\n"
    "                 get_state <slot_num>\n"
    "                     <slot_num>: Provision slot number, 0-7 (input)\n"
    "                     return: 1 if provisioned, 0 otherwise.\n\n"
    "For file names, use '/' as directory separator if needed.\n";

namespace {

using shell::args;

int run_step(Tcl_Interp* interp, const char* procedure, args words) {
    const int code = shell::call(interp, procedure, words);
    if (code == TCL_OK) return code;

    std::string command = procedure;
    for (Tcl_Obj* const word : words) command += " " + std::string(shell::view(word));
    say("Command \"%s\" failed.\n", command.c_str());
    return code;
}

// Runs a step whose second argument is a file name. If the step succeeds, prints what has happened to the file.
int run_file_step(Tcl_Interp* interp, const char* procedure, args words, const char* kind, const char* outcome) {
    const int code = run_step(interp, procedure, words);
    if (code == TCL_OK) say("%s \"%s\" %s.\n", kind, Tcl_GetString(words[1]), outcome);
    return code;
}

int export_csr(Tcl_Interp* interp, args words) {
    return run_file_step(interp, "_prvsn::export_csr", words, "CSR", "created");
}

int sign_cert(Tcl_Interp* interp, args words) {
    return run_file_step(interp, "_prvsn::sign_cert", words, "Certificate file", "created");
}

int import_cert(Tcl_Interp* interp, args words) {
    return run_file_step(interp, "_prvsn::import_cert", words, "Cert", "imported");
}

int get_state(Tcl_Interp* interp, args words) { return run_step(interp, "_prvsn::provision_state", words); }

constexpr shell::option options[] = {
    {"export_csr", export_csr, 2, 3, "export_csr <slot_num> <csr_der_file> [overwrite]"},
    {"sign_cert", sign_cert, 3, 4, "sign_cert <csr_der_file> <cert_der_file> <sign_tool> [prod]"},
    {"import_cert", import_cert, 2, 2, "import_cert <slot_num> <cert_der_file>"},
    {"get_state", get_state, 1, 1, "get_state <slot_num>"},
    {}};

}

int tcl_al_provision_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    return shell::dispatch(interp, shell::arguments(argc, argv), options,
                           "reg export_csr|sign_cert|import_cert|get_state <args...>");
}
