// The management processor: its halt and reset, and the headers in its memory by which the tool recognises its
// firmware.
#include "adapter/nvram/factory.h"
#include "adapter/parts/scratchpad.h"
#include "formats/firmware/anchors.h"
#include "formats/firmware/crash.h"
#include "formats/firmware/header.h"
#include "formats/requests/hwrm_names.h"

namespace adapter {

namespace {

using firmware::cfw_shmem;
using firmware::srt_host_shmem;

const Fault crashed{"crashed=CODE", "the firmware has crashed with this code, and has started again"};

const Fault start{"start=MS", "after a reset the firmware needs MS milliseconds to start, not 3 to 7 seconds"};
const Fault absent{"absent=MS", "a reset of the processors takes the adapter off the bus for MS milliseconds"};

constexpr uint64_t ms = 1'000'000;

// In fast-boot mode, the host can write a firmware image into the SRAM of a Dazorez. The processor's ROM then starts
// this image at the address in the register fastboot_pointer.
constexpr uint32_t fastboot_mode = 0xC000E000, fastboot_reset = 1, fastboot_on = 4;
constexpr uint32_t fastboot_pointer = 0xC000E004, boot_progress = 0xC000E00C, sram_is_open = 1 << 16;
constexpr uint32_t sram = 0xA0000000, sram_size = 0x400000;

constexpr uint32_t core_state = 0x3040108;
constexpr uint32_t state_mask = 0xF000000, running = 0x6000000;
constexpr uint32_t vmain_por_status = 0x40102A0, power_good = 0x40102AC;

constexpr uint32_t header = place::crt_header, srt_header = place::srt + place::header;
constexpr uint32_t interface_version = 0x010A0200;
constexpr uint32_t build_date = (21 * 512 + 11 * 32 + 9) * 86400 + 9 * 3600; // in a format with 16 months of 32 days
constexpr std::string_view builder = "simulation";

// The firmware release that runs. The processor loads it when it starts, so a newer release in the NVRAM is used only
// after the next reset.
struct Running {
    formats::version release{};
};

// Returns the version of an image in the NVRAM. If the NVRAM doesn't have the image, returns the version that the
// factory installed.
formats::version stored_release(const Nvram& nvram, uint16_t type) {
    const nvm_dir_entry_t* const item = nvram.find_item(type, 0);
    if (!item) return factory_release;
    return formats::read_version(type, formats::reader_of(nvram.data(*item))).value_or(factory_release);
}

template <const firmware::layout& layout>
void publish_release(Scratchpad& memory, uint32_t record, const formats::version& release) {
    memory.set(record, layout["fw_version"], formats::reader(release).be32());
    for (uint32_t i = 0; i < release.size(); ++i) memory.set(record, layout["fw_ver64"], release[i], i);
}

bool boots_fast(Chip& chip) { return chip.registers.stored(fastboot_mode) & fastboot_on; }

// Returns the version of the image that the host has written into the SRAM, or nothing if there is none.
std::optional<formats::version> release_in_sram(Chip& chip) {
    constexpr uint32_t header_words = 16, as_host_sees_it = 0x80000000;
    const uint32_t pointer = chip.registers.stored(fastboot_pointer), start = pointer ^ as_host_sees_it;
    if (pointer % 4 != 0 || start < sram || start > sram + sram_size - header_words * 4) return {};

    std::array<uint32_t, header_words> image;
    for (uint32_t i = 0; i < header_words; ++i) image[i] = chip.registers.stored(start + 4 * i);
    if (image[0] == 0) return {};
    return formats::read_version(NVM_TYPE_CRT, formats::reader_of(formats::bytes_of_row(image)));
}

void load_firmware(Chip& chip, Scratchpad& memory) {
    auto& release = chip.own<Running>().release;
    release = stored_release(chip.nvram, chip.model.has_dazorez() ? NVM_TYPE_CRT : NVM_TYPE_CFW);
    if (boots_fast(chip)) release = release_in_sram(chip).value_or(release);
    publish_release<cfw_shmem>(memory, header, release);
    if (chip.model.has_srt())
        publish_release<srt_host_shmem>(memory, srt_header, stored_release(chip.nvram, NVM_TYPE_SRT));
}

hwrm_error tell_version(Call& call, const formats::version& release) {
    const auto [major, minor, build, patch] = release;
    hwrm_ver_get_output out = {};
    out.hwrm_intf_major = out.intf_maj = 1;
    out.hwrm_intf_minor = out.intf_min = 10;
    out.hwrm_intf_build = out.intf_upd = 2;
    out.fw_maj = major;
    out.fw_min = minor;
    out.fw_bld = build;
    out.fw_rsvd = patch;
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

void publish_header(Chip& chip, Scratchpad& memory) {
    constexpr uint32_t debug_build = 1, dual_image = 2;

    const Model& model = chip.model;
    memory.put(firmware::rodod_anchor, header);
    memory.set(header, cfw_shmem["signature"], cfw_shmem.signature());
    memory.set(header, cfw_shmem["size"], cfw_shmem.size);
    memory.set(header, cfw_shmem["flags"], debug_build | (model.has_srt() ? dual_image : 0));
    memory.set(header, cfw_shmem["hwrm_version"], interface_version);
    memory.set(header, cfw_shmem["build_date"], build_date);
    memory.set(header, cfw_shmem["build_user"], builder);
    memory.set(header, cfw_shmem["tag_commit"], model.name);
    memory.set(header, cfw_shmem["chip_cfg"], model.chip);
    memory.set(header, cfw_shmem["por_date"], chip.clock.now() / 1'000'000'000 - memory.now() / 10);
    memory.set(header, cfw_shmem["trace_buf_offset"], place::crt + place::text_trace);
    memory.set(header, cfw_shmem["trace_buf_size"], text_trace_size);
    memory.set(header, cfw_shmem["reg_trace_buf"], place::crt + place::access_trace);
}

void publish_srt_header(const Model& model, Scratchpad& memory) {
    memory.put(firmware::srt_anchor, srt_header);
    memory.set(srt_header, srt_host_shmem["signature"], srt_host_shmem.signature());
    memory.set(srt_header, srt_host_shmem["size"], srt_host_shmem.size);
    memory.set(srt_header, srt_host_shmem["build_date"], build_date);
    memory.set(srt_header, srt_host_shmem["build_user"], builder);
    memory.set(srt_header, srt_host_shmem["chip_cfg"], model.chip);
    memory.set(srt_header, srt_host_shmem["trace_buf_offset"], place::srt + place::text_trace);
    memory.set(srt_header, srt_host_shmem["trace_buf_size"], text_trace_size);
    memory.say("SRT is up", place::srt);
}

void publish_uart_control(Scratchpad& memory) {
    using control = firmware::uart_control;
    memory.put(place::crt + place::uart_control, control{control::valid, control::crt | control::srt});
    memory.set(header, cfw_shmem["uart_trace_ctrl_ptr"], place::crt + place::uart_control);
}

void publish_ape_trace(Chip& chip, Scratchpad& memory) {
    using anchor = firmware::ape_trace_anchor;
    memory.put(anchor::address, anchor{anchor::valid, ape_own_view + place::text_trace, text_trace_size});
    memory.say("APE is up, " + std::to_string(chip.model.functions) + " management ports", place::ape);
}

void beat(Chip& chip) {
    auto& memory = chip.own<Scratchpad>();
    memory.set(header, cfw_shmem["fw_heartbeat"], memory.now());
    if (chip.model.has_srt()) memory.set(srt_header, srt_host_shmem["fw_heartbeat"], memory.now());
}

// Keeps the crash record in the firmware's header up to date: it says whether the firmware has crashed. The record is
// written only when the fault named `crashed` is switched on or off. Otherwise it keeps what the host writes there.
void keep_crash_record(Chip& chip, Scratchpad& memory) {
    constexpr uint32_t record = header + cfw_shmem["core_dump_info"].offset;
    memory.watch(record, 4, [&chip, &memory, recorded = false]() mutable {
        const uint32_t* const code = chip.faults.find(crashed);
        if (recorded == (code != nullptr)) return;

        recorded = code != nullptr;
        memory.set(record, firmware::core_dump["active"], recorded);
        memory.set(record, firmware::core_dump["err_code"], code ? *code : 0);
        memory.set(record, firmware::core_dump["crash_cnt"], recorded);
    });
}

// Shows a second crash record, outside the firmware's header, while the fault named `crashed` is switched on. This
// record says that the processor has crashed once, right after power-on.
void keep_crashed_registers(Chip& chip) {
    using firmware::crash_record;
    chip.processor.claim(crash_record::rodod_address, sizeof(crash_record), [&chip](uint32_t address) {
        if (!chip.faults.find(crashed)) return chip.processor.stored(address);

        const crash_record record{.signature = crash_record::of_rodod, .count = 1};
        return formats::get<uint32_t>(formats::bytes_of(record), address - crash_record::rodod_address);
    });
}

void boot(Chip& chip, const std::string& cause) {
    constexpr uint32_t chip_number = 0xB1260048, chip_revision = 0xB126004C, chip_metal = 0xB1260050;

    auto& memory = chip.own<Scratchpad>();
    load_firmware(chip, memory);
    uint32_t asic = memory.load(chip_number) << 16;
    asic |= memory.load(chip_revision) << 8;
    asic |= memory.load(chip_metal);
    memory.set(header, cfw_shmem["asic_version"], asic);
    memory.set(header, cfw_shmem["last_rodod_rst"], memory.now());
    memory.say("firmware starts on " + std::string(chip.model.name) + " after " + cause);
    beat(chip);
}

void restart(Chip& chip, const std::string& cause) {
    const uint32_t* const chosen = chip.faults.find(start);
    chip.firmware.restart(chosen ? *chosen * ms : chip.duration(3000 * ms, 7000 * ms), cause);
}

// Resets the processors. ACT is the function that does the reset. It is called some milliseconds later, and the old
// firmware runs until then.
void reset(Chip& chip, std::function<void()> act) {
    if (const uint32_t* const time = chip.faults.find(absent)) chip.leave_bus(*time * ms);
    chip.later(chip.duration(2 * ms, 10 * ms), std::move(act));
}

// Handles a write to the processor's control register. When the host ends a halt, the processor starts as after a
// reset.
void control(Chip& chip, uint32_t value) {
    if (chip.firmware.runs()) beat(chip); // the last heartbeat
    chip.registers.stored(firmware::control_register) = value & ~firmware::control_reset;
    if (value & firmware::control_halt) {
        chip.firmware.halt();
    } else if (value & firmware::control_reset || chip.firmware.halted()) {
        reset(chip, [&chip] {
            const bool held = chip.registers.stored(firmware::control_register) & firmware::control_halt;
            if (!held) restart(chip, "a reset of its processor");
        });
    }
}

void boot_from_rom(Chip& chip) {
    uint32_t& progress = chip.registers.stored(boot_progress);
    progress = 0;
    chip.registers.stored(firmware::control_register) = 0;
    if (boots_fast(chip)) chip.later(chip.duration(5 * ms, 50 * ms), [&progress] { progress = sram_is_open; });
    if (boots_fast(chip) && !release_in_sram(chip)) return chip.firmware.halt(); // the ROM waits for an image
    restart(chip, "a reset of its processors");
}

void control_boot(Chip& chip, uint32_t value) {
    uint32_t& mode = chip.registers.stored(fastboot_mode);
    mode |= value & fastboot_on; // stays on until the power goes off
    if (value & fastboot_reset) reset(chip, [&chip] { boot_from_rom(chip); });
}

void note_request(const Call& call) {
    auto& memory = call.chip.own<Scratchpad>();
    const std::string who = "function " + std::to_string(call.function);
    beat(call.chip);
    if (const uint16_t error = call.error()) {
        memory.say(who + ": " + hwrm_req_name(call.type()) + " refused: " + hwrm_err_name(error));
    } else if (call.type() == HWRM_FUNC_RESET) {
        memory.say(who + " is reset");
    }
}

void add_registers(Chip& chip) {
    Bus& bus = chip.registers;
    bus.stored(vmain_por_status) = bus.stored(power_good) = 1;
    bus.claim(firmware::state_register, 4, [&chip](uint32_t address) {
        return (chip.registers.stored(address) & ~state_mask) | (chip.firmware.has_started() ? running : 0);
    });
    bus.claim(core_state, 4,
              [&chip](uint32_t address) { return chip.registers.stored(address) | chip.firmware.halted(); });
    bus.claim(firmware::control_register, 4, {}, [&chip](uint32_t, uint32_t value) { control(chip, value); });
    if (!chip.model.has_dazorez()) return;

    bus.claim(fastboot_mode, 4, {}, [&chip](uint32_t, uint32_t value) { control_boot(chip, value); });
    bus.claim(sram, sram_size, {}, [&bus](uint32_t address, uint32_t value) {
        if (bus.stored(boot_progress) & sram_is_open) bus.stored(address) = value;
    });
}

}

void add_processor(Chip& chip) {
    auto& memory = chip.own<Scratchpad>();
    add_registers(chip);

    publish_header(chip, memory);
    if (chip.model.has_srt()) publish_srt_header(chip.model, memory);
    if (chip.model.has_dazorez()) publish_uart_control(memory);
    if (!chip.model.has_dazorez()) publish_ape_trace(chip, memory);

    const auto heartbeat = [&chip] { beat(chip); };
    memory.watch(header + cfw_shmem["fw_heartbeat"].offset, 4, heartbeat);
    if (chip.model.has_srt()) memory.watch(srt_header + srt_host_shmem["fw_heartbeat"].offset, 4, heartbeat);
    keep_crash_record(chip, memory);
    keep_crashed_registers(chip);
    chip.firmware.on(HWRM_VER_GET, [](Call& call) { return tell_version(call, call.chip.own<Running>().release); });
    chip.kong.on(HWRM_VER_GET, [release = stored_release(chip.nvram, NVM_TYPE_KFW)](Call& call) {
        return tell_version(call, release);
    });
    chip.firmware.on(HWRM_FW_RESET, accept); // takes effect only at the next warm boot
    chip.firmware.observe(note_request);
    chip.firmware.at_start([&chip](const std::string& cause) { boot(chip, cause); });
}

}
