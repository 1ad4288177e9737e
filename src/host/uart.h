// Serial ports, by which the tool reaches the debug UART of a chip.
#pragma once
#include <cstdint>
#include <span>

inline constexpr uint32_t COM_PORT_MAX = 4;
inline constexpr uint32_t port_min = 1; // the lowest port that can send

// These functions return 0, or -1 if the port doesn't exist, isn't open or accepts nothing.
int os_if_uart_open(uint32_t port);
void os_if_uart_close(uint32_t port);
int os_if_uart_write(uint32_t port, std::span<const uint8_t> bytes);
int os_if_uart_read(uint32_t port, std::span<uint8_t> bytes, size_t& count);
int os_if_uart_kbhit(uint32_t port);    // returns 1 if there are received bytes
uint8_t os_if_uart_getc(uint32_t port); // waits for a byte; returns 0 if the port isn't open
uint32_t os_if_uart_get_baud(uint32_t port);
void os_if_uart_flush_rb(uint32_t port, uint32_t count); // discards COUNT received bytes
