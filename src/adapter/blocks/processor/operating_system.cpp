// The operating system of the simulated firmware, as its memory shows it while there is no work: its tasks, and the
// objects that they wait for.
#include "adapter/parts/scratchpad.h"
#include "formats/firmware/header.h"
#include "formats/firmware/objects.h"
#include "formats/firmware/tasks.h"
#include <utility>

namespace adapter {

namespace {

using namespace firmware;

constexpr uint32_t heads = place::crt + place::tasks;

enum TaskState : uint8_t { ready = 0, waits_at_queue = 4, waits_for_event = 7 };

// Writes the objects of the operating system into memory, one after another.
class Heap {
public:
    explicit Heap(Scratchpad& scratchpad) : memory(scratchpad) {}

    uint32_t take(uint32_t size) { return std::exchange(next, next + size); }

    template <class Object> uint32_t add(const Object& object, uint32_t size = sizeof(Object)) {
        memory.put(next, object);
        return take(size);
    }

    template <class Object> uint32_t add(std::string_view name, Object object, uint32_t size = sizeof(Object)) {
        std::ranges::copy(name, object.name);
        return add(object, size);
    }

    // Adds a thread with its stack. Stacks grow towards lower addresses. The part that has never been used still holds
    // the fill value, which shows how deep the stack has been.
    uint32_t add_thread(std::string_view name, nu_thread thread, uint32_t deepest, uint32_t used) {
        thread.stack_start = take(thread.stack_size);
        thread.stack_end = thread.stack_start + thread.stack_size;
        thread.stack_pointer = thread.stack_end - used;
        std::ranges::fill(memory.at(thread.stack_start, thread.stack_size - deepest), stack_fill & 0xFF);
        return add(name, thread, nu_tcb.size);
    }

    // Links the objects into a ring, and returns the first of them.
    uint32_t link(const std::vector<uint32_t>& ring) {
        for (size_t index = 0; index < ring.size(); ++index) {
            const uint32_t following = ring[(index + 1) % ring.size()];
            memory.set(ring[index], cs_node["next"], following);
            memory.set(following, cs_node["previous"], ring[index]);
        }
        return ring.front();
    }

    void publish(const member& list, const std::vector<uint32_t>& ring) {
        memory.set(heads, list, add(nu_ring{link(ring), static_cast<uint32_t>(ring.size())}));
    }

private:
    Scratchpad& memory;
    uint32_t next = heads + nu_list.size;
};

nu_thread thread(uint32_t id, uint8_t priority, uint32_t stack_size, TaskState state = ready) {
    return {.node = {.priority = priority, .id = id},
            .status = state,
            .priority = priority,
            .runs = 1,
            .stack_size = stack_size};
}

void add_pool(Heap& heap, Scratchpad& memory) {
    constexpr uint32_t size = 0x1000, used = 0x200, available = size - used - 2 * sizeof(nu_pool_block);
    const uint32_t start = heap.take(size), rest = start + uint32_t{sizeof(nu_pool_block)} + used;
    memory.put(start, nu_pool_block{.next = rest, .previous = rest});
    memory.put(rest, nu_pool_block{.next = start, .previous = start, .is_free = 1});

    const nu_pool pool{
        .start = start, .size = size, .available = available, .least_available = available, .search_pointer = rest};
    heap.publish(nu_list["pool_list"], {heap.add("system", pool)});
}

void add_queue(Heap& heap, uint32_t waiting_task) {
    constexpr uint32_t words = 32;
    nu_queue queue{.words = words, .message_words = 2, .waiting = 1};
    queue.start = queue.read = queue.write = heap.take(words * 4);
    queue.end = queue.start + words * 4;
    queue.first_suspended = heap.link({heap.add(nu_waiter{.task = waiting_task})});
    heap.publish(nu_list["queue_list"], {heap.add("request", queue)});
}

void add_event_group(Heap& heap, uint32_t waiting_task) {
    const uint32_t waiter = heap.link({heap.add(nu_event_waiter{.events = 3, .operation = 1, .task = waiting_task})});
    heap.publish(nu_list["event_grp_list"], {heap.add("ports", nu_event_group{.waiting = 1, .first_waiter = waiter})});
}

}

void add_operating_system(Chip& chip) {
    auto& memory = chip.own<Scratchpad>();
    Heap heap(memory);

    const uint32_t idle = heap.add_thread("idle", thread(nu_task_id, 255, 512), 96, 64);
    const uint32_t requests = heap.add_thread("hwrm", thread(nu_task_id, 10, 4096, waits_at_queue), 1408, 160);
    const uint32_t link = heap.add_thread("link", thread(nu_task_id, 20, 2048, waits_for_event), 720, 128);
    heap.publish(nu_list["task_list"], {idle, requests, link});
    heap.publish(nu_list["hisr_list"], {heap.add_thread("tick", thread(nu_hisr_id, 2, 1024), 200, 0)});

    const uint32_t first_routine = heap.add_thread("", thread(nu_hisr_id, 0, 512), 128, 0);
    const uint32_t saved_pointer = heap.add(memory.get(first_routine, nu_tcb["stack_pointer"]));
    memory.set(first_routine, nu_tcb["stack_pointer"], saved_pointer);
    memory.put(heads + nu_list_initial_isr, first_routine);

    add_pool(heap, memory);
    add_queue(heap, requests);
    add_event_group(heap, link);
    heap.publish(nu_list["sema_list"], {heap.add("nvram", nu_semaphore{.count = 1, .in_order = 1})});
    heap.publish(nu_list["timer_list"], {heap.add("beat", nu_timer{.enabled = 1, .remaining = 1})});

    memory.set(heads, nu_list["signature"], nu_list.signature());
    memory.set(place::crt_header, cfw_shmem["nulist_ptr"], heads);
    memory.set(place::crt_header, cfw_shmem["cur_tcb_ptr"], heap.add(idle));
}

}
