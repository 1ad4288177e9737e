// hmem: buffers in host memory that an adapter can reach.
#include "device/commands.h"
#include "device/device.h"
#include "device/hmem.h"
#include "device/show.h"
#include "shell/print.h"
#include "shell/tcl.h"
#include "shell/util.h"
#include <algorithm>
#include <cstring>
#include <optional>

namespace {

using device::args;

struct hmem_option {
    const char* name;
    int (*run)(Tcl_Interp* interp, args words);
};

constexpr char usage[] = "Usage: hmem read [-b|-s] <vaddr>\n"
                         "       # Read byte (-b), word (-s) or dword (default) by dereferencing host virtual memory\n"
                         "       hmem write [-b|-s] <vaddr> <32bit_value>\n"
                         "       # Write byte [-b], word [-s] or dword by dereferencing host virtual memory\n"
                         "       hmem show <vaddr> <byte_count>\n"
                         "       hmem fill <vaddr> <byte_count> <pattern>\n"
                         "       hmem alloc <bytecount> [description_string]\n"
                         "       # Allocate host virtual (user space) memory\n"
                         "       hmem palloc <bytecount> [description_string]\n"
                         "       # Allocate host physical (kernel space) memory, returns virtual address\n"
                         "       hmem paddr <vaddr>\n"
                         "       # Obtain physical mem addr from kernel mem, given the virt addr\n"
                         "       hmem free <vaddr>\n"
                         "       # Free allocated (or unmap mapped) memory\n"
                         "       hmem map <low32phyaddr> [high32phyaddr] <size>\n"
                         "       # Map kernel memory to user space (virtual)\n"
                         "       # Do NOT map memory allocated by \"hmem palloc\"\n"
                         "       hmem inuse\n"
                         "       # Display currently allocated/mapped memory blocks\n"
                         "            <pattern>: increment, or any 32-bit integer\n"
                         "Note: Display according to $::sys(DISP_BYTE) setting\n"
                         "      description_string is limited to 30 characters, no space\n"
                         "Example: hmem read 0\n"
                         "         hmem write 0 0x100\n"
                         "         hmem show 0 0x60\n"
                         "         hmem fill 0x356000 0x60 increment\n";

struct two_blocks {
    std::span<uint8_t> destination, source;
};

uint64_t join(int high, int low) { return uint64_t{static_cast<uint32_t>(high)} << 32 | static_cast<uint32_t>(low); }

uint32_t take_width(args& words) {
    if (words.empty()) return 4;

    const std::string_view option = shell::view(words[0]);
    const uint32_t width = option == "-b" ? 1 : option == "-s" ? 2 : 4;
    if (width != 4) words = words.subspan(1);
    return width;
}

int fail_memory(Tcl_Interp* interp, uint64_t address, uint64_t size) {
    char message[80];
    snprintf(message, sizeof message, "No host buffer holds 0x%llx bytes at 0x%llx", static_cast<long long>(size),
             static_cast<long long>(address));
    return shell::fail(interp, message);
}

int hmem_read(Tcl_Interp* interp, args words) {
    const uint32_t width = take_width(words);
    uint64_t address = 0;
    uint32_t value;
    if (words.empty()) return shell::fail_args(interp, "read [-b|-s] vaddr");
    if (hmem_addr_get(interp, words[0], &address) != TCL_OK) return TCL_ERROR;

    const int status = dg_hmem_read(address, width, &value);
    if (status != 0) {
        device::print_status("Read operation failed", status);
        return fail_memory(interp, address, width);
    }
    Tcl_SetObjResult(interp, shell::hex(value));
    return TCL_OK;
}

int hmem_write(Tcl_Interp* interp, args words) {
    const uint32_t width = take_width(words);
    uint64_t address = 0;
    int value;
    if (words.size() < 2) return shell::fail_args(interp, "write [-b|-s] vaddr");
    if (hmem_addr_get(interp, words[0], &address) != TCL_OK) return TCL_ERROR;
    if (Tcl_GetIntFromObj(nullptr, words[1], &value) != TCL_OK) return shell::fail_args(interp, "write [-b|-s] vaddr");

    const int status = dg_hmem_write(address, width, static_cast<uint32_t>(value));
    if (status != 0) {
        device::print_status("Write operation failed", status);
        return fail_memory(interp, address, width);
    }
    return TCL_OK;
}

int hmem_show(Tcl_Interp* interp, args words) {
    static std::optional<device::block> last;

    if (words.size() != 2 && !(words.empty() && last)) return shell::fail_args(interp, "show vaddr count");
    device::block block;
    if (words.empty()) {
        block = device::next_block(*last);
    } else {
        int size;
        if (hmem_addr_get(interp, words[0], &block.start) != TCL_OK) return TCL_ERROR;
        if (Tcl_GetIntFromObj(interp, words[1], &size) != TCL_OK) return TCL_ERROR;
        const uint32_t limit = device::show_limit(interp);
        block = {block.start / 4 * 4, device::shown_size(static_cast<uint32_t>(size), limit)};
    }

    const std::span<uint8_t> bytes = device::host_memory(block.start, block.size);
    if (bytes.size() != block.size) return fail_memory(interp, block.start, block.size);

    device::print_block(interp, block.start, {reinterpret_cast<uint32_t*>(bytes.data()), bytes.size() / 4});
    last = block;
    return TCL_OK;
}

int hmem_fill(Tcl_Interp* interp, args words) {
    constexpr char expected[] = "fill vaddr nbytes \"increment\"|value";
    uint64_t address = 0;
    int count, value = 0;
    if (words.size() < 3) return shell::fail_args(interp, expected);
    if (hmem_addr_get(interp, words[0], &address) != TCL_OK) return TCL_ERROR;

    const bool increment = shell::view(words[2]).find("increment") != std::string_view::npos;
    if (Tcl_GetIntFromObj(nullptr, words[1], &count) != TCL_OK) return shell::fail_args(interp, expected);
    if (!increment && Tcl_GetIntFromObj(nullptr, words[2], &value) != TCL_OK) return shell::fail_args(interp, expected);

    const auto size = static_cast<uint32_t>(count);
    const int status =
        increment ? dg_hmem_fill_increment(address, size) : dg_hmem_fill(address, size, static_cast<uint32_t>(value));
    return status ? fail_memory(interp, address, size) : TCL_OK;
}

int allocate(Tcl_Interp* interp, uint32_t size, args name, hmem_type type) {
    uint64_t address = 0;
    const int status = dg_hmem_alloc_mem(size, name.empty() ? "" : shell::view(name[0]), type, &address);
    if (status != 0) return device::print_status("Memory allocation failed", status);

    Tcl_SetObjResult(interp, build_u64_hex_list(address));
    return TCL_OK;
}

int hmem_alloc(Tcl_Interp* interp, args words) {
    int size;
    if (words.empty()) return shell::fail_args(interp, "alloc bytecount [description_name]");
    if (Tcl_GetIntFromObj(interp, words[0], &size) != TCL_OK) return TCL_ERROR;
    return allocate(interp, static_cast<uint32_t>(size), words.subspan(1), hmem_type::virt);
}

int hmem_palloc(Tcl_Interp* interp, args words) {
    int size;
    if (words.empty() || Tcl_GetIntFromObj(nullptr, words[0], &size) != TCL_OK)
        return shell::fail_args(interp, "palloc bytecount [description_name]");
    return allocate(interp, static_cast<uint32_t>(size), words.subspan(1), hmem_type::phys);
}

int hmem_free(Tcl_Interp* interp, args words) {
    uint64_t address = 0;
    if (words.size() != 1) return shell::fail_args(interp, "free vaddr");
    if (hmem_addr_get(interp, words[0], &address) != TCL_OK) return TCL_ERROR;

    const int status = dg_hmem_free(address);
    return status ? device::print_status("Failed to release the memory", status) : TCL_OK;
}

int hmem_paddr(Tcl_Interp* interp, args words) {
    uint64_t address = 0;
    if (words.size() != 1) return shell::fail_args(interp, "paddr vaddr");
    if (hmem_addr_get(interp, words[0], &address) != TCL_OK) return TCL_ERROR;

    const dg_hmem_entry_t* const entry = dg_hmem_find_entry(address);
    if (!entry || entry->type != hmem_type::phys) return device::print_status("The requested entry wasn't found", -4);

    Tcl_SetObjResult(interp, build_u64_hex_list(entry->address));
    return TCL_OK;
}

int hmem_map(Tcl_Interp* interp, args words) {
    int low, high = 0, size;
    if (words.size() != 2 && words.size() != 3) return shell::fail_args(interp, "map lowphysaddr [highphysaddr] size");
    if (Tcl_GetIntFromObj(interp, words.front(), &low) != TCL_OK) return TCL_ERROR;
    if (words.size() == 3 && Tcl_GetIntFromObj(interp, words[1], &high) != TCL_OK) return TCL_ERROR;
    if (Tcl_GetIntFromObj(interp, words.back(), &size) != TCL_OK) return TCL_ERROR;

    uint64_t address = 0;
    const int status = dg_hmem_map(join(high, low), static_cast<uint32_t>(size), &address);
    if (status != 0) return device::print_status("Failed to map the memory", status);

    Tcl_SetObjResult(interp, build_u64_hex_list(address));
    return TCL_OK;
}

int hmem_inuse(Tcl_Interp* interp, args) {
    constexpr const char* type_names[] = {"None", "Virt", "Phys", "Mapped"};

    std::string text;
    int count = 0;
    for (const dg_hmem_entry_t& entry : dg_hmem_entries()) {
        if (entry.type == hmem_type::free) continue;

        ++count;
        char line[139];
        void* const address = reinterpret_cast<void*>(entry.address);
        const unsigned long physical = entry.type == hmem_type::virt ? 0 : entry.address;
        snprintf(line, sizeof line, "(% 6d, %p/0x%lx) %p/0x%lx  % 6d bytes(%s) %s\n", static_cast<int>(entry.allocated),
                 address, physical, address, physical, static_cast<int>(entry.size),
                 type_names[static_cast<size_t>(entry.type)], entry.name.c_str());
        text += line;
    }
    msg_printf(no_colour, print_inform, "hmem enties num=%d\n", count);
    Tcl_SetObjResult(interp, shell::text(text));
    return TCL_OK;
}

int hmem_help(Tcl_Interp*, args) {
    say("%s", usage);
    return TCL_OK;
}

// Both addresses are one word each, or low and high half.
int parse_blocks(Tcl_Interp* interp, args words, const char* expected, two_blocks& blocks) {
    if (words.size() != 3 && words.size() != 5) return shell::fail_args(interp, expected);

    const size_t halves = words.size() / 2;
    int numbers[5];
    for (size_t i = 0; i < words.size(); ++i) {
        if (Tcl_GetIntFromObj(nullptr, words[i], &numbers[i]) == TCL_OK) continue;

        constexpr const char* names[] = {"destination address", "source address", "buffer size"};
        say("Bad format in %s: %s\n", names[i / halves], Tcl_GetString(words[i]));
        return TCL_ERROR;
    }

    const auto address = [&](size_t i) { return join(halves == 2 ? numbers[i + 1] : 0, numbers[i]); };
    const uint64_t destination = address(0), source = address(halves);
    const auto size = static_cast<uint32_t>(numbers[2 * halves]);
    blocks = {device::host_memory(destination, size), device::host_memory(source, size)};
    if (blocks.destination.size() != size) return fail_memory(interp, destination, size);
    if (blocks.source.size() != size) return fail_memory(interp, source, size);
    return TCL_OK;
}

int hmem_copy(Tcl_Interp* interp, args words) {
    constexpr char expected[] = "copy <dest_low32addr> [<dest_high32addr>] <src_low32addr> [<src_high32addr>] <size>";
    two_blocks blocks;
    if (parse_blocks(interp, words, expected, blocks) != TCL_OK) return TCL_ERROR;

    msg_printf(no_colour, print_verbose, "Copy from %p to %p, 0x%zx bytes\n", static_cast<void*>(blocks.source.data()),
               static_cast<void*>(blocks.destination.data()), blocks.source.size());
    if (!blocks.source.empty()) std::memmove(blocks.destination.data(), blocks.source.data(), blocks.source.size());
    return TCL_OK;
}

int hmem_compare(Tcl_Interp* interp, args words) {
    constexpr char expected[] =
        "compare <dest_low32addr> [<dest_high32addr>] <src_low32addr> [<src_high32addr>] <size>";
    two_blocks blocks;
    if (parse_blocks(interp, words, expected, blocks) != TCL_OK) return TCL_ERROR;

    const auto [ours, theirs] = std::ranges::mismatch(blocks.destination, blocks.source);
    Tcl_SetObjResult(interp, Tcl_NewIntObj(ours == blocks.destination.end() ? 0 : *ours - *theirs));
    return TCL_OK;
}

constexpr hmem_option options[] = {
    {"read", hmem_read}, {"write", hmem_write}, {"disp", hmem_show},   {"fill", hmem_fill},       {"alloc", hmem_alloc},
    {"free", hmem_free}, {"show", hmem_show},   {"inuse", hmem_inuse}, {"palloc", hmem_palloc},   {"paddr", hmem_paddr},
    {"map", hmem_map},   {"help", hmem_help},   {"copy", hmem_copy},   {"compare", hmem_compare}, {nullptr, nullptr}};

}

int tcl_al_hmem_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    if (argc < 2) {
        return shell::fail_args(interp,
                                "option=(read|write|disp|fill|alloc|free|show|palloc|paddr|map|copy|compare) arg...");
    }

    int option;
    if (Tcl_GetIndexFromObjStruct(interp, argv[1], options, sizeof *options, "option", TCL_EXACT, &option) != TCL_OK)
        return TCL_ERROR;
    return options[option].run(interp, args(argv + 2, argv + argc));
}

int hmem_addr_get(Tcl_Interp* interp, Tcl_Obj* word, uint64_t* address) {
    int count, low, high = 0;
    Tcl_Obj** halves;
    if (Tcl_ListObjGetElements(interp, word, &count, &halves) != TCL_OK) return TCL_ERROR;
    if (count > 2) return shell::fail_args(interp, "vaddr: scalar or list of length 2 is expected");
    if (count == 0 || Tcl_GetIntFromObj(nullptr, halves[0], &low) != TCL_OK)
        return shell::fail_args(interp, "vaddr: low 32-bit int value is expected");
    if (count == 2 && Tcl_GetIntFromObj(nullptr, halves[1], &high) != TCL_OK)
        return shell::fail_args(interp, "vaddr: high 32-bit int value is expected");
    *address = join(high, low);
    return TCL_OK;
}
