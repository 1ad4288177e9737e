#include "debug/memory/mailbox.h"
#include "debug/memory/access.h"
#include "formats/firmware/header.h"
#include "formats/firmware/mailbox.h"
#include "shell/print.h"
#include "shell/yield.h"

using debug::error;
using debug::image;
using namespace firmware;

namespace {

constexpr const member &status = fw_dbgcmd_shmem["status"], &sequence = fw_dbgcmd_shmem["seq"];
constexpr const member &command_area = fw_dbgcmd_shmem["cmd"], &buffer = fw_dbgcmd_shmem["buf"];

// A copy of one of the firmware's mailboxes. It is read and written in parts, as they are needed.
class mailbox {
public:
    explicit mailbox(uint32_t address) : start(address) {}

    bool read(uint32_t offset, size_t size) {
        return hwrm_dbg_read_direct(start + offset, from, piece(offset, size)) == 0;
    }
    bool write(uint32_t offset, size_t size) {
        return hwrm_dbg_write_direct(start + offset, from, piece(offset, size)) == 0;
    }
    bool read_head() { return read(0, command_area.offset); }
    bool write(const member& field, uint32_t value) {
        formats::put(bytes(), field.offset, value);
        return write(field.offset, sizeof value);
    }

    uint32_t operator[](const member& field) { return get(bytes(), field); }
    bool is_idle() { return mailbox_status{(*this)[status]} == mailbox_status::idle; }
    std::span<uint8_t> bytes() { return formats::bytes_of(dwords); }

    const uint32_t start;

private:
    std::span<uint32_t> piece(uint32_t offset, size_t size) {
        return std::span(dwords).subspan(offset / 4, (size + 3) / 4);
    }

    const debug::view from = debug::firmware_view();
    std::array<uint32_t, fw_dbgcmd_shmem.size / 4> dwords = {};
};

// Returns where a command's input and output are in the mailbox. Both use the same place, right after the fields that
// only this type of command has.
uint32_t data_offset(const debug::command& order) {
    return buffer.offset + static_cast<uint32_t>(order.specific.size());
}

int check_ready(mailbox& box) {
    constexpr const member& version = fw_dbgcmd_shmem["version"];

    if (!box.start || !box.read_head() || box[fw_dbgcmd_shmem["signature"]] != fw_dbgcmd_shmem.signature())
        return failed;
    if (box[version] != version.with.valid)
        return error(format("dbgcmd shmem version %u incompatible with current %u", box[version], version.with.valid));
    return box.is_idle() ? done : error(format("dgcmd shmem busy, status %u", box[status]), busy);
}

int post(mailbox& box, const debug::command& order, uint32_t number) {
    if (!box.write(sequence, number)) return error("Failed to write dbgcmd shmem seq");

    const uint32_t data = data_offset(order);
    const auto fields = box.bytes().subspan(command_area.offset);
    formats::put(fields, fw_dbgcmd_cmd["type"].offset, order.type);
    formats::put(fields, fw_dbgcmd_cmd["input_data"].offset, order.input.empty() ? 0 : box.start + data);
    formats::put(fields, fw_dbgcmd_cmd["output_data"].offset, order.output.empty() ? 0 : box.start + data);
    std::ranges::copy(order.specific, box.bytes().begin() + buffer.offset);
    std::ranges::copy(order.input, box.bytes().begin() + data);
    if (!box.write(command_area.offset, data - command_area.offset + order.input.size()))
        return error("Failed to write dbgcmd shmem data");

    if (box.write(status, static_cast<uint32_t>(mailbox_status::requested))) return done;
    return error("Failed to activate dbgcmd command");
}

int wait(mailbox& box, int timeout_ms) {
    constexpr int step_ms = 100;
    for (int left = timeout_ms;; left -= step_ms) {
        if (!box.read_head()) return error("Failed to read dbgcmd status");
        if (box.is_idle()) return done;
        if (left <= 0) return error("dbgcmd timeout");
        dg_delay_us_yield(step_ms * 1000);
    }
}

int collect(mailbox& box, const debug::command& order) {
    const uint32_t data = data_offset(order);
    if (!box.read(command_area.offset, data - command_area.offset + order.output.size()))
        return error("Failed to read dbgcmd result");

    std::ranges::copy(box.bytes().subspan(data, order.output.size()), order.output.begin());
    return formats::get<int16_t>(box.bytes(), command_area.offset + fw_dbgcmd_cmd["ret_code"].offset);
}

}

int debug::error(const std::string& reason, int result) {
    shell::print("Error: " + reason + "\n");
    return result;
}

uint32_t fw_dbgcmd_shmem_addr(image whose) {
    const debug::view from = debug::firmware_view();
    const uint32_t header = whose == image::srt ? cdbg_srt_shmem_addr(from) : cdbg_rodod_shmem_addr(from);
    const member& pointer = whose == image::srt ? srt_host_shmem["dbgcmd_shmem_ptr"] : cfw_shmem["dbgcmd_shmem_ptr"];
    return header ? cdbg_read_dword(from, header + pointer.offset) : 0;
}

int fw_dbgcmd_exec(const debug::command& order) {
    if (order.specific.size() + std::max(order.input.size(), order.output.size()) > buffer.size()) {
        return error(format("dbgcmd total length too big, specific %zu, in %zu, out %zu", order.specific.size(),
                            order.input.size(), order.output.size()));
    }

    mailbox box(fw_dbgcmd_shmem_addr(order.target));
    if (const int result = check_ready(box)) return result;

    const uint32_t number = box[sequence] + 1;
    if (const int result = post(box, order, number)) return result;
    if (const int result = wait(box, order.timeout_ms)) return result;
    if (box[sequence] == number) return collect(box, order);

    // Somebody else has used the mailbox in the meantime, so the result may belong to their command.
    return error(format("dbgcmd shmem changed unexpectedly, current seq 0x%x, expected 0x%x", box[sequence], number));
}
