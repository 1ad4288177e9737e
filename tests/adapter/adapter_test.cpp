#include "adapter/board.h"
#include "fake_host.h"
#include "formats/bytes.h"
#include "formats/maker.h"
#include "formats/nvram/nvram.h"
#include "formats/requests/hwrm.h"
#include "formats/requests/hwrm_driver.h"
#include "formats/rings.h"
#include <cstring>
#include <gtest/gtest.h>
#include <numeric>
#include <stdexcept>
#include <unistd.h>

namespace {

const struct Folder {
    std::filesystem::path path = std::filesystem::temp_directory_path() / ("adapter" + std::to_string(getpid()));
    ~Folder() { std::filesystem::remove_all(path); }
} folder;

struct Bench : FakeHost {
    explicit Bench(std::string_view words = "", bool keep = false) : FakeHost(16 << 20) {
        if (!keep) std::filesystem::remove_all(folder.path);
        std::filesystem::create_directories(folder.path);
        board = std::make_unique<adapter::Board>(clock, memory, words, folder.path);
        board->plug_into(host.functions, host.serial);
    }

    platform::PciFunction& function(uint8_t device, uint8_t number) {
        for (auto& f : host.functions) {
            if (f->location().bus != 0 && f->location().device == device && f->location().function == number) return *f;
        }
        throw std::runtime_error("no such function");
    }

    uint32_t config(platform::PciFunction& f, uint32_t offset, int width = 4) {
        uint32_t value = 0;
        EXPECT_EQ(f.config_read(offset, width, value), 0);
        return value;
    }

    uint32_t read(uint32_t address, uint32_t window = 0x404) {
        uint64_t value = 0;
        function(0, 0).bar_write(0, window, 4, address & ~0xFFFu);
        EXPECT_EQ(function(0, 0).bar_read(0, 0x1000 + address % 0x1000, 4, value), 0);
        return uint32_t(value);
    }

    void write(uint32_t address, uint32_t value) {
        function(0, 0).bar_write(0, 0x404, 4, address & ~0xFFFu);
        function(0, 0).bar_write(0, 0x1000 + address % 0x1000, 4, value);
    }

    template <class Request> void send(hwrm_type type, Request request) {
        std::memset(response, 0, 256);
        request.hdr = {type, 0xFFFF, ++sequence, 0xFFFF, reinterpret_cast<uintptr_t>(response)};
        for (uint32_t at = 0; at < sizeof request; at += 4)
            function(0, 0).bar_write(0, hwrm_window + at, 4, formats::get<uint32_t>(formats::bytes_of(request), at));
        function(0, 0).bar_write(0, hwrm_doorbell, 4, 1);
    }
    // Returns the header of the response. It is all zeros if the firmware hasn't responded.
    template <class Request> hwrm_resp_hdr_t ask(hwrm_type type, const Request& request) {
        send(type, request);
        clock.wait(4'000'000);
        return out<hwrm_resp_hdr_t>();
    }
    template <class T> T out() const { return formats::get<T>({response, 256}); }

    hwrm_error write_item(uint16_t type, std::string_view text) {
        hwrm_nvm_write_input in{};
        in.host_src_addr = reinterpret_cast<uintptr_t>(data);
        in.dir_type = type;
        in.dir_data_length = uint32_t(text.size());
        std::ranges::copy(text, data);
        for (size_t at = 0; at < text.size(); at += 4)
            in.checksum += formats::get<uint32_t>(formats::bytes_in(text), at);
        return hwrm_error(ask(HWRM_NVM_WRITE, in).error_code);
    }

    std::string read_item(uint16_t type, uint32_t length) {
        hwrm_nvm_find_dir_entry_input find{};
        find.dir_type = type;
        if (ask(HWRM_NVM_FIND_DIR_ENTRY, find).error_code != 0) return "none";
        hwrm_nvm_read_input in{};
        in.dir_idx = out<hwrm_nvm_find_dir_entry_output>().dir_idx;
        in.host_dest_addr = reinterpret_cast<uintptr_t>(data);
        in.len = length;
        EXPECT_EQ(ask(HWRM_NVM_READ, in).error_code, 0);
        return {data, data + length};
    }

    std::unique_ptr<adapter::Board> board;
    uint16_t sequence = 0;
    uint8_t* response = static_cast<uint8_t*>(memory.take(256));
    uint8_t* data = static_cast<uint8_t*>(memory.take(0x10000));
};

TEST(Adapter, BoardsIdentifyThemselves) {
    struct {
        const char* name;
        uint16_t device_id;
        uint32_t window;
    } const cases[] = {
        {"", 0x16D7, 0x404}, {"skarrow", 0x16F0, 0x404}, {"tavik", 0x1750, 0x404}, {"quillet", 0x1720, 0x400}};
    for (const auto& c : cases) {
        Bench bench(c.name);
        ASSERT_EQ(bench.board->error(), "") << c.name;
        EXPECT_EQ(bench.config(bench.function(0, 0), 0), uint32_t(c.device_id) << 16 | maker::vendor_id);
        EXPECT_EQ(bench.read(0x260048, c.window), c.device_id);
        EXPECT_EQ(bench.read(0x40, c.window), 0u);
    }
    EXPECT_EQ(Bench("none").host.functions.size(), 1u);
    EXPECT_NE(Bench("nimbus").board->error().find("skarrow"), std::string::npos);
    EXPECT_NE(Bench("nimbra slient").board->error().find("silent"), std::string::npos);
}

TEST(Adapter, CapabilityListsEnd) {
    Bench bench;
    auto& f = bench.function(0, 0);
    std::vector<uint32_t> ids;
    for (uint32_t at = bench.config(f, 0x34); at != 0; at = bench.config(f, at + 1, 1))
        ids.push_back(bench.config(f, at, 1));
    EXPECT_EQ(ids, (std::vector<uint32_t>{1, 3, 5, 0x11, 0x10}));
    uint32_t at = 0x100;
    while (at != 0 && bench.config(f, at, 2) != 0x10) at = bench.config(f, at) >> 20;
    EXPECT_EQ(at, 0x1C0u);
}

TEST(Adapter, VpdThroughTheConfigurationSpace) {
    Bench bench;
    auto& f = bench.function(0, 0);
    std::string vpd;
    for (uint32_t at = 0; at < 200; at += 4) {
        f.config_write(0x52, 2, at);
        ASSERT_EQ(bench.config(f, 0x52, 2), at | 0x8000);
        const uint32_t word = bench.config(f, 0x54);
        vpd.append(reinterpret_cast<const char*>(&word), 4);
    }
    const size_t end = vpd.find("RV") + 4;
    EXPECT_EQ(std::accumulate(vpd.begin(), vpd.begin() + long(end), 0) % 256, 0);
    EXPECT_NE(vpd.find("V0\x0A"
                       "FFV1.0.0.0"),
              vpd.npos);
    const size_t area = vpd.find('\x90'); // the read-only area ends right before the end tag
    EXPECT_EQ(vpd.at(area + 3 + uint8_t(vpd[area + 1])), '\x78');
    EXPECT_EQ(vpd.size(), area + 4 + uint8_t(vpd[area + 1]));
}

TEST(Adapter, VirtualFunctionsAppearWhenEnabled) {
    Bench bench;
    auto& parent = bench.function(0, 1);
    const uint32_t first = 1 + bench.config(parent, 0x1D4, 2);
    auto& third = bench.function(uint8_t((first + 2) / 8), uint8_t((first + 2) % 8));
    constexpr uint32_t ids = 0, class_code = 9;
    EXPECT_EQ(bench.config(third, class_code, 1), 0xFFu);

    parent.config_write(0x1D0, 2, 2);
    parent.config_write(0x1C8, 4, 0x19);
    parent.config_write(0x1D0, 2, 3); // refused, because the virtual functions are enabled already
    EXPECT_EQ(bench.config(third, class_code, 1), 0xFFu);
    parent.config_write(0x1C8, 4, 0);
    bench.clock.wait(1'000'000'000);
    parent.config_write(0x1D0, 2, 3);
    parent.config_write(0x1C8, 4, 0x19);
    EXPECT_EQ(bench.config(third, class_code, 1), 0u);
    EXPECT_EQ(bench.config(third, ids), ~0u); // so a scan of the bus doesn't find it

    parent.config_write(0x1E4, 4, ~0u);
    EXPECT_EQ(bench.config(parent, 0x1E4) & ~0xFu, ~0x3FFFu);
}

TEST(Adapter, RegistersByAllRoads) {
    Bench bench;
    auto& f = bench.function(0, 0);
    bench.write(0x1034568, 0xCAFE);
    f.config_write(0x78, 4, 0x404); // accesses BAR 0 through the configuration space
    f.config_write(0x80, 4, 0x1034000);
    f.config_write(0x78, 4, 0x1568);
    EXPECT_EQ(bench.config(f, 0x80), 0xCAFEu);

    const auto say = [&](std::string_view text) {
        auto& port = *bench.host.serial[1];
        while (!text.empty()) {
            text.remove_prefix(port.write({reinterpret_cast<const uint8_t*>(text.data()), text.size()}));
            bench.clock.wait(1'000'000);
        }
        bench.clock.wait(10'000'000);
        std::string answer(100, '\0');
        answer.resize(port.read({reinterpret_cast<uint8_t*>(answer.data()), answer.size()}));
        return answer;
    };
    EXPECT_EQ(say("wb2034568 1a2b\r\n"), "wb2034568 1a2b\r\n>");
    EXPECT_EQ(say("rb2034568\r\n"), "rb2034568\r\n\r\n1a2b\r\n>");
    EXPECT_EQ(say("r1234\r\n"), "r1234\r\n?");
    EXPECT_EQ(say("wb2034568\r\n"), "wb2034568\r\n?");
    EXPECT_EQ(bench.read(0x1034568), 0x1A2Bu);

    // Register 0x2000 selects a PCI function. The registers from address 0 on then show its configuration space, to the
    // host and to the UART's monitor.
    bench.write(0x2000, 1);
    EXPECT_EQ(bench.read(0x3C), 0x20Bu);
    EXPECT_EQ(say("rb100003c\r\n"), "rb100003c\r\n\r\n20b\r\n>");
    say("wb100000c 40\r\n");
    EXPECT_EQ(bench.config(bench.function(0, 1), 0xC, 1), 0x40u);
    EXPECT_EQ(bench.config(f, 0xC, 1), 0u);
}

TEST(Adapter, AFlushOfTheTargetShowsWhereItIsWaitedFor) {
    Bench bench;
    EXPECT_EQ(bench.read(0x260030) & 2, 0u);
    bench.write(0x2058, 1);
    EXPECT_EQ(bench.read(0x260030) & 2, 2u);
}

TEST(Adapter, NothingIsReadBeyondTheBars) {
    Bench bench;
    auto& f = bench.function(0, 0);
    uint64_t value = 0;
    EXPECT_EQ(f.bar_read(0, 0xFFFFFFFFFFFFFFFC, 4, value), -1);
    EXPECT_EQ(f.bar_read(0, 0x7FFFFC, 8, value), -1);
    EXPECT_EQ(f.bar_read(3, 0, 4, value), -1);
}

TEST(Adapter, ANewBoardIsReachedWhereTheHostPutsIt) {
    constexpr uint32_t command = 4, bars = 0x10, vf_bars = 0x1E4, firmware_status = 0x520, running = 0x8000;
    constexpr uint64_t address = 0xC2000000, vf_address = 0xC3000000, vf_size = 0x4000;
    Bench bench;
    const auto status_at = [&](uint64_t start) {
        uint64_t value = 0;
        return bench.board->access_memory(start + firmware_status, 4, value, false) ? value : 0;
    };
    const uint32_t old_address = bench.config(bench.function(0, 1), bars) & ~0xFu;
    EXPECT_EQ(status_at(old_address), running);
    bench.board->swap();
    bench.clock.wait(20'000'000'000);
    EXPECT_EQ(status_at(old_address), 0u);

    auto& function = bench.function(0, 1);
    function.config_write(bars, 4, address);
    function.config_write(vf_bars, 4, vf_address);
    function.config_write(0x1D0, 2, 3);
    function.config_write(0x1C8, 4, 0x19);
    EXPECT_EQ(status_at(address), 0xFFFFFFFFu); // the function doesn't use its memory yet
    function.config_write(command, 2, 6);
    EXPECT_EQ(status_at(address), running);
    EXPECT_EQ(status_at(vf_address + 2 * vf_size), running);
    EXPECT_EQ(status_at(vf_address + 3 * vf_size), 0xFFFFFFFFu); // this virtual function isn't enabled
}

TEST(Adapter, ReachesTheHostOnlyAsBusMaster) {
    Bench bench;
    const auto switch_on = [&](uint32_t bits) {
        for (uint8_t number = 0; number < 2; ++number) bench.function(0, number).config_write(4, 2, bits);
        return bench.ask(HWRM_VER_GET, hwrm_ver_get_input{}).resp_len;
    };
    EXPECT_EQ(switch_on(2), 0);
    EXPECT_EQ(switch_on(6), 136);
}

TEST(Adapter, NvramSurvivesTheProgram) {
    {
        Bench bench;
        EXPECT_EQ(bench.write_item(4, "firmware of a certain length"), HWRM_ERR_SUCCESS);
        EXPECT_EQ(bench.write_item(4, std::string(9000, 'x')), HWRM_ERR_SUCCESS);
        EXPECT_EQ(bench.write_item(3, "patch"), HWRM_ERR_SUCCESS);
    }
    Bench bench("", true);
    EXPECT_EQ(bench.read_item(4, 9001), std::string(9000, 'x') + '\0');
    EXPECT_EQ(bench.read_item(3, 5), "patch");
    EXPECT_EQ(bench.read_item(56, 5), "none");

    // A damaged file isn't changed or replaced.
    const auto file = folder.path / "nimbra.nvram";
    std::filesystem::resize_file(file, 1000);
    EXPECT_NE(Bench("", true).board->error().find("damaged"), std::string::npos);
    EXPECT_EQ(std::filesystem::file_size(file), 1000u);
}

TEST(Adapter, FirmwareChecksWhatItIsGiven) {
    Bench bench;
    EXPECT_EQ(bench.ask(hwrm_type(0x7777), hwrm_ver_get_input{}).error_code, HWRM_ERR_CMD_NOT_SUPPORTED);

    hwrm_nvm_read_input in{};
    in.host_dest_addr = 0x1000;
    in.len = 16;
    EXPECT_EQ(bench.ask(HWRM_NVM_READ, in).error_code, HWRM_ERR_INVALID_PARAMS);
    in.host_dest_addr = reinterpret_cast<uintptr_t>(bench.data);
    in.len = 0xFFFFFFFF;
    EXPECT_EQ(bench.ask(HWRM_NVM_READ, in).error_code, HWRM_ERR_INVALID_PARAMS);

    hwrm_nvm_variable_input variable{};
    variable.data_addr = reinterpret_cast<uintptr_t>(bench.data);
    variable.option_num = 999;
    variable.data_len = 8;
    EXPECT_NE(bench.ask(HWRM_NVM_GET_VARIABLE, variable).error_code, 0);
    EXPECT_EQ(bench.out<hwrm_nvm_get_variable_output>().cmd_err, hwrm_nvm_no_such_variable);
}

TEST(Adapter, GrantsRingsThatLieInHostMemoryAndTakesEachBackOnce) {
    struct ring_request {
        hwrm_req_hdr_t hdr;
        uint8_t freed_type, unused;
        uint16_t freed_id;
        uint8_t type, unused_1[3];
        uint64_t address, unused_2;
        uint32_t length;
        uint16_t logical_id, completion_ring;
    };
    Bench bench;
    const uint64_t memory = reinterpret_cast<uintptr_t>(bench.data); // room for 4,096 entries
    const struct {
        uint8_t type;
        uint64_t address;
        uint32_t length;
        uint16_t error, id;
    } cases[] = {
        {1, memory, 16, HWRM_ERR_INVALID_PARAMS}, // its completion ring doesn't exist
        {0, memory, 4097, HWRM_ERR_INVALID_PARAMS},
        {0, 0, 16, HWRM_ERR_INVALID_PARAMS},
        {3, memory, 16, HWRM_ERR_INVALID_PARAMS},
        {0, memory, 4096, 0, 0},
        {1, memory, 16, 0, 0},
        {1, memory, 16, 0, 1},
        {2, memory, 16, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const ring_request in = {.type = c.type, .address = c.address, .length = c.length, .logical_id = 0x21};
        EXPECT_EQ(bench.ask(HWRM_RING_ALLOC, in).error_code, c.error);
        if (c.error != 0) continue;
        EXPECT_EQ(bench.response[8], c.id);
        EXPECT_EQ(bench.response[10], 0x21);
    }

    const ring_request release = {.freed_type = 1};
    EXPECT_EQ(bench.ask(HWRM_RING_FREE, release).error_code, 0);
    EXPECT_EQ(bench.ask(HWRM_RING_FREE, release).error_code, HWRM_ERR_INVALID_PARAMS);
}

TEST(Adapter, APortCountsThePacketsThatCannotBeSent) {
    constexpr uint32_t tx_errors = 0x3808C0; // a counter of port 0
    Bench bench;
    const uint64_t completions = reinterpret_cast<uintptr_t>(bench.data), entries = completions + 0x100;
    const uint64_t frame = entries + 0x100;
    for (const auto& [type, address] : {std::pair{hwrm_ring_l2_cmpl, completions}, {hwrm_ring_tx, entries}}) {
        const hwrm_ring_alloc_input in = {.ring_type = type, .page_tbl_addr = address, .length = 16};
        ASSERT_EQ(bench.ask(HWRM_RING_ALLOC, in).error_code, 0);
    }

    const struct {
        const char* name;
        uint64_t address;
        uint16_t length;
        uint32_t errors_so_far;
    } cases[] = {
        {"good", frame, 60, 0},
        {"empty", frame, 0, 1},
        {"shorter than its header", frame, 13, 2},
        {"longer than its hint", frame, 512, 3},
        {"outside the host's memory", 0x1000, 60, 4},
    };
    uint32_t produced = 0;
    for (const auto& c : cases) {
        const ring_bd entry = {.flags_type = ring_bd::packet_end, .len = c.length, .address = c.address};
        formats::put(bench.memory.at(entries, 0x100), produced++ * sizeof entry, entry);
        bench.function(0, 0).bar_write(1, 0, 4, doorbell::transmit | produced);
        EXPECT_EQ(bench.read(tx_errors), c.errors_so_far) << c.name;
    }
}

TEST(Adapter, KeepsNothingInWhatOnlyReportsOrIsGone) {
    const struct {
        const char* board;
        uint32_t address;
        bool keeps;
    } cases[] = {
        {"nimbra", 0x190100, true},  // a threshold
        {"nimbra", 0x093020, false}, // an output of a debug multiplexer
        {"nimbra", 0x26004C, false}, // read only
        {"nimbra", 0x381040, true},  // holding registers
        {"nimbra", 0x3500000, true}, // a processor's memory
        {"nimbra", 0x220000, false}, // only the first Nimbra had this register
        {"nimbra stuck=0x260048:0x16C8", 0x220000, true},
        {"skarrow", 0x191414, true}, // a Tavik no longer has this register
        {"tavik", 0x191414, false},
    };
    for (const auto& c : cases) {
        Bench bench(c.board);
        const uint32_t before = bench.read(c.address);
        bench.write(c.address, ~before);
        EXPECT_EQ(bench.read(c.address), c.keeps ? ~before : before) << c.board << std::hex << " 0x" << c.address;
    }
}

TEST(Adapter, AResetTakesItOffTheBus) {
    constexpr uint32_t pcie_hard_reset = 0x40300BC, chip_number = 0x260048;
    Bench bench;
    bench.write(pcie_hard_reset, 0);
    EXPECT_EQ(bench.read(chip_number), 0x16D7u);
    bench.write(pcie_hard_reset, 1);
    EXPECT_EQ(bench.read(chip_number), ~0u);
}

TEST(Adapter, FaultsOfTheFirmware) {
    struct {
        const char* fault;
        hwrm_resp_hdr_t header;
        uint8_t valid;
    } const cases[] = {
        {"silent", {0, 0, 0, 0}, 0},
        {"error=3", {3, HWRM_FUNC_QCFG, 1, 16}, 0},
        {"sequence", {0, HWRM_FUNC_QCFG, 2, 56}, 1},
        {"invalid", {0, HWRM_FUNC_QCFG, 1, 56}, 0},
        {"length=9000", {0, HWRM_FUNC_QCFG, 1, 9000}, 1},
    };
    for (const auto& c : cases) {
        Bench bench(std::string("nimbra request=0x16 ") + c.fault);
        const hwrm_resp_hdr_t header = bench.ask(HWRM_FUNC_QCFG, hwrm_func_qcaps_input{});
        EXPECT_EQ(std::memcmp(&header, &c.header, sizeof header), 0) << c.fault;
        EXPECT_EQ(bench.response[55], c.valid) << c.fault;
        EXPECT_EQ(bench.ask(HWRM_VER_GET, hwrm_ver_get_input{}).resp_len, 136) << c.fault;
        bench.board->repair();
        EXPECT_EQ(bench.ask(HWRM_FUNC_QCFG, hwrm_func_qcaps_input{}).resp_len, 56) << c.fault;
    }
}

TEST(Adapter, AnAnswerComesLateAndItsLastByteLast) {
    Bench bench;
    const uint8_t& valid = bench.response[135];
    int headers_alone = 0;
    for (int i = 0; i < 10; ++i) {
        bench.send(HWRM_VER_GET, hwrm_ver_get_input{});
        EXPECT_EQ(bench.out<hwrm_resp_hdr_t>().resp_len, 0);
        for (int us = 0; us < 3100 && valid == 0; ++us) {
            bench.clock.wait(1000);
            headers_alone += valid == 0 && bench.out<hwrm_resp_hdr_t>().resp_len == 136;
        }
        EXPECT_EQ(valid, 1);
    }
    EXPECT_GT(headers_alone, 10);
}

TEST(Adapter, ARestartedFirmwareIsSilentAndForgetsWhatItWasAsked) {
    constexpr uint32_t control = 0x3040000, state = 0x3040004, running = 0x6000000;
    Bench bench;
    ASSERT_TRUE(bench.board->fail("slow=20"));
    bench.send(HWRM_VER_GET, hwrm_ver_get_input{});
    bench.write(control, 1);
    EXPECT_EQ(bench.read(state), running); // for a moment the old firmware still runs
    bench.clock.wait(2'900'000'000);
    EXPECT_EQ(bench.out<hwrm_resp_hdr_t>().resp_len, 0);
    EXPECT_EQ(bench.ask(HWRM_VER_GET, hwrm_ver_get_input{}).resp_len, 0);
    EXPECT_EQ(bench.read(state), 0u);

    bench.board->repair();
    bench.clock.wait(4'200'000'000);
    EXPECT_EQ(bench.read(state), running);
    EXPECT_EQ(bench.ask(HWRM_VER_GET, hwrm_ver_get_input{}).resp_len, 136);
}

TEST(Adapter, FaultsOfTheBoard) {
    Bench bench;
    auto& f = bench.function(0, 0);
    EXPECT_FALSE(bench.board->fail("removed"));
    EXPECT_FALSE(bench.board->fail("silent=1"));
    EXPECT_FALSE(bench.board->fail("stuck=1"));

    ASSERT_TRUE(bench.board->fail("stuck=0x250000:5"));
    EXPECT_EQ(bench.read(0x250000), 5u);
    ASSERT_TRUE(bench.board->fail("unmapped=0"));
    EXPECT_EQ(bench.config(f, 0x10), 0u);
    uint64_t value = 0;
    EXPECT_EQ(f.bar_read(0, 0x1000, 4, value), -1);
    bench.board->repair();

    ASSERT_TRUE(bench.board->fail("removed=1"));
    EXPECT_NE(bench.config(f, 0), ~0u);
    EXPECT_EQ(bench.config(f, 0, 2), 0xFFFFu);
    bench.board->repair();
    ASSERT_TRUE(bench.board->fail("dead=0"));
    uint32_t word = 0;
    EXPECT_EQ(f.config_read(0, 4, word), -1);
}

TEST(Adapter, WritesThatFail) {
    Bench bench;
    ASSERT_EQ(bench.write_item(4, "aaaaaaaa"), HWRM_ERR_SUCCESS);
    ASSERT_TRUE(bench.board->fail("readonly"));
    EXPECT_EQ(bench.write_item(4, "cccccccc"), HWRM_ERR_FAIL);
    bench.board->repair();

    // With the fault `power=N`, the power fails after N written bytes. The first 24 are the item's directory entry, and
    // the data follows. If the data fits into one sector, either all of it is stored or nothing. If the data is longer,
    // the rest of the sector that was being written stays erased.
    const auto cut = [&](const char* fault, size_t size) {
        EXPECT_TRUE(bench.board->fail(fault));
        bench.write_item(4, std::string(size, 'b'));
        EXPECT_EQ(bench.config(bench.function(0, 0), 0), ~0u);
        bench.board->repair();
        return bench.read_item(4, static_cast<uint32_t>(size));
    };
    EXPECT_EQ(cut("power=27", 8), "aaaaaaaa");
    EXPECT_EQ(cut("power=31", 8), "bbbbbbbb");
    ASSERT_EQ(bench.write_item(4, std::string(12288, 'a')), HWRM_ERR_SUCCESS);
    EXPECT_EQ(cut("power=5024", 12288), std::string(5000, 'b') + std::string(3192, '\xFF') + std::string(4096, 'a'));
}

}
