// `cdbg nulist`: prints the tasks, memory pools, queues and other objects of the operating system that runs on one of
// the chip's processors.
#include "formats/firmware/tasks.h"
#include "debug/anchors.h"
#include "debug/format.h"
#include "debug/sections/sections.h"
#include "debug/text.h"
#include "formats/firmware/header.h"
#include "formats/firmware/objects.h"
#include "shell/print.h"
#include <map>
#include <set>

namespace {

using namespace firmware;
using debug::fetch;
using debug::fetch_as;
using debug::view;

constexpr const char* task_states[] = {"READY ", "S_PURE", "S_SLEP", "S_MBOX", "S_QUEU", "S_PIPE", "S_SEMA", "S_EVNT",
                                       "S_PART", "S_MEM ", "S_DRVR", "FIN   ", "TERM  ", "S_DEBG", "S_ERR "};
constexpr const char* bad_address = "\n<Addr Err: %x>\n\n";

std::map<uint32_t, std::string> task_names; // as they were when the list of tasks was last read

// Returns the name of a task, or the task's address in hexadecimal if the task wasn't in the list.
std::string cdbg_nu_task_name(uint32_t task) {
    const auto known = task_names.find(task);
    return known == task_names.end() ? format("%x", task) : known->second;
}

// Where an object is, and its number in the list of such objects.
struct place {
    view from;
    uint32_t address, number;
    bool verbose;
};

bool is_valid(view from, uint32_t address, const char* complaint = bad_address) {
    if (cdbg_addr_valid(from, address)) return true;
    shell::print(debug::fill(complaint, {address}));
    return false;
}

uint32_t next_of(view from, uint32_t node) { return fetch(from, node + offsetof(nu_node, next)); }

// Prints the tasks that wait for an object. Returns false if their list leads to an invalid address.
template <class Waiter>
bool show_waiters(view from, uint32_t first, void (*show)(const Waiter&), const char* complaint = bad_address) {
    std::set<uint32_t> seen;
    for (uint32_t node = first; node && seen.insert(node).second; node = next_of(from, node)) {
        if (!is_valid(from, node, complaint)) return false;
        show(fetch_as<Waiter>(from, node));
    }
    return true;
}

void show_name(std::span<const uint8_t> name, uint32_t address) {
    say("[%-7.7s]@%8x", debug::text_of(name).c_str(), address);
}

// Prints a stack's size, the least free space that it ever had, and its free space now.
bool show_stack(view from, const nu_thread& thread) {
    say(" %5d", thread.stack_size);
    if (!is_valid(from, thread.stack_start)) return false;

    uint32_t untouched = 0;
    while (untouched < thread.stack_size && cdbg_addr_valid(from, thread.stack_start + untouched) &&
           fetch(from, thread.stack_start + untouched) == stack_fill)
        untouched += 4;
    say(" %5d %5d@%8x", untouched, thread.stack_pointer - thread.stack_start, thread.stack_pointer);
    return true;
}

bool show_thread(const place& at, const nu_thread& thread) {
    say("%2d", at.number);
    show_name(thread.name, at.address);
    return show_stack(at.from, thread);
}

bool show_task(const place& at) {
    const auto task = fetch_as<nu_thread>(at.from, at.address);
    task_names[at.address] = debug::text_of(task.name);
    if (!show_thread(at, task)) return false;
    say(" %3d %-6s %6d\n", task.priority, debug::name_at(task_states, task.status).c_str(), task.runs);
    return true;
}

bool show_interrupt_routine(const place& at) {
    const auto routine = fetch_as<nu_thread>(at.from, at.address);
    if (!show_thread(at, routine)) return false;
    say(" %3d %6d\n", routine.priority, routine.runs);
    return true;
}

// Prints the operating system's initial interrupt routine. Its record contains the address at which the stack pointer
// is stored, not the stack pointer itself.
void show_initial_routine(view from, uint32_t address) {
    if (!cdbg_addr_valid(from, address)) return;
    auto routine = fetch_as<nu_thread>(from, address);
    if (!is_valid(from, routine.stack_pointer, "INITISR <Addr Err: %x>\n\n")) return;

    routine.stack_pointer = fetch(from, routine.stack_pointer);
    say("  [INITISR]@%8x", address);
    if (show_stack(from, routine)) say("\n\n");
}

nu_pool show_pool_head(const place& at) {
    const auto pool = fetch_as<nu_pool>(at.from, at.address);
    show_name(pool.name, at.address);
    say(" %6d@%8x %6d %6d", pool.size, pool.start, pool.least_available, pool.available);
    return pool;
}

bool show_pool(const place& at) {
    const nu_pool pool = show_pool_head(at);
    say(" %d", pool.waiting);
    const auto show = [](const nu_pool_waiter& it) { say("[%s,%d]", cdbg_nu_task_name(it.task).c_str(), it.size); };
    if (!show_waiters<nu_pool_waiter>(at.from, pool.first_waiter, show)) return false;
    say("\n");
    return true;
}

bool show_pool_blocks(const place& at) {
    const nu_pool pool = show_pool_head(at);
    say("\n");
    const uint32_t end = pool.start + pool.size;
    for (uint32_t address = pool.start; is_valid(at.from, address);) {
        const auto block = fetch_as<nu_pool_block>(at.from, address);
        const uint32_t size = (block.next == pool.start ? end : block.next) - address - uint32_t{sizeof block};
        say("    %6d@%06x %s line=%d %s\n", size, address, block.is_free ? "Free" : "Used", block.line,
            address == pool.search_pointer ? "<<-- search_ptr" : "");
        // The last block points back to the first one, so the list ends there. It also ends at any other pointer that
        // leads back, because the loop would be endless otherwise.
        if (block.next <= address || block.next >= end) return true;
        address = block.next;
    }
    return false;
}

bool show_event_group(const place& at) {
    const auto group = fetch_as<nu_event_group>(at.from, at.address);
    show_name(group.name, at.address);
    say(" %08x %d", group.events, group.waiting);
    const auto show = [](const nu_event_waiter& it) {
        say("[%s,%x,%x]", cdbg_nu_task_name(it.task).c_str(), it.events, it.operation);
    };
    if (!show_waiters<nu_event_waiter>(at.from, group.first_waiter, show)) return false;
    say("\n");
    return true;
}

bool show_queue(const place& at) {
    constexpr uint32_t most_words_shown = 2048;
    const auto queue = fetch_as<nu_queue>(at.from, at.address);
    if (!queue.message_words) {
        say("\n<Zero Queue Size>\n\n");
        return false;
    }
    show_name(queue.name, at.address);
    say("  %4d*%4d(%4d) %3d ", queue.message_words, queue.words / queue.message_words, queue.messages, queue.waiting);
    const auto urgent = [](const nu_waiter& it) { say("u[%s]", cdbg_nu_task_name(it.task).c_str()); };
    const auto suspended = [](const nu_waiter& it) { say("s[%s]", cdbg_nu_task_name(it.task).c_str()); };
    show_waiters<nu_waiter>(at.from, queue.first_urgent, urgent, "\n  Addr Err: qu_urgent_list next_task: %x>\n\n");
    show_waiters<nu_waiter>(at.from, queue.first_suspended, suspended,
                            "\n  Addr Err: qu_suspension_list next_task: %x>\n\n");
    say("\n");
    if (!at.verbose && !queue.messages) return true;

    say("    start@%x end@%x rd@%x wr@%x\n", queue.start, queue.end, queue.read, queue.write);
    if (is_valid(at.from, queue.start)) cdbg_dump_regs(queue.start, at.from, std::min(queue.words, most_words_shown));
    return true;
}

bool show_semaphore(const place& at) {
    const auto semaphore = fetch_as<nu_semaphore>(at.from, at.address);
    show_name(semaphore.name, at.address);
    say("    %d %s %3d", semaphore.count, semaphore.in_order ? "true " : "false", semaphore.waiting);
    const auto show = [](const nu_waiter& it) { say("[%s]", cdbg_nu_task_name(it.task).c_str()); };
    if (!show_waiters<nu_waiter>(at.from, semaphore.first_waiter, show)) return false;
    say("\n");
    return true;
}

bool show_timer(const place& at) {
    const auto timer = fetch_as<nu_timer>(at.from, at.address);
    show_name(timer.name, at.address);
    say("  %d  %8x %d\n", timer.enabled, timer.routine, timer.remaining);
    return true;
}

struct list {
    const member& head;
    bool (*show)(const place& at); // prints an object; returns false, after a message, if the list can't go on
    const char *header, *empty, *too_many;
    const char* unreadable = "";
    const char* invalid = bad_address;
};

// clang-format off
constexpr list tasks = {
    nu_list["task_list"], show_task, "|==== %2d Task =====| size.  min.  cur@stkptr  |pri|status| count\n",
    "Tasks List empty\n", "\nMore Tasks than expected\n", " No valid tasks list.\n"};
constexpr list interrupt_routines = {
    nu_list["hisr_list"], show_interrupt_routine, "|==== %2d HISR =====| size.  min.  cur@stkptr  |pri| count\n",
    "HISRs List empty\n", "\nMore HSI than expected\n", " No valid hisrs list.\n"};
constexpr list resources[] = {
    {nu_list["pool_list"], show_pool, "|=== %2d POOL =====|  size@buf     .   min. avail #wait_tasks[TCB,ReqSz]\n",
     "Pools List empty\n", "\nMore pools than expected\n", "", "\n<Addr Err: %x>\n"},
    {nu_list["event_grp_list"], show_event_group, "|=== %2d EVENT ====| events  #wait_tasks[TCB,event,op]\n",
     "Events List empty\n", "\nMore events than expected\n"},
    {nu_list["queue_list"], show_queue, "|=== %2d QUEUE ====| size*entries(cur)  #wait_tasks[TCB]\n",
     "Queues List empty\n", "\nMore queues than expected\n"},
    {nu_list["sema_list"], show_semaphore, "|= %2d SEMAPHORE ==| cnt suspend #wait_tasks[TCB]\n",
     "Semaphores List empty\n", "\nMore semaphores than expected\n"},
    {nu_list["timer_list"], show_timer, "|=== %2d TIMER ====| on callbk   remain\n",
     "Timers List empty\n", "\nMore timers than expected\n"},
};
constexpr list pool_blocks = {
    nu_list["pool_list"], show_pool_blocks, "|=== %2d POOL =====|  size@buf     .   min. avail\n",
    "Pools List empty\n", "\nMore pools than expected\n"};
// clang-format on

// Prints a list of objects, such as tasks. Returns false if the list is damaged: it has more objects than its head
// says, or it runs in a circle that doesn't contain its first object. In that case, the other lists can't be trusted
// either.
bool show_list(view from, formats::bytes heads, const list& kind, bool verbose) {
    const uint32_t head = get(heads, kind.head);
    uint32_t pair[2];
    if (!cdbg_addr_valid(from, head) || hwrm_dbg_read_direct(head, from, pair) != 0) {
        shell::print(kind.unreadable);
        return true;
    }
    const auto [first, count] = pair;
    shell::print(first ? debug::fill(kind.header, {count}) : kind.empty);

    std::set<uint32_t> seen;
    for (uint32_t address = first; address;) {
        if (seen.size() == count || !seen.insert(address).second) {
            shell::print(kind.too_many);
            return false;
        }
        if (!is_valid(from, address, kind.invalid)) return true;
        if (!kind.show({from, address, static_cast<uint32_t>(seen.size()), verbose})) return true;
        address = next_of(from, address);
        if (address == first) break;
    }
    say("\n");
    return true;
}

// Prints all lists of a processor. If one list can't be read, the others are still printed. After that, the section
// fails.
void show_lists(view from, formats::bytes heads, bool verbose) {
    std::optional<debug::failure> unread;
    const auto attempt = [&](const auto& show) {
        try {
            show();
        } catch (const debug::failure& failed) {
            say("\n");
            if (!unread) unread = failed;
        }
    };
    bool trusted = true;
    const auto walk = [&](const list& kind) {
        if (trusted) attempt([&] { trusted = show_list(from, heads, kind, verbose); });
    };

    walk(tasks);
    walk(interrupt_routines);
    if (trusted) attempt([&] { show_initial_routine(from, formats::get<uint32_t>(heads, nu_list_initial_isr)); });
    for (const list& kind : resources) walk(kind);
    if (verbose) walk(pool_blocks);
    if (trusted) say("\n");
    if (unread) throw *unread;
}

std::vector<uint8_t> heads_at(view from, uint32_t wanted, uint32_t fallback) {
    const bool is_there = cdbg_addr_valid(from, wanted) && fetch(from, wanted) == nu_list.signature();
    return debug::fetch_bytes(from, is_there ? wanted : fallback, nu_list.size);
}

std::vector<uint8_t> heads_of_rodod() {
    constexpr uint32_t fixed_place = 0x60000180;
    const uint32_t header = fetch(view::rodod, rodod_anchor);
    return heads_at(view::rodod, cdbg_read_dword(view::rodod, header + cfw_shmem["nulist_ptr"].offset), fixed_place);
}

std::vector<uint8_t> heads_of_ape() {
    constexpr uint32_t features = ape::header_address + offsetof(ape::header, features), has_pointer = 1 << 4;
    constexpr uint32_t anchor = scratchpad, pointer_offset = 0x38, fixed_place = ape::shared_memory + 0xC0;
    if (fetch(view::ape, features) & has_pointer)
        return heads_at(view::ape, cdbg_read_dword(view::ape, fetch(view::ape, anchor) + pointer_offset), fixed_place);

    say("APE %08x@%08x\n", fetch(view::ape, fixed_place), fixed_place);
    return debug::fetch_bytes(view::ape, fixed_place, nu_list.size);
}

void cdbg_show_nu_tasks(view from, bool verbose) {
    const std::vector<uint8_t> heads = from == view::rodod ? heads_of_rodod()
                                       : from == view::ape ? heads_of_ape()
                                                           : std::vector<uint8_t>(nu_list.size);
    if (get(heads, nu_list["signature"]) != nu_list.signature()) return say(" Nucleus objects not found\n");

    task_names.clear();
    show_lists(from, heads, verbose);
}

}

void cdbg_nulist(debug::section_flags flags) {
    const std::pair<view, const char*> titles[] = {
        {view::rodod, "RodOD NU List"},
        {view::ape, "APE NU List"},
        {view::primate, flags.has(view::srt) ? "Dazorez SRT NU List" : "Dazorez NU List"}};
    for (const auto& [processor, title] : titles) {
        if (!flags.has(processor)) continue;
        cdbg_print_title("=", title);
        cdbg_show_nu_tasks(processor, flags.verbose);
        break;
    }
    say("\n");
}
