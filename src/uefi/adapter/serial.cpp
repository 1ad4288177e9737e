#include "uefi/adapter/serial.h"
#include "uefi/adapter/work.h"
#include <utility>
extern "C" {
#include <efiser.h>
}

namespace uefi {

namespace {

// The firmware's interface comes first, so a pointer to it also points to the whole structure.
struct Port {
    EFI_SERIAL_IO_PROTOCOL io;
    SERIAL_IO_MODE mode;
    platform::SerialPort* port;
    uint8_t next; // a byte that get_control() has already taken from the port
    bool has_next;
};

constexpr UINT32 usual_timeout_us = 1'000'000;

Port& self(EFI_SERIAL_IO_PROTOCOL* io) { return *reinterpret_cast<Port*>(io); }

// Calls TRANSFER until it has transferred all SIZE bytes, or until no more bytes were transferred for the port's
// timeout.
template <class Transfer> EFI_STATUS transfer_all(EFI_SERIAL_IO_PROTOCOL* io, UINTN& size, Transfer transfer) {
    constexpr UINTN pause_us = 50;
    UINTN done = 0;
    for (UINTN waited = 0; done < size && waited <= io->Mode->Timeout;) {
        size_t count;
        {
            Work work;
            count = transfer(done);
        }
        done += count;
        waited = count > 0 ? 0 : waited + pause_us;
        if (count == 0) firmware().boot->Stall(pause_us);
    }
    const bool complete = done == size;
    size = done;
    return complete ? EFI_SUCCESS : EFI_TIMEOUT;
}

EFI_STATUS EFIAPI write(EFI_SERIAL_IO_PROTOCOL* io, UINTN* size, void* buffer) {
    const std::span bytes(static_cast<const uint8_t*>(buffer), *size);
    return transfer_all(io, *size, [=](size_t done) { return self(io).port->write(bytes.subspan(done)); });
}

EFI_STATUS EFIAPI read(EFI_SERIAL_IO_PROTOCOL* io, UINTN* size, void* buffer) {
    const std::span bytes(static_cast<uint8_t*>(buffer), *size);
    return transfer_all(io, *size, [=](size_t done) -> size_t {
        if (!std::exchange(self(io).has_next, false)) return self(io).port->read(bytes.subspan(done));
        bytes[done] = self(io).next;
        return 1;
    });
}

EFI_STATUS EFIAPI get_control(EFI_SERIAL_IO_PROTOCOL* io, UINT32* control) {
    Port& port = self(io);
    Work work;
    if (!port.has_next) port.has_next = port.port->read({&port.next, 1}) == 1;
    *control = EFI_SERIAL_OUTPUT_BUFFER_EMPTY | (port.has_next ? 0 : EFI_SERIAL_INPUT_BUFFER_EMPTY);
    return EFI_SUCCESS;
}

EFI_STATUS EFIAPI reset(EFI_SERIAL_IO_PROTOCOL*) { return EFI_SUCCESS; }

// Sets the timeout. A value of 0 means the usual one. The debug UART has a fixed speed and format.
EFI_STATUS EFIAPI set_attributes(EFI_SERIAL_IO_PROTOCOL* io, UINT64 baud, UINT32, UINT32 timeout, EFI_PARITY_TYPE,
                                 UINT8, EFI_STOP_BITS_TYPE) {
    if (baud != 0 && baud != io->Mode->BaudRate) return EFI_INVALID_PARAMETER;
    io->Mode->Timeout = timeout ? timeout : usual_timeout_us;
    return EFI_SUCCESS;
}

// Nothing is connected to this port.
class UnusedPort : public platform::SerialPort {
    uint32_t baud() const override { return 115200; }
    size_t write(std::span<const uint8_t> bytes) override { return bytes.size(); }
    size_t read(std::span<uint8_t>) override { return 0; }
};

void show_port(platform::SerialPort& port) {
    auto& shown = *new Port{.port = &port};
    shown.mode = {.Timeout = usual_timeout_us,
                  .BaudRate = port.baud(),
                  .ReceiveFifoDepth = 1,
                  .DataBits = 8,
                  .Parity = NoParity,
                  .StopBits = OneStopBit};
    shown.io = {SERIAL_IO_INTERFACE_REVISION, reset, set_attributes, refuse, get_control, write, read, &shown.mode};
    install(EFI_SERIAL_IO_PROTOCOL_GUID, shown.io);
}

}

void show_ports(const adapter::Ports& ports) {
    EFI_GUID kind = EFI_SERIAL_IO_PROTOCOL_GUID;
    EFI_HANDLE first = nullptr;
    UINTN size = sizeof first;
    if (call_firmware(firmware().boot->LocateHandle, ByProtocol, &kind, nullptr, &size, &first) == EFI_NOT_FOUND)
        show_port(*new UnusedPort);
    for (const auto& port : ports) {
        if (port) show_port(*port);
    }
}

}
