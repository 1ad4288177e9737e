// Interrupts of devices. They are emulated: while a handler is attached, a timer calls it every 100 us.
#pragma once
#include <cstdint>

using isr_handler = void (*)(void* context);

int os_if_attach_isr(uint8_t irq, isr_handler handler, void* context);
int os_if_detach_isr(uint8_t irq, isr_handler handler, void* context);
void os_if_isr_cleanup();
