// The debug mailbox of each firmware image, through which the host gives commands to the firmware. The firmware also
// shows a map of the memory that these commands may access.
#include "formats/firmware/mailbox.h"
#include "adapter/parts/scratchpad.h"
#include "formats/firmware/anchors.h"
#include "formats/firmware/commands.h"
#include "formats/firmware/header.h"
#include "formats/text.h"
#include <bit>

namespace adapter {

namespace {

using namespace firmware;

constexpr uint32_t everything = mem_region::readable | mem_region::writable | mem_region::cacheable;
constexpr uint32_t small_memory = 0x40000, longest_fill = 0x100000;
constexpr const member& buffer = fw_dbgcmd_shmem["buf"];

class Mailbox {
public:
    Mailbox(Scratchpad& shared, uint32_t own_memory, std::vector<mem_region> own_map)
        : memory(shared), base(own_memory), map(std::move(own_map)) {}

    void publish(const member& map_pointer, const member& mailbox_pointer);
    void serve();

private:
    command_result run();
    command_result run(const memory_command& order);
    command_result run(const cache_command& order);
    command_result check(uint32_t address, uint32_t length, uint32_t flags) const;
    std::span<uint8_t> data(const member& pointer, uint32_t size);
    bool read(uint32_t address, std::span<uint8_t> item);
    bool write(uint32_t address, formats::bytes item);

    Scratchpad& memory;
    const uint32_t base, box = base + place::mailbox, command = box + fw_dbgcmd_shmem["cmd"].offset;
    const std::vector<mem_region> map;
    bool serving = false; // true while a command runs, because the command may access the mailbox itself
};

void Mailbox::publish(const member& map_pointer, const member& mailbox_pointer) {
    const uint32_t descriptor = base + place::memory_map, regions = descriptor + 16;
    memory.put(descriptor, mem_info{mem_info::valid, regions, static_cast<uint16_t>(map.size())});
    for (uint32_t i = 0; i < map.size(); ++i) memory.put(regions + i * uint32_t{sizeof(mem_region)}, map[i]);

    memory.set(box, fw_dbgcmd_shmem["signature"], fw_dbgcmd_shmem.signature());
    memory.set(box, fw_dbgcmd_shmem["version"], fw_dbgcmd_shmem["version"].with.valid);
    memory.set(base + place::header, map_pointer, descriptor);
    memory.set(base + place::header, mailbox_pointer, box);
}

void Mailbox::serve() {
    const uint32_t status = box + fw_dbgcmd_shmem["status"].offset;
    if (serving || memory.get<mailbox_status>(status) != mailbox_status::requested) return;

    serving = true;
    memory.put(status, mailbox_status::in_progress);
    memory.put(command + fw_dbgcmd_cmd["ret_code"].offset, run());
    memory.put(status, mailbox_status::idle);
    serving = false;
}

command_result Mailbox::run() {
    switch (memory.get<command_type>(command + fw_dbgcmd_cmd["type"].offset)) {
    case command_type::memory: return run(memory.get<memory_command>(box + buffer.offset));
    case command_type::cache: return run(memory.get<cache_command>(box + buffer.offset));
    default: return bad_command;
    }
}

command_result Mailbox::run(const memory_command& order) {
    const bool reads = order.op == order.read, fills = order.op == order.fill;
    if (order.op > order.fill) return invalid;
    if (!std::has_single_bit(order.width) || order.width > 8 || order.length % order.width != 0) return bad_size;
    if (order.address % std::min<uint32_t>(order.width, 4) != 0) return bad_alignment;
    if (!(order.flags & order.unchecked)) {
        const command_result allowed =
            check(order.address, order.length, reads ? mem_region::readable : mem_region::writable);
        if (allowed != done) return allowed;
    }

    const uint32_t size = fills ? order.width : order.length;
    const auto items = reads ? data(fw_dbgcmd_cmd["output_data"], size) : data(fw_dbgcmd_cmd["input_data"], size);
    if (items.size() != size || order.length > longest_fill) return too_big;

    for (uint32_t at = 0; at < order.length; at += order.width) {
        const auto item = items.subspan(fills ? 0 : at, order.width);
        if (!(reads ? read(order.address + at, item) : write(order.address + at, item))) return firmware::fault;
    }
    return done;
}

// Carries out a command to flush a cache. The simulated processor has no cache, so the firmware only writes into its
// text trace what the host has asked for.
command_result Mailbox::run(const cache_command& order) {
    if (!(order.flags & order.flush)) return invalid;
    const command_result allowed = order.length ? check(order.address, order.length, mem_region::cacheable) : done;
    if (allowed != done) return allowed;

    const std::string range = order.length ? format("0x%x,%u", order.address, order.length) : "all";
    const char* const what = order.flags & order.invalidate ? "flushed and invalidated: " : "flushed: ";
    memory.say(std::string("data cache ") + what + range, base);
    return done;
}

command_result Mailbox::check(uint32_t address, uint32_t length, uint32_t flags) const {
    const auto found =
        std::ranges::find_if(map, [&](const mem_region& region) { return region.holds(address, length); });
    if (found == map.end()) return bad_address;
    return found->flags & flags ? done : no_access;
}

// Returns the part of the mailbox's buffer to which a pointer in the command leads. Returns nothing if the buffer
// doesn't have SIZE bytes there.
std::span<uint8_t> Mailbox::data(const member& pointer, uint32_t size) {
    const uint32_t address = memory.get(command, pointer);
    const mem_region inside = {0, box + buffer.offset, buffer.size()};
    return inside.holds(address, size) ? memory.at(address, size) : std::span<uint8_t>();
}

// Reads an item of 1, 2, 4 or 8 bytes. The bus transfers only whole 32-bit words.
bool Mailbox::read(uint32_t address, std::span<uint8_t> item) {
    if (item.size() == 8) return read(address, item.first(4)) && read(address + 4, item.last(4));
    if (!memory.reaches(address)) return false;

    const uint32_t dword = memory.load(address & ~3u);
    std::ranges::copy(formats::bytes_of(dword).subspan(address % 4, item.size()), item.begin());
    return true;
}

bool Mailbox::write(uint32_t address, formats::bytes item) {
    if (item.size() == 8) return write(address, item.first(4)) && write(address + 4, item.last(4));
    if (!memory.reaches(address)) return false;

    uint32_t dword = item.size() < 4 ? memory.load(address & ~3u) : 0;
    std::ranges::copy(item, formats::bytes_of(dword).begin() + address % 4);
    memory.store(address & ~3u, dword);
    return true;
}

void open(Scratchpad& memory, uint32_t base, std::vector<mem_region> map, const member& map_pointer,
          const member& mailbox_pointer) {
    const auto mailbox = std::make_shared<Mailbox>(memory, base, std::move(map));
    mailbox->publish(map_pointer, mailbox_pointer);
    memory.watch(base + place::mailbox + fw_dbgcmd_shmem["status"].offset, 4, [mailbox] { mailbox->serve(); });
}

}

void add_mailbox(Chip& chip) {
    auto& memory = chip.own<Scratchpad>();
    open(memory, place::crt,
         {{0, place::crt, memory.size(), everything}, {0, place::ape, small_memory, mem_region::readable}},
         cfw_shmem["mem_info_shmem_ptr"], cfw_shmem["dbgcmd_shmem_ptr"]);
    if (!chip.model.has_srt()) return;

    open(memory, place::srt, {{0, place::srt, small_memory, everything}}, srt_host_shmem["mem_info_shmem_ptr"],
         srt_host_shmem["dbgcmd_shmem_ptr"]);
}

}
