// A simulated computer with a simulated board, for the C++ tests of modules that work with adapters.
#pragma once
#include "adapter/board.h"
#include "device/env.h"
#include "fake_host.h"
#include "shell/interp.h"
#include <filesystem>
#include <unistd.h>

struct Bench : FakeHost {
    std::filesystem::path folder = std::filesystem::temp_directory_path() / ("bench" + std::to_string(getpid()));
    std::unique_ptr<adapter::Board> board;

    explicit Bench(std::string_view words = "", size_t memory_size = 16 << 20) : FakeHost(memory_size) {
        std::filesystem::remove_all(folder);
        std::filesystem::create_directories(folder);
        board = std::make_unique<adapter::Board>(clock, memory, words, folder);
        board->plug_into(host.functions, host.serial);
        if (!shell::interpreter()) {
            shell::create_interpreter("test");                           // the tool prints its messages through it
            Tcl_RegisterChannel(nullptr, Tcl_GetStdChannel(TCL_STDOUT)); // so that no interpreter closes it
        }
    }
    ~Bench() {
        dg_cleanup();
        std::filesystem::remove_all(folder);
    }

    // Sets up the devices of the board, selects the first one, and returns it.
    lm_device& device() {
        dg_pci_scan(0xFFFFFFFF, 0xFFFFFFFF);
        dg_setup_dev();
        dg_select_dev(*br_devices()[0]);
        return *dg_current()->device;
    }
};
