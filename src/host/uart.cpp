#include "host/uart.h"
#include "host/host.h"
#include "host/ring.h"
#include "host/time.h"
#include "host/trace.h"

namespace {

struct os_if_uart_port_t {
    platform::SerialPort* line = nullptr; // null if the port isn't open
    os_if_ring_t received;
};

os_if_uart_port_t pss[COM_PORT_MAX + 1];

os_if_uart_port_t* open_port(uint32_t port) { return port <= COM_PORT_MAX && pss[port].line ? &pss[port] : nullptr; }

void receive(os_if_uart_port_t& port) {
    for (auto room = port.received.room(); !room.empty(); room = port.received.room()) {
        const size_t come = port.line->read(room);
        if (come == 0) return;
        port.received.put(std::min(come, room.size()));
    }
}

}

int os_if_uart_open(uint32_t port) {
    const auto& serial = host::current().serial;
    if (port > COM_PORT_MAX || port >= serial.size() || !serial[port]) return -1;

    pss[port].line = serial[port].get();
    pss[port].received.read = pss[port].received.write;
    return 0;
}

void os_if_uart_close(uint32_t port) {
    if (port <= COM_PORT_MAX) pss[port].line = nullptr;
}

int os_if_uart_write(uint32_t port, std::span<const uint8_t> bytes) {
    os_if_uart_port_t* const open = open_port(port);
    if (!open || port < port_min) return -1;

    constexpr uint32_t pause_us = 100, patience_us = 1'000'000;
    for (uint32_t waited = 0; !bytes.empty() && waited < patience_us;) {
        const size_t sent = open->line->write(bytes);
        bytes = bytes.subspan(std::min(sent, bytes.size()));
        if (sent != 0) continue;
        os_if_udelay(pause_us); // the transmitter is full
        receive(*open);
        waited += pause_us;
    }
    return bytes.empty() ? 0 : -1;
}

int os_if_uart_read(uint32_t port, std::span<uint8_t> bytes, size_t& count) {
    count = 0;
    os_if_uart_port_t* const open = open_port(port);
    if (!open) return -1;

    receive(*open);
    while (count < bytes.size() && !open->received.empty()) {
        const auto waiting = open->received.waiting();
        const size_t taken = std::min(waiting.size(), bytes.size() - count);
        std::copy_n(waiting.begin(), taken, bytes.begin() + static_cast<ptrdiff_t>(count));
        open->received.take(taken);
        count += taken;
    }
    return 0;
}

int os_if_uart_kbhit(uint32_t port) {
    os_if_uart_port_t* const open = open_port(port);
    if (!open) return -1;

    receive(*open);
    return open->received.empty() ? 0 : 1;
}

uint8_t os_if_uart_getc(uint32_t port) {
    constexpr uint32_t pause_us = 100;
    while (os_if_uart_kbhit(port) == 0) os_if_udelay(pause_us);

    uint8_t byte = 0;
    size_t count = 0;
    os_if_uart_read(port, {&byte, 1}, count);
    return byte;
}

uint32_t os_if_uart_get_baud(uint32_t port) {
    os_if_uart_port_t* const open = open_port(port);
    return open && port >= port_min ? open->line->baud() : 0;
}

void os_if_uart_flush_rb(uint32_t port, uint32_t count) {
    constexpr int most_empty_reads = 10;

    for (int empty_reads = 0; count > 0 && empty_reads < most_empty_reads;) {
        uint8_t byte = 0;
        size_t taken = 0;
        const int status = os_if_uart_read(port, {&byte, 1}, taken);
        if (status != 0) {
            host::trace(trace_error, nullptr, "Failed to empty UART port: status=%d\n", status);
            return;
        }
        if (taken == 0) ++empty_reads;
        count -= static_cast<uint32_t>(taken);
    }
}
