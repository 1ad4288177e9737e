// The compiler calls these functions of the C library, which the loader doesn't have.
#include <cstddef>
#include <cstdint>

extern "C" {

void* memcpy(void* to, const void* from, size_t size) {
    void* end = to;
    size_t words = size / 8, rest = size % 8;
    asm volatile("rep movsq" : "+D"(end), "+S"(from), "+c"(words)::"memory");
    asm volatile("rep movsb" : "+D"(end), "+S"(from), "+c"(rest)::"memory");
    return to;
}

void* memmove(void* to, const void* from, size_t size) {
    const auto distance = reinterpret_cast<uintptr_t>(to) - reinterpret_cast<uintptr_t>(from);
    if (distance >= size) return memcpy(to, from, size); // also if TO comes first

    auto* end = static_cast<char*>(to) + size - 1;
    auto* last = static_cast<const char*>(from) + size - 1;
    asm volatile("std\n rep movsb\n cld" : "+D"(end), "+S"(last), "+c"(size)::"memory");
    return to;
}

void* memset(void* to, int byte, size_t size) {
    void* end = to;
    size_t words = size / 8, rest = size % 8;
    const uint64_t pattern = static_cast<uint8_t>(byte) * 0x0101'0101'0101'0101;
    asm volatile("rep stosq" : "+D"(end), "+c"(words) : "a"(pattern) : "memory");
    asm volatile("rep stosb" : "+D"(end), "+c"(rest) : "a"(pattern) : "memory");
    return to;
}

size_t strlen(const char* text) {
    const char* end = text;
    size_t count = ~size_t{0};
    asm volatile("repne scasb" : "+D"(end), "+c"(count) : "a"(0) : "memory");
    return static_cast<size_t>(end - text) - 1;
}
}
