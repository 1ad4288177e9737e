// The firmware requests that read and write the NVRAM: its directory, its items, and its raw bytes.
#include "adapter/chip.h"
#include <algorithm>

namespace adapter {

namespace {

// Accepts `flags` only if it is exactly 1. A request with further bits set, such as 3, is refused
// and erases nothing.
hwrm_error erase_nvram(Call& call) {
    constexpr uint32_t everything = 1;
    return call.in<hwrm_dbg_erase_nvm_input>().flags == everything ? call.chip.nvram.erase() : HWRM_ERR_INVALID_PARAMS;
}

// Changes part of an item in place. `host` can return fewer bytes than asked for, so the size is
// compared first, and a partial copy never reaches the item. The index and the offset go on to
// `Nvram::modify_item`, whose result is the answer.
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

// Looks an item up by its index if bit 0 of `enables` is set, and otherwise by type and ordinal.
hwrm_error find_item(Call& call) {
    const auto in = call.in<hwrm_nvm_find_dir_entry_input>();
    const Nvram& nvram = call.chip.nvram;
    const bool by_index = (in.enables & 1) != 0;
    const nvm_dir_entry_t* const item =
        by_index ? nvram.item(in.dir_idx) : nvram.find_item(in.dir_type, in.dir_ordinal);
    // `find_item` doesn't take the extension, so it is compared here. A lookup by index ignores
    // it.
    if (!item || (!by_index && item->ext != in.dir_ext)) return HWRM_ERR_INVALID_PARAMS;

    hwrm_nvm_find_dir_entry_output out = {};
    out.dir_item_length = item->length;
    out.dir_data_length = item->data_length;
    out.dir_ordinal = item->ordinal;
    // The index is the item's position in the directory, so this needs a pointer into that same
    // array. It also answers a lookup by type, whose caller doesn't know the index yet.
    out.dir_idx = static_cast<uint16_t>(item - nvram.directory().data());
    call.out(out);
    return HWRM_ERR_SUCCESS;
}

// The length comes from the directory, not from the request. The host's buffer must hold `entries`
// times `entry_length` bytes, as get_directory_info reports them.
hwrm_error get_directory(Call& call) {
    const formats::bytes bytes = formats::bytes_of_row(call.chip.nvram.directory());
    return call.send(call.in<hwrm_nvm_get_dir_entries_input>().host_dest_addr, bytes, bytes.size());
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
    // The offset is checked first so that the subtraction can't wrap around. With 16 bytes left
    // after the offset, a length of 16 passes and 17 is refused. Adding offset and length instead
    // could overflow.
    if (in.offset > bytes.size() || in.len > bytes.size() - in.offset) return HWRM_ERR_INVALID_PARAMS;
    return call.send(in.host_addr, bytes.subspan(in.offset, in.len), in.len);
}

hwrm_error read_item(Call& call) {
    const auto in = call.in<hwrm_nvm_read_input>();
    const nvm_dir_entry_t* const item = call.chip.nvram.item(in.dir_idx);
    if (!item) return HWRM_ERR_INVALID_PARAMS;

    const auto data = call.chip.nvram.data(*item);
    // An offset past the end is cut to the data's size, which gives an empty span, because
    // `subspan` must not start beyond the end.
    return call.send(in.host_dest_addr, data.subspan(std::min<size_t>(in.offset, data.size())), in.len);
}

hwrm_error write_item(Call& call) {
    const auto in = call.in<hwrm_nvm_write_input>();
    const auto data = call.host(in.host_src_addr, in.dir_data_length);
    uint32_t sum = 0;
    // The checksum is the sum of the 32-bit words, modulo 2^32. One to three bytes at the end
    // don't count: of 10 bytes, only the first 8 are summed.
    for (size_t at = 0; at + 4 <= data.size(); at += 4) sum += formats::get<uint32_t>(data, at);
    if (data.size() != in.dir_data_length || sum != in.checksum) return HWRM_ERR_INVALID_PARAMS;

    nvm_dir_entry_t item = {in.dir_type, in.dir_ordinal, in.dir_ext, in.dir_attr};
    item.length = in.dir_item_length;
    return call.chip.nvram.write_item(item, data);
}

// Takes the same input structure as read_raw. The range isn't checked here, and the result of
// `Nvram::write` becomes the answer.
hwrm_error write_raw(Call& call) {
    const auto in = call.in<hwrm_nvm_raw_input>();
    const auto data = call.host(in.host_addr, in.len);
    if (data.size() != in.len) return HWRM_ERR_INVALID_PARAMS;
    return call.chip.nvram.write(in.offset, data);
}

}

void add_items(Chip& chip) {
    chip.firmware.on(HWRM_DBG_ERASE_NVM, erase_nvram);
    chip.firmware.on(HWRM_NVM_MODIFY, modify_item);
    chip.firmware.on(HWRM_NVM_GET_DEV_INFO, get_nvram_size);
    chip.firmware.on(HWRM_NVM_ERASE_DIR_ENTRY, erase_item);
    chip.firmware.on(HWRM_NVM_FIND_DIR_ENTRY, find_item);
    chip.firmware.on(HWRM_NVM_GET_DIR_ENTRIES, get_directory);
    chip.firmware.on(HWRM_NVM_GET_DIR_INFO, get_directory_info);
    chip.firmware.on(HWRM_NVM_RAW_DUMP, read_raw);
    chip.firmware.on(HWRM_NVM_READ, read_item);
    chip.firmware.on(HWRM_NVM_WRITE, write_item);
    chip.firmware.on(HWRM_NVM_RAW_WRITE_BLK, write_raw);
}

}
