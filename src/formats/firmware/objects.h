// The objects of the firmware's operating system: tasks, queues, timers and so on. All objects of one kind are linked
// in a ring.
#pragma once
#include <cstdint>

namespace firmware {

inline constexpr uint32_t stack_fill = 0xA5A5A5A5; // the value of stack memory that was never used
// The offset in nu_list of the pointer to the record of the initial interrupt routine.
inline constexpr uint32_t nu_list_initial_isr = 12;

struct nu_ring { // each member of nu_list points to such a ring
    uint32_t first, count;
};

struct nu_node {
    uint32_t previous, next, priority, id;
};

struct nu_thread { // a task or an interrupt routine
    nu_node node;
    uint8_t name[8];
    uint8_t status, unused, priority, unused_too;
    uint32_t runs, slice;
    uint32_t stack_start, stack_end, stack_pointer, stack_size;
};

struct nu_pool {
    nu_node node;
    uint32_t unused[2];
    uint8_t name[8];
    uint32_t start, size, least_allocation;
    uint32_t available, least_available;
    uint32_t blocks, search_pointer, in_order;
    uint32_t waiting, first_waiter;
};
struct nu_pool_waiter {
    nu_node node;
    uint32_t size, task;
};
struct nu_pool_block {
    uint32_t next, previous;
    uint8_t is_free, unused;
    uint16_t line;
    uint32_t pool;
};

struct nu_event_group {
    nu_node node;
    uint8_t name[8];
    uint32_t events, waiting, first_waiter;
};
struct nu_event_waiter {
    nu_node node;
    uint32_t events, operation, task;
};

struct nu_queue {
    nu_node node;
    uint8_t name[8];
    uint32_t unused;
    uint32_t words, messages, message_words;
    uint32_t unused_too;
    uint32_t start, end, read, write;
    uint32_t waiting, first_urgent, first_suspended;
};

struct nu_semaphore {
    nu_node node;
    uint8_t name[8];
    uint32_t count;
    uint8_t in_order;
    uint32_t waiting, first_waiter;
};

struct nu_waiter { // a task that waits at a queue or a semaphore
    nu_node node;
    uint32_t task;
};

struct nu_timer {
    nu_node node;
    uint8_t name[8];
    uint32_t routine, unused;
    uint8_t enabled;
    uint32_t unused_too[4];
    uint32_t remaining;
};

static_assert(sizeof(nu_thread) == 52 && sizeof(nu_pool) == 72 && sizeof(nu_event_group) == 36);
static_assert(sizeof(nu_queue) == 72 && sizeof(nu_semaphore) == 40 && sizeof(nu_timer) == 56);

}
