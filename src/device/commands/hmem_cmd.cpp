// The command `hmem`: works on buffers in the host's memory that adapters can reach.
#include "device/commands.h"
#include "device/commands/show.h"
#include "device/env.h"
#include "device/hmem.h"
#include "shell/print.h"
#include "shell/util.h"
#include "shell/words.h"
#include <algorithm>
#include <cinttypes>
#include <cstring>
#include <optional>

namespace {

using shell::args;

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

uint64_t join(uint32_t high, uint32_t low) { return uint64_t{high} << 32 | low; }

uint32_t take_width(args& words) {
    if (words.empty()) return 4;

    const std::string_view option = shell::view(words[0]);
    const uint32_t width = option == "-b" ? 1 : option == "-s" ? 2 : 4;
    if (width != 4) words = words.subspan(1);
    return width;
}

int fail_memory(Tcl_Interp* interp, uint64_t address, uint64_t size) {
    return shell::fail(interp, format("No host buffer contains 0x%" PRIx64 " bytes at 0x%" PRIx64, size, address));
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
    return shell::answer(interp, shell::hex(value));
}

int hmem_write(Tcl_Interp* interp, args words) {
    const uint32_t width = take_width(words);
    uint64_t address = 0;
    uint32_t value;
    if (words.size() < 2) return shell::fail_args(interp, "write [-b|-s] vaddr");
    if (hmem_addr_get(interp, words[0], &address) != TCL_OK) return TCL_ERROR;
    if (!shell::number(nullptr, words[1], value)) return shell::fail_args(interp, "write [-b|-s] vaddr");

    const int status = dg_hmem_write(address, width, value);
    if (status != 0) {
        device::print_status("Write operation failed", status);
        return fail_memory(interp, address, width);
    }
    return TCL_OK;
}

int show_memory(Tcl_Interp* interp, args words, const char* expected) {
    static std::optional<device::block> last;

    if (words.size() != 2 && !(words.empty() && last)) return shell::fail_args(interp, expected);
    device::block block;
    if (words.empty()) {
        block = device::next_block(*last);
    } else {
        uint32_t size;
        if (hmem_addr_get(interp, words[0], &block.start) != TCL_OK) return TCL_ERROR;
        if (!shell::number(interp, words[1], size)) return TCL_ERROR;
        const uint32_t limit = device::show_limit(interp);
        block = {block.start / 4 * 4, device::shown_size(size, limit)};
    }

    const std::span<uint8_t> bytes = device::host_memory(block.start, block.size);
    if (bytes.size() != block.size) return fail_memory(interp, block.start, block.size);

    device::print_block(interp, block.start, {reinterpret_cast<uint32_t*>(bytes.data()), bytes.size() / 4});
    last = block;
    return TCL_OK;
}

int hmem_show(Tcl_Interp* interp, args words) { return show_memory(interp, words, "show vaddr count"); }
int hmem_disp(Tcl_Interp* interp, args words) { return show_memory(interp, words, "disp vaddr count"); }

int hmem_fill(Tcl_Interp* interp, args words) {
    constexpr char expected[] = "fill vaddr nbytes \"increment\"|value";
    uint64_t address = 0;
    uint32_t size, value = 0;
    if (words.size() < 3) return shell::fail_args(interp, expected);
    if (hmem_addr_get(interp, words[0], &address) != TCL_OK) return TCL_ERROR;

    const bool increment = shell::view(words[2]).find("increment") != std::string_view::npos;
    if (!shell::number(nullptr, words[1], size)) return shell::fail_args(interp, expected);
    if (!increment && !shell::number(nullptr, words[2], value)) return shell::fail_args(interp, expected);

    const int status = increment ? dg_hmem_fill_increment(address, size) : dg_hmem_fill(address, size, value);
    return status ? fail_memory(interp, address, size) : TCL_OK;
}

int allocate(Tcl_Interp* interp, uint32_t size, args name, hmem_type type) {
    uint64_t address = 0;
    const int status = dg_hmem_alloc_mem(size, name.empty() ? "" : shell::view(name[0]), type, &address);
    if (status != 0) return device::print_status("Memory allocation failed", status);

    return shell::answer(interp, build_u64_hex_list(address));
}

int hmem_alloc(Tcl_Interp* interp, args words) {
    uint32_t size;
    if (!shell::number(interp, words[0], size)) return TCL_ERROR;
    return allocate(interp, size, words.subspan(1), hmem_type::virt);
}

int hmem_palloc(Tcl_Interp* interp, args words) {
    uint32_t size;
    if (words.empty() || !shell::number(nullptr, words[0], size))
        return shell::fail_args(interp, "palloc bytecount [description_name]");
    return allocate(interp, size, words.subspan(1), hmem_type::phys);
}

int hmem_free(Tcl_Interp* interp, args words) {
    uint64_t address = 0;
    if (hmem_addr_get(interp, words[0], &address) != TCL_OK) return TCL_ERROR;

    const int status = dg_hmem_free(address);
    return status ? device::print_status("Failed to release the memory", status) : TCL_OK;
}

int hmem_paddr(Tcl_Interp* interp, args words) {
    uint64_t address = 0;
    if (hmem_addr_get(interp, words[0], &address) != TCL_OK) return TCL_ERROR;

    const dg_hmem_entry_t* const entry = dg_hmem_find_entry(address);
    if (!entry || entry->type != hmem_type::phys)
        return device::print_status("The requested entry wasn't found", device::invalid_parameters);

    return shell::answer(interp, build_u64_hex_list(entry->address));
}

int hmem_map(Tcl_Interp* interp, args words) {
    uint32_t low, high = 0, size;
    if (!shell::number(interp, words.front(), low)) return TCL_ERROR;
    if (words.size() == 3 && !shell::number(interp, words[1], high)) return TCL_ERROR;
    if (!shell::number(interp, words.back(), size)) return TCL_ERROR;

    uint64_t address = 0;
    const int status = dg_hmem_map(join(high, low), size, &address);
    if (status != 0) return device::print_status("Failed to map the memory", status);

    return shell::answer(interp, build_u64_hex_list(address));
}

int hmem_inuse_cmd(Tcl_Interp* interp, args) {
    constexpr const char* type_names[] = {"None", "Virt", "Phys", "Mapped"};

    std::string text;
    int count = 0;
    for (const dg_hmem_entry_t& entry : dg_hmem_entries()) {
        if (entry.type == hmem_type::free) continue;

        ++count;
        void* const address = reinterpret_cast<void*>(entry.address);
        const unsigned long physical = entry.type == hmem_type::virt ? 0 : entry.address;
        text += format("(% 6d, %p/0x%lx) %p/0x%lx  % 6d bytes(%s) %s\n", static_cast<int>(entry.allocated), address,
                       physical, address, physical, static_cast<int>(entry.size),
                       type_names[static_cast<size_t>(entry.type)], entry.name.c_str());
    }
    msg_printf(no_colour, print_inform, "hmem enties num=%d\n", count);
    return shell::answer(interp, text);
}

int tcl_al_hmem_usage(Tcl_Interp*, args) {
    say("%s", usage);
    return TCL_OK;
}

// Reads two addresses and a size. Each address is one argument, or two: its low half and its high half.
int parse_blocks(Tcl_Interp* interp, args words, const char* expected, two_blocks& blocks) {
    if (words.size() != 3 && words.size() != 5) return shell::fail_args(interp, expected);

    const size_t halves = words.size() / 2;
    uint32_t numbers[5];
    for (size_t i = 0; i < words.size(); ++i) {
        if (shell::number(nullptr, words[i], numbers[i])) continue;

        constexpr const char* names[] = {"destination address", "source address", "buffer size"};
        say("Bad format in %s: %s\n", names[i / halves], Tcl_GetString(words[i]));
        return TCL_ERROR;
    }

    const auto address = [&](size_t i) { return join(halves == 2 ? numbers[i + 1] : 0, numbers[i]); };
    const uint64_t destination = address(0), source = address(halves);
    const uint32_t size = numbers[2 * halves];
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
    return shell::answer_number(interp, ours == blocks.destination.end() ? 0 : *ours - *theirs);
}

constexpr shell::option options[] = {{"read", hmem_read},
                                     {"write", hmem_write},
                                     {"disp", hmem_disp},
                                     {"fill", hmem_fill},
                                     {"alloc", hmem_alloc, 1, shell::many, "alloc bytecount [description_name]"},
                                     {"free", hmem_free, 1, 1, "free vaddr"},
                                     {"show", hmem_show},
                                     {"inuse", hmem_inuse_cmd},
                                     {"palloc", hmem_palloc},
                                     {"paddr", hmem_paddr, 1, 1, "paddr vaddr"},
                                     {"map", hmem_map, 2, 3, "map lowphysaddr [highphysaddr] size"},
                                     {"help", tcl_al_hmem_usage},
                                     {"copy", hmem_copy},
                                     {"compare", hmem_compare},
                                     {}};

}

int tcl_al_hmem_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    return shell::dispatch(interp, shell::arguments(argc, argv), options,
                           "option=(read|write|disp|fill|alloc|free|show|palloc|paddr|map|copy|compare) arg...");
}

int hmem_addr_get(Tcl_Interp* interp, Tcl_Obj* word, uint64_t* address) {
    uint32_t low, high = 0;
    Tcl_WideInt whole;
    args halves;
    if (!shell::elements(interp, word, halves)) return TCL_ERROR;
    if (halves.size() == 1 && Tcl_GetWideIntFromObj(nullptr, halves[0], &whole) == TCL_OK && whole > UINT32_MAX) {
        *address = static_cast<uint64_t>(whole);
        return TCL_OK;
    }
    if (halves.size() > 2) return shell::fail_args(interp, "vaddr: scalar or list of length 2 is expected");
    if (halves.empty() || !shell::number(nullptr, halves[0], low))
        return shell::fail_args(interp, "vaddr: low 32-bit int value is expected");
    if (halves.size() == 2 && !shell::number(nullptr, halves[1], high))
        return shell::fail_args(interp, "vaddr: high 32-bit int value is expected");
    *address = join(high, low);
    return TCL_OK;
}
