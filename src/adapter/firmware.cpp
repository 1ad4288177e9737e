#include "adapter/firmware.h"
#include "adapter/chip.h"
#include "adapter/config_space.h"
#include "adapter/eye.h"
#include "formats/maker.h"
#include <algorithm>
#include <cstring>

namespace adapter {

namespace {

struct Call {
    Chip& chip;
    uint8_t function;
    std::span<const std::byte, hwrm_window_size> request;
    std::array<uint8_t, 256> response{};
    uint16_t length = 16;

    template <class T> T in() const {
        T fields;
        std::memcpy(&fields, request.data(), sizeof fields);
        return fields;
    }
    template <class T> void out(const T& fields) {
        std::memcpy(response.data(), &fields, sizeof fields);
        length = sizeof fields;
    }
    std::span<uint8_t> host(uint64_t address, uint64_t size) const { return chip.memory.at(address, size); }
};

using handler = hwrm_error(Call& call);

struct handler_row {
    uint16_t type;
    handler* answer;
};

// Ids that functions take and give back, and where the request that gives one back has it.
struct id_row {
    uint16_t alloc, free;
    resource kind;
    uint8_t offset, size;
};

constexpr id_row ids[] = {
    {HWRM_VNIC_ALLOC, HWRM_VNIC_FREE, resource::vnic, 16, 4},
    {HWRM_RING_ALLOC, HWRM_RING_FREE, resource::completion_ring, 18, 2}, // the first of three kinds of ring
    {HWRM_RING_GRP_ALLOC, HWRM_RING_GRP_FREE, resource::ring_group, 16, 4},
    {HWRM_VNIC_RSS_COS_LB_CTX_ALLOC, HWRM_VNIC_RSS_COS_LB_CTX_FREE, resource::rss_context, 16, 2},
    {HWRM_CFA_L2_FILTER_ALLOC, HWRM_CFA_L2_FILTER_FREE, resource::l2_filter, 16, 8},
};

hwrm_error accept(Call&) { return HWRM_ERR_SUCCESS; } // the board has nothing that it would change

uint16_t type_of(const Call& call) { return call.in<hwrm_req_hdr_t>().req_type; }

bool is_vf(const Call& call) { return call.function >= call.chip.model.functions; }

hwrm_error get_version(Call& call) {
    hwrm_ver_get_output out = {};
    out.intf_maj = out.fw_maj = 1;
    out.intf_min = 10;
    out.intf_upd = 2;
    out.hwrm_intf_major = 1;
    out.hwrm_intf_minor = 10;
    out.hwrm_intf_build = 2;
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

hwrm_error reset_function(Call& call) {
    call.chip.firmware.give_all(call.function);
    return HWRM_ERR_SUCCESS;
}

uint8_t port_of(const Call& call) {
    const Model& model = call.chip.model;
    if (!is_vf(call)) return call.function;
    return static_cast<uint8_t>((call.function - first_vf(model, 0)) / model.vfs);
}

hwrm_error get_capabilities(Call& call) {
    const Model& model = call.chip.model;
    hwrm_func_qcaps_output out = {};
    out.fid = call.function;
    out.port_id = port_of(call);
    std::ranges::copy(maker::oui, out.mac_address);
    out.mac_address[5] = call.function;
    const nvm_dir_entry_t* const config = call.chip.nvram.find_item(NVM_TYPE_FCFG, call.function);
    if (config && config->data_length == nvm_cfg_size) {
        constexpr uint32_t order[] = {133, 132, 139, 138, 137, 136};
        const auto block = call.chip.nvram.data(*config);
        std::ranges::transform(order, out.mac_address, [&](uint32_t at) { return block[at]; });
    }
    out.max_rsscos_ctx = out.max_l2_ctxs = out.max_vnics = 64;
    out.max_cmpl_rings = out.max_tx_rings = out.max_rx_rings = out.max_stat_ctx = 256;
    out.first_vf_id = is_vf(call) ? 0xFFFF : first_vf(model, call.function);
    out.max_vfs = is_vf(call) ? 0 : model.vfs;
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

hwrm_error get_configuration(Call& call) {
    hwrm_func_qcfg_output out = {};
    out.fid = call.function;
    out.port_id = port_of(call);
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

// Virtual functions get their queues from their physical one.
hwrm_error configure_function(Call& call) {
    const Model& model = call.chip.model;
    const uint32_t vf = call.in<hwrm_func_cfg_input>().fid - uint32_t{first_vf(model, call.function)};
    return !is_vf(call) && vf < model.vfs ? HWRM_ERR_SUCCESS : HWRM_ERR_INVALID_PARAMS;
}

handler get_version, reset_function, get_capabilities, get_configuration, configure_function;

// Rings are counted by their type, which the request has at this offset.
resource kind_of(const Call& call, const id_row& row, size_t ring_type) {
    if (row.kind != resource::completion_ring) return row.kind;
    return static_cast<resource>(std::min(std::to_integer<int>(call.request[ring_type]), 2));
}

hwrm_error take_id(Call& call) {
    struct {
        hwrm_resp_hdr_t hdr;
        uint64_t id;
        uint8_t unused[7], valid;
    } out = {};

    const id_row& row = *std::ranges::find(ids, type_of(call), &id_row::alloc);
    const int64_t id = call.chip.firmware.take(kind_of(call, row, 20), call.function);
    if (id < 0) return HWRM_ERR_RESOURCE_ALLOC_ERROR;

    uint16_t logical_id = 0;
    if (row.alloc == HWRM_RING_ALLOC) std::memcpy(&logical_id, &call.request[44], sizeof logical_id);
    out.id = static_cast<uint64_t>(id) | uint64_t{logical_id} << 16;
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

hwrm_error give_id(Call& call) {
    const id_row& row = *std::ranges::find(ids, type_of(call), &id_row::free);
    uint64_t id = 0;
    std::memcpy(&id, &call.request[row.offset], row.size);
    return call.chip.firmware.give(kind_of(call, row, 16), id) ? HWRM_ERR_SUCCESS : HWRM_ERR_INVALID_PARAMS;
}

// Data to the host, with zeros behind its end.
hwrm_error send(Call& call, uint64_t address, std::span<const uint8_t> data, uint64_t size) {
    const auto target = call.host(address, size);
    if (target.size() != size) return HWRM_ERR_INVALID_PARAMS;

    const size_t copied = std::min(data.size(), target.size());
    std::copy_n(data.begin(), copied, target.begin());
    std::ranges::fill(target.subspan(copied), 0);
    return HWRM_ERR_SUCCESS;
}

hwrm_error get_eye(Call& call) {
    const auto in = call.in<hwrm_selftest_retrieve_serdes_data_input>();
    if (in.options >= call.chip.model.link_width) return HWRM_ERR_INVALID_PARAMS;

    const auto eye = in.flags & hwrm_pcie_serdes_test ? eye_map(in.options) : eye_projection(in.options);
    const auto rest = std::span(eye).subspan(std::min<size_t>(in.resp_data_offset, eye.size()));
    return send(call, in.resp_data_addr, rest, in.data_len);
}

// Bits can be burnt, never cleared.
hwrm_error set_otp(Call& call) {
    const auto in = call.in<hwrm_mfg_otp_cfg_input>();
    Nvram::Otp& otp = call.chip.nvram.otp();
    if (in.enables & 1) otp.crid |= in.crid_cfg_value;
    if (in.enables & 2) otp.srt_rev_id |= in.srt_rev_id_cfg_value;
    if (in.enables & 4) otp.crt_rev_id |= in.crt_rev_id_cfg_value;
    return HWRM_ERR_SUCCESS;
}

hwrm_error get_otp(Call& call) {
    const Nvram::Otp& otp = call.chip.nvram.otp();
    hwrm_mfg_otp_qcfg_output out = {};
    out.enc_device_type = call.chip.model.device_id;
    out.crid = otp.crid;
    out.srt_rev_id = otp.srt_rev_id;
    out.crt_rev_id = otp.crt_rev_id;
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

hwrm_error copy_host_memory(Call& call) {
    const auto in = call.in<hwrm_mfg_hdma_test_input>();
    const auto source = call.host(in.host_src_data_addr, in.data_len);
    if (source.size() != in.data_len) return HWRM_ERR_INVALID_PARAMS;
    return send(call, in.host_dst_data_addr, source, in.data_len);
}

hwrm_error erase_nvram(Call& call) {
    return call.in<hwrm_dbg_erase_nvm_input>().flags == 1 ? call.chip.nvram.erase() : HWRM_ERR_INVALID_PARAMS;
}

handler take_id, give_id, get_eye, set_otp, get_otp, copy_host_memory, erase_nvram;

uint32_t index_of(const hwrm_nvm_variable_input& in) {
    uint32_t index = 0;
    for (int i = 0; i < std::min<int>(in.dimensions, 4); ++i) index |= (in.index[i] & 0xFFu) << i * 8;
    return index;
}

hwrm_error get_variable(Call& call) {
    const auto in = call.in<hwrm_nvm_variable_input>();
    const Nvram::Variable* const variable = call.chip.nvram.find_variable(in.option_num, index_of(in));
    if (variable) return send(call, in.data_addr, variable->value, (in.data_len + 7u) / 8);

    hwrm_nvm_get_variable_output out = {};
    out.cmd_err = hwrm_nvm_no_such_variable;
    call.out(out);
    return HWRM_ERR_FAIL;
}

hwrm_error set_variable(Call& call) {
    const auto in = call.in<hwrm_nvm_variable_input>();
    const size_t size = (in.data_len + 7u) / 8;
    const auto data = call.host(in.data_addr, size);
    if (size == 0 || size > sizeof(Nvram::Variable::value) || data.size() != size) return HWRM_ERR_INVALID_PARAMS;

    Nvram::Variable variable = {in.option_num, in.data_len, index_of(in), {}};
    std::ranges::copy(data, variable.value);
    return call.chip.nvram.set_variable(variable);
}

hwrm_error modify_item(Call& call) {
    const auto in = call.in<hwrm_nvm_modify_input>();
    const auto data = call.host(in.host_src_addr, in.len);
    if (data.size() != in.len) return HWRM_ERR_INVALID_PARAMS;
    return call.chip.nvram.modify_item(in.dir_idx, in.offset, data);
}

hwrm_error get_nvram_size(Call& call) {
    hwrm_nvm_get_dev_info_output out = {};
    out.nvram_size = nvram_size;
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

hwrm_error erase_item(Call& call) {
    return call.chip.nvram.erase_item(call.in<hwrm_nvm_erase_dir_entry_input>().dir_idx);
}

hwrm_error find_item(Call& call) {
    const auto in = call.in<hwrm_nvm_find_dir_entry_input>();
    const Nvram& nvram = call.chip.nvram;
    const bool by_index = (in.enables & 1) != 0;
    const nvm_dir_entry_t* const item =
        by_index ? nvram.item(in.dir_idx) : nvram.find_item(in.dir_type, in.dir_ordinal);
    if (!item || (!by_index && item->ext != in.dir_ext)) return HWRM_ERR_INVALID_PARAMS;

    hwrm_nvm_find_dir_entry_output out = {};
    out.dir_item_length = item->length;
    out.dir_data_length = item->data_length;
    out.dir_ordinal = item->ordinal;
    out.dir_idx = static_cast<uint16_t>(item - nvram.directory().data());
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

handler get_variable, set_variable, modify_item, get_nvram_size, erase_item, find_item;

hwrm_error get_directory(Call& call) {
    const auto entries = std::as_bytes(call.chip.nvram.directory());
    const std::span<const uint8_t> bytes = {reinterpret_cast<const uint8_t*>(entries.data()), entries.size()};
    return send(call, call.in<hwrm_nvm_get_dir_entries_input>().host_dest_addr, bytes, bytes.size());
}

hwrm_error get_directory_info(Call& call) {
    hwrm_nvm_get_dir_info_output out = {};
    out.entries = static_cast<uint32_t>(call.chip.nvram.directory().size());
    out.entry_length = sizeof(nvm_dir_entry_t);
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

hwrm_error read_raw(Call& call) {
    const auto in = call.in<hwrm_nvm_raw_input>();
    const auto bytes = call.chip.nvram.bytes();
    if (in.offset > bytes.size() || in.len > bytes.size() - in.offset) return HWRM_ERR_INVALID_PARAMS;
    return send(call, in.host_addr, bytes.subspan(in.offset, in.len), in.len);
}

hwrm_error read_item(Call& call) {
    const auto in = call.in<hwrm_nvm_read_input>();
    const nvm_dir_entry_t* const item = call.chip.nvram.item(in.dir_idx);
    if (!item) return HWRM_ERR_INVALID_PARAMS;

    const auto data = call.chip.nvram.data(*item);
    return send(call, in.host_dest_addr, data.subspan(std::min<size_t>(in.offset, data.size())), in.len);
}

hwrm_error write_item(Call& call) {
    const auto in = call.in<hwrm_nvm_write_input>();
    const auto data = call.host(in.host_src_addr, in.dir_data_length);
    uint32_t sum = 0, word = 0;
    for (size_t at = 0; at + 4 <= data.size(); at += 4) {
        std::memcpy(&word, &data[at], 4);
        sum += word;
    }
    if (data.size() != in.dir_data_length || sum != in.checksum) return HWRM_ERR_INVALID_PARAMS;

    nvm_dir_entry_t item = {in.dir_type, in.dir_ordinal, in.dir_ext, in.dir_attr};
    item.length = in.dir_item_length;
    return call.chip.nvram.write_item(item, data);
}

hwrm_error write_raw(Call& call) {
    const auto in = call.in<hwrm_nvm_raw_input>();
    const auto data = call.host(in.host_addr, in.len);
    if (data.size() != in.len) return HWRM_ERR_INVALID_PARAMS;
    return call.chip.nvram.write(in.offset, data);
}

handler get_directory, get_directory_info, read_raw, read_item, write_item, write_raw;

constexpr handler_row handlers[] = {
    {HWRM_VER_GET, get_version},
    {HWRM_FUNC_RESET, reset_function},
    {HWRM_FUNC_QCAPS, get_capabilities},
    {HWRM_FUNC_QCFG, get_configuration},
    {HWRM_FUNC_CFG, configure_function},
    {HWRM_FUNC_DRV_UNRGTR, accept},
    {HWRM_FUNC_DRV_RGTR, accept},
    {HWRM_FUNC_BUF_RGTR, accept},
    {HWRM_PORT_PHY_CFG, accept},
    {HWRM_PORT_MAC_CFG, accept},
    {HWRM_PORT_PHY_QCFG, accept},
    {HWRM_QUEUE_QCFG, accept},
    {HWRM_VNIC_ALLOC, take_id},
    {HWRM_VNIC_FREE, give_id},
    {HWRM_VNIC_CFG, accept},
    {HWRM_VNIC_TPA_CFG, accept},
    {HWRM_VNIC_RSS_CFG, accept},
    {HWRM_RING_ALLOC, take_id},
    {HWRM_RING_FREE, give_id},
    {HWRM_RING_GRP_ALLOC, take_id},
    {HWRM_RING_GRP_FREE, give_id},
    {HWRM_VNIC_RSS_COS_LB_CTX_ALLOC, take_id},
    {HWRM_VNIC_RSS_COS_LB_CTX_FREE, give_id},
    {HWRM_CFA_L2_FILTER_ALLOC, take_id},
    {HWRM_CFA_L2_FILTER_FREE, give_id},
    {HWRM_CFA_L2_SET_RX_MASK, accept},
    {HWRM_FW_RESET, accept},
    {HWRM_SELFTEST_RETRIEVE_SERDES_DATA, get_eye},
    {HWRM_MFG_FRU_WRITE_CONTROL, accept},
    {HWRM_MFG_OTP_CFG, set_otp},
    {HWRM_MFG_OTP_QCFG, get_otp},
    {HWRM_MFG_HDMA_TEST, copy_host_memory},
    {HWRM_DBG_ERASE_NVM, erase_nvram},
    {HWRM_NVM_GET_VARIABLE, get_variable},
    {HWRM_NVM_SET_VARIABLE, set_variable},
    {HWRM_NVM_MODIFY, modify_item},
    {HWRM_NVM_GET_DEV_INFO, get_nvram_size},
    {HWRM_NVM_ERASE_DIR_ENTRY, erase_item},
    {HWRM_NVM_FIND_DIR_ENTRY, find_item},
    {HWRM_NVM_GET_DIR_ENTRIES, get_directory},
    {HWRM_NVM_GET_DIR_INFO, get_directory_info},
    {HWRM_NVM_RAW_DUMP, read_raw},
    {HWRM_NVM_READ, read_item},
    {HWRM_NVM_WRITE, write_item},
    {HWRM_NVM_RAW_WRITE_BLK, write_raw},
};

hwrm_error answer(Call& call) {
    const uint16_t type = type_of(call);
    const auto row = std::ranges::find(handlers, type, &handler_row::type);
    if (row == std::end(handlers)) return HWRM_ERR_CMD_NOT_SUPPORTED;

    const Faults& faults = call.chip.faults;
    if (faults.hits_request(fault::error, type)) return static_cast<hwrm_error>(*faults.find(fault::error));
    return row->answer(call);
}

}

void Firmware::request(uint8_t function, std::span<const std::byte, hwrm_window_size> window) {
    Call call = {chip, function, window};
    const Faults& faults = chip.faults;
    const auto asked = call.in<hwrm_req_hdr_t>();
    if (faults.hits_request(fault::silent, asked.req_type)) return;

    const hwrm_error status = answer(call);
    const uint32_t* const removed = faults.find(fault::removed);
    const auto target = call.host(asked.resp_addr, call.length);
    if ((removed && *removed == 0) || target.empty()) return; // no power, or nowhere to answer

    hwrm_resp_hdr_t header = {status, asked.req_type, asked.seq_id, call.length};
    if (faults.hits_request(fault::sequence, asked.req_type)) ++header.seq_id;
    if (faults.hits_request(fault::length, asked.req_type))
        header.resp_len = static_cast<uint16_t>(*faults.find(fault::length));
    std::memcpy(call.response.data(), &header, sizeof header);
    call.response[call.length - 1u] = !faults.hits_request(fault::invalid, asked.req_type);
    std::copy_n(call.response.begin(), call.length, target.begin());
}

int64_t Firmware::take(resource kind, uint8_t function) {
    auto& taken = owners[static_cast<size_t>(kind)];
    for (uint16_t id = 0; id < 1024; ++id) {
        if (taken.try_emplace(id, function).second) return id;
    }
    return -1;
}

bool Firmware::give(resource kind, uint64_t id) { return owners[static_cast<size_t>(kind)].erase(id) != 0; }

void Firmware::give_all(uint8_t function) {
    for (auto& taken : owners) {
        std::erase_if(taken, [&](const auto& entry) { return entry.second == function; });
    }
}

}
