#include "chip/firmware/requests.h"
#include "chip/chip_id.h"
#include "shell/print.h"
#include <algorithm>

namespace {

// The messages that are printed if a request fails. If a text is null, nothing is printed for that kind of failure.
struct report {
    uint16_t type;
    const char* name;    // the function's name, printed if the write to the BAR fails or the firmware refuses
    const char* timeout; // printed with the number of polls if the firmware doesn't respond
    const char* trace;   // printed with the result of the response if the print level is at least `inform`
};

constexpr report reports[] = {
    {HWRM_VER_GET, "fw_get_hwrm_version", "fw_get_hwrm_version: HWRM timeout", "fw_raw"},
    {HWRM_NVM_MODIFY, "fw_nvm_modify", "fw_nvm_modify: HWRM timeout", "fw_raw"},
    {HWRM_NVM_WRITE, "fw_raw_pg", "fw_raw_pg: HWRM timeout", "fw_raw"},
    {HWRM_NVM_RAW_WRITE_BLK, "fw_raw_write", "fw_raw_write: HWRM timeout", "fw_raw"},
    {HWRM_NVM_READ, nullptr, "HWRM_NVM_READ: HWRM timeout", "fw_dump"},
    {HWRM_NVM_RAW_DUMP, nullptr, "HWRM_NVM_RAW_DUMP: HWRM timeout", "fw_raw_dump"},
    {HWRM_NVM_GET_DIR_ENTRIES, nullptr, "HWRM_NVM_GET_DIR_ENTRIES: HWRM timeout", "get_dir_entries"},
    {HWRM_NVM_ERASE_DIR_ENTRY, nullptr, "HWRM_NVM_ERASE_DIR_ENTRY: HWRM timeout", "nvm_dir_erase"},
    {HWRM_NVM_FIND_DIR_ENTRY, nullptr, "HWRM_NVM_FIND_DIR_ENTRY HWRM: timeout", nullptr},
    {HWRM_NVM_GET_DIR_INFO, nullptr, "HWRM_NVM_GET_DIR_INFO: HWRM timeout", nullptr},
    {HWRM_NVM_GET_DEV_INFO, nullptr, "HWRM_NVM_GET_DEV_INFO: HWRM timeout", nullptr},
    {HWRM_NVM_GET_VARIABLE, nullptr, "HWRM_NVM_GET_VARIABLE: HWRM timeout", nullptr},
    {HWRM_NVM_SET_VARIABLE, nullptr, "HWRM_NVM_SET_VARIABLE: HWRM timeout", nullptr},
    {HWRM_DBG_ERASE_NVM, nullptr, "HWRM_DBG_ERASE_NVM timeout", nullptr},
    {HWRM_FW_RESET, nullptr, "HWRM_FW_RESET: HWRM timeout", nullptr},
    {HWRM_MFG_OTP_QCFG, nullptr, nullptr, nullptr},
    {HWRM_MFG_OTP_CFG, nullptr, nullptr, nullptr},
    {HWRM_MFG_FRU_WRITE_CONTROL, nullptr, "HWRM_MFG_FRU_WRITE_CONTROL: HWRM timeout", nullptr},
    {HWRM_MFG_HDMA_TEST, nullptr, "HWRM_MFG_HDMA_TEST: HWRM timeout", nullptr},
    {HWRM_SELFTEST_RETRIEVE_SERDES_DATA, nullptr, ":HWRM_SELFTEST_RETRIEVE_SERDES_DATA HWRM timeout", nullptr},
};

chip::status without_memory() {
    say("DMA Memory allocation failed: Not enough resources\n");
    return chip::no_memory;
}

void tell(const report& texts, chip::status result, const chip::hwrm_channel& channel, chip::patience wait) {
    const hwrm_resp_hdr_t& got = channel.answer;
    switch (result) {
    case chip::no_memory: without_memory(); return;
    case chip::bar_write:
        if (texts.name) say("%s: BAR write failure\n", texts.name);
        return;
    case chip::no_answer:
        if (texts.timeout) say("%s (%u/%u)\n", texts.timeout, wait.polls, wait.polls);
        return;
    default: break;
    }
    if (result == chip::refused && texts.name)
        say("%s: HWRM failure err:0x%x seq: actual=%x expected=%x\n", texts.name, got.error_code, got.seq_id,
            chip::last_seq_id());
    if (texts.trace && (result == chip::ok || texts.type != HWRM_VER_GET))
        msg_printf(no_colour, print_inform, "%s: Resp Valid: 1 Errorcode: %d ID: %d\n", texts.trace, got.error_code,
                   got.seq_id);
}

// Returns how long a write to the flash memory may take: 50 seconds, and 50 more for each MiB.
chip::patience time_to_write(size_t bytes) { return {50 * (1 + static_cast<uint32_t>(bytes >> 20)), 1'000'000, 100}; }

void tell_long_wait(const char* kind, size_t bytes, chip::patience wait) {
    if (wait.polls > 50) say("Write %zu bytes (%s); wait up to %u seconds\n", bytes, kind, wait.polls);
}

uint32_t checksum(std::span<const uint8_t> data) {
    uint32_t sum = 0;
    for (formats::reader in(data); in.left() >= 4;) sum += in.get<uint32_t>();
    return sum;
}

// Sets which element of a configuration variable the request is for. A variable can be an array of up to four
// dimensions, and each byte of INDEX is the index in one of them.
void set_index(hwrm_nvm_variable_input& request, uint32_t index) {
    for (; index != 0; index >>= 8) request.index[request.dimensions++] = index & 0xFF;
}

}

chip::status chip::send(lm_device& device, uint16_t type, std::span<uint8_t> request, std::span<uint8_t> response,
                        patience wait) {
    const status result = ask(device, type, request, response, wait);
    const auto row = std::ranges::find(reports, type, &report::type);
    tell(row != std::end(reports) ? *row : report{type, nullptr, "HWRM timeout", nullptr}, result, device.hwrm, wait);
    return result;
}

chip::status chip::read_data(lm_device& device, uint16_t type, std::span<uint8_t> request, uint64_t& address,
                             std::span<uint8_t> data, std::span<uint8_t> response, patience wait) {
    dma_block block(std::max<size_t>(data.size(), 1), 4096);
    if (block.bytes().empty()) return without_memory();

    address = block.address();
    const status result = send(device, type, request, response, wait);
    if (result == ok) std::copy_n(block.bytes().begin(), data.size(), data.begin());
    if (result == no_answer) device.hwrm.awaited.push_back(std::move(block));
    return result;
}

chip::status chip::write_data(lm_device& device, uint16_t type, std::span<uint8_t> request, uint64_t& address,
                              std::span<const uint8_t> data, patience wait) {
    dma_block block(std::max<size_t>(data.size(), 1), 4096);
    if (block.bytes().empty()) return without_memory();

    address = block.address();
    std::ranges::copy(data, block.bytes().begin());
    const status result = send(device, type, request, {}, wait);
    if (result == no_answer) device.hwrm.awaited.push_back(std::move(block));
    return result;
}

chip::status fw_get_hwrm_version(lm_device& device, chip::fw_version& version) {
    hwrm_ver_get_input request = {.hwrm_intf_maj = 1, .hwrm_intf_min = 10, .hwrm_intf_upd = 2};
    hwrm_ver_get_output got;
    const chip::status result =
        chip::send(device, HWRM_VER_GET, formats::bytes_of(request), chip::up_to(got, got.fw_rsvd));
    if (result == chip::ok)
        version = {got.intf_maj, got.intf_min, got.intf_upd, got.fw_maj, got.fw_min, got.fw_bld, got.fw_rsvd};
    return result;
}

chip::status fw_warmboot_reset(lm_device& device) {
    constexpr uint8_t boot_processor = 0, reset_with_pcie = 2;
    hwrm_fw_reset_input request = {};
    request.embedded_proc_type = boot_processor;
    request.selfrst_status = reset_with_pcie;
    return chip::send(device, HWRM_FW_RESET, formats::bytes_of(request));
}

chip::status nvm_find_dir_entry(lm_device& device, uint32_t enables, uint16_t dir_idx, uint16_t dir_type,
                                uint16_t dir_ordinal, uint16_t dir_ext, uint8_t opt_ordinal, chip::nvm_found& found) {
    hwrm_nvm_find_dir_entry_input request = {{}, enables, dir_idx, dir_type, dir_ordinal, dir_ext, opt_ordinal, {}};
    hwrm_nvm_find_dir_entry_output got;
    const chip::status result =
        chip::send(device, HWRM_NVM_FIND_DIR_ENTRY, formats::bytes_of(request), chip::up_to(got, got.dir_idx));
    if (result == chip::ok) found = {got.dir_idx, got.dir_data_length, got.dir_item_length};
    return result;
}

chip::status nvm_get_dir_header(lm_device& device, uint32_t& entries, uint32_t& entry_length) {
    hwrm_req_hdr_t request = {};
    hwrm_nvm_get_dir_info_output got;
    const chip::status result =
        chip::send(device, HWRM_NVM_GET_DIR_INFO, formats::bytes_of(request), chip::up_to(got, got.entry_length));
    if (result != chip::ok) return result;

    entries = got.entries;
    entry_length = got.entry_length;
    return chip::ok;
}

chip::status nvm_get_dir_entries(lm_device& device, std::span<uint8_t> entries) {
    hwrm_nvm_get_dir_entries_input request = {};
    std::vector<uint8_t> directory(std::max(entries.size(), hwrm_directory_room));
    const chip::status result = chip::read_data(device, HWRM_NVM_GET_DIR_ENTRIES, formats::bytes_of(request),
                                                request.host_dest_addr, directory);
    if (result == chip::ok) std::copy_n(directory.begin(), entries.size(), entries.begin());
    return result;
}

chip::status nvm_dir_erase(lm_device& device, uint16_t dir_idx) {
    hwrm_nvm_erase_dir_entry_input request = {};
    request.dir_idx = dir_idx;
    return chip::send(device, HWRM_NVM_ERASE_DIR_ENTRY, formats::bytes_of(request));
}

chip::status fw_dump(lm_device& device, uint16_t dir_idx, uint32_t offset, std::span<uint8_t> data) {
    hwrm_nvm_read_input request = {};
    request.dir_idx = dir_idx;
    request.offset = offset;
    request.len = static_cast<uint32_t>(data.size());
    return chip::read_data(device, HWRM_NVM_READ, formats::bytes_of(request), request.host_dest_addr, data);
}

chip::status fw_raw_dump(lm_device& device, uint32_t offset, std::span<uint8_t> data) {
    hwrm_nvm_raw_input request = {};
    request.offset = offset;
    request.len = static_cast<uint32_t>(data.size());
    return chip::read_data(device, HWRM_NVM_RAW_DUMP, formats::bytes_of(request), request.host_addr, data);
}

chip::status fw_nvm_modify(lm_device& device, uint16_t dir_idx, uint32_t offset, std::span<const uint8_t> data) {
    msg_printf(no_colour, print_inform, "fw_nvm_modify: seqid=%d; dir_idx=%d; hi/lo=%p; len=%zu\n", chip::last_seq_id(),
               dir_idx, static_cast<const void*>(data.data()), data.size());

    hwrm_nvm_modify_input request = {};
    request.dir_idx = dir_idx;
    request.offset = offset;
    request.len = static_cast<uint32_t>(data.size());
    const chip::patience wait = time_to_write(data.size());
    tell_long_wait("modify", data.size(), wait);
    return chip::write_data(device, HWRM_NVM_MODIFY, formats::bytes_of(request), request.host_src_addr, data, wait);
}

chip::status fw_raw_write(lm_device& device, uint32_t address, std::span<const uint8_t> data) {
    constexpr size_t most = 0x40000;
    msg_printf(no_colour, print_inform, "fw_raw_write: seqid=%d; hi/lo=%p; len=%zu\n", chip::last_seq_id(),
               static_cast<const void*>(data.data()), data.size());
    if (data.size() > most) {
        say("fw_raw_write: len too big (0x%zx > 0x%zx)\n", data.size(), most);
        return chip::no_memory;
    }

    hwrm_nvm_raw_input request = {};
    request.offset = address;
    request.len = static_cast<uint32_t>(data.size());
    return chip::write_data(device, HWRM_NVM_RAW_WRITE_BLK, formats::bytes_of(request), request.host_addr, data,
                            time_to_write(data.size()));
}

chip::status fw_raw_pg(lm_device& device, const chip::nvm_item& item, std::span<const uint8_t> data) {
    msg_printf(no_colour, print_inform, "fw_raw_pg: seqid=%d; type=%d; hi/lo=%p; data_len=%zu\n", chip::last_seq_id(),
               item.dir_type, static_cast<const void*>(data.data()), data.size());

    hwrm_nvm_write_input request = {};
    request.dir_type = item.dir_type;
    request.dir_ordinal = item.dir_ordinal;
    request.dir_ext = item.dir_ext;
    request.dir_attr = item.dir_attr;
    request.dir_data_length = static_cast<uint32_t>(data.size());
    request.option = item.option;
    request.flags = item.flags;
    request.dir_item_length = item.item_length;
    request.checksum = checksum(data);

    chip::patience wait = time_to_write(data.size());
    if (chip::is_fpga(device.chip_id)) {
        wait.polls *= 20;
        wait.us /= chip::platform_delay; // a poll takes one second on an FPGA too, as the message says
    }
    tell_long_wait("pg", data.size(), wait);
    return chip::write_data(device, HWRM_NVM_WRITE, formats::bytes_of(request), request.host_src_addr, data, wait);
}

chip::status nvm_get_nvm_size(lm_device& device, uint32_t& size) {
    hwrm_req_hdr_t request = {};
    hwrm_nvm_get_dev_info_output got;
    const chip::status result =
        chip::send(device, HWRM_NVM_GET_DEV_INFO, formats::bytes_of(request), chip::up_to(got, got.nvram_size));
    if (result == chip::ok) size = got.nvram_size;
    return result;
}

chip::status nvm_erase_cmd(lm_device& device) {
    constexpr uint32_t everything = 1;
    hwrm_dbg_erase_nvm_input request = {};
    request.flags = everything;
    const chip::status result =
        chip::send(device, HWRM_DBG_ERASE_NVM, formats::bytes_of(request), {}, {200, 500'000, 50});
    if (result == chip::bar_write) say("HWRM_DBG_ERASE_NVM write failed\n");
    if (result != chip::refused) return result;
    if (device.hwrm.answer.error_code == HWRM_ERR_RESOURCE_ACCESS_DENIED) return chip::access_denied;

    if (device.hwrm.answer.error_code == HWRM_ERR_CMD_NOT_SUPPORTED) {
        say("HWRM_DBG_ERASE_NVM command not supported: 0x%x\n", device.hwrm.answer.error_code);
        return chip::not_supported;
    }
    say("HWRM_DBG_ERASE_NVM error: 0x%x \n", device.hwrm.answer.error_code);
    return chip::refused;
}

chip::status nvm_getvar(lm_device& device, uint16_t option, uint16_t bits, uint32_t index, std::span<uint8_t> data) {
    const size_t size = (bits + 7u) / 8;
    if (data.size() < size) return chip::refused;

    hwrm_nvm_variable_input request = {};
    request.data_len = bits;
    request.option_num = option;
    set_index(request, index);
    hwrm_nvm_get_variable_output got;
    const chip::status result = chip::read_data(device, HWRM_NVM_GET_VARIABLE, formats::bytes_of(request),
                                                request.data_addr, data.first(size), formats::bytes_of(got));
    if (result != chip::refused) return result;

    const uint16_t error = got.hdr.error_code;
    const bool denied = error == HWRM_ERR_RESOURCE_ACCESS_DENIED;
    if (!denied && error != 0 && got.cmd_err == hwrm_nvm_no_such_variable) return chip::no_variable;

    say("Failed to read nvm option %d, Err: %x, Cmd_Err: %x\n", option, error, got.cmd_err);
    return denied ? chip::access_denied : chip::refused;
}

chip::status nvm_setvar(lm_device& device, uint16_t option, uint16_t bits, uint16_t index, bool factory_default,
                        std::span<const uint8_t> data) {
    const size_t size = (bits + 7u) / 8;
    if (data.size() < size) return chip::refused;

    hwrm_nvm_variable_input request = {};
    request.data_len = bits;
    request.option_num = option;
    request.flags = factory_default ? hwrm_nvm_factory_default : 0;
    set_index(request, index);
    const chip::status result = chip::write_data(device, HWRM_NVM_SET_VARIABLE, formats::bytes_of(request),
                                                 request.data_addr, data.first(size));
    if (result != chip::refused) return result;

    say("Failed to set nvm option %d, Err: %x\n", option, device.hwrm.answer.error_code);
    return device.hwrm.answer.error_code == HWRM_ERR_RESOURCE_ACCESS_DENIED ? chip::access_denied : chip::refused;
}

chip::status get_otp_values(lm_device& device, chip::otp_values& values) {
    hwrm_mfg_otp_qcfg_input request = {};
    request.enables = 0x0F;
    hwrm_mfg_otp_qcfg_output got;
    const chip::status result =
        chip::send(device, HWRM_MFG_OTP_QCFG, formats::bytes_of(request), chip::up_to(got, got.sbi_rev_id));
    if (result == chip::ok) values = {got.enc_device_type, got.crid, got.sbi_rev_id, got.srt_rev_id, got.crt_rev_id};
    return result;
}

chip::status set_otp_values(lm_device& device, uint16_t crid, uint16_t srt_rev_id, uint16_t crt_rev_id) {
    hwrm_mfg_otp_cfg_input request = {};
    request.enables = (crid ? 1u : 0) | (srt_rev_id ? 2u : 0) | (crt_rev_id ? 4u : 0);
    request.crid_cfg_value = crid;
    request.srt_rev_id_cfg_value = srt_rev_id;
    request.crt_rev_id_cfg_value = crt_rev_id;
    say("\nIssuing HWRM_MFG_OTP_CFG %x, %x, %x\n", crid, srt_rev_id, crt_rev_id);
    return chip::send(device, HWRM_MFG_OTP_CFG, formats::bytes_of(request));
}

chip::status set_fru_write_access(lm_device& device, uint32_t lock) {
    hwrm_mfg_fru_write_control_input request = {};
    request.fru_lock = lock;
    return chip::send(device, HWRM_MFG_FRU_WRITE_CONTROL, formats::bytes_of(request));
}

chip::status run_hdma_test(lm_device& device, const chip::hdma_test& test, std::span<const uint8_t> source,
                           std::span<uint8_t> destination) {
    const size_t length = destination.size();
    if (length > UINT16_MAX || source.size() < length) { // the request has only 16 bits for the length
        say("run_hdma_test: invalid length 0x%zx\n", length);
        return chip::refused;
    }
    chip::dma_block from(source.size()), to(length);
    if (from.bytes().empty() || to.bytes().empty()) return without_memory();
    std::ranges::copy(source, from.bytes().begin());

    hwrm_mfg_hdma_test_input request = {};
    request.host_src_data_addr = from.address();
    request.host_dst_data_addr = to.address();
    std::ranges::copy(test.pattern, request.user_data_pattern);
    request.timeout = test.timeout;
    request.repeat_count = test.repeat_count;
    request.subtype = test.subtype;
    request.data_len = static_cast<uint16_t>(length);
    const chip::status result = chip::send(device, HWRM_MFG_HDMA_TEST, formats::bytes_of(request));
    if (result == chip::no_answer) {
        device.hwrm.awaited.push_back(std::move(from));
        device.hwrm.awaited.push_back(std::move(to));
    }
    if (result == chip::ok || result == chip::refused) say("HWRM error code: %x\n", device.hwrm.answer.error_code);
    if (result == chip::ok) std::ranges::copy(to.bytes(), destination.begin());
    return result;
}

chip::status selftest_retrieve_eyescan_data(lm_device& device, uint8_t lane, uint32_t wait, std::span<uint8_t> data) {
    hwrm_selftest_retrieve_serdes_data_input request = {};
    request.data_len = static_cast<uint16_t>(data.size());
    request.flags = wait > 0 ? hwrm_pcie_serdes_test : hwrm_eye_projection;
    request.options = lane;
    const chip::status result = chip::read_data(device, HWRM_SELFTEST_RETRIEVE_SERDES_DATA, formats::bytes_of(request),
                                                request.resp_data_addr, data, {}, {200 + 2000 * wait, 10000});
    if (result == chip::refused)
        say(":HWRM_SELFTEST_RETRIEVE_SERDES_DATA failed, error: 0x%x\n", device.hwrm.answer.error_code);
    return result;
}
