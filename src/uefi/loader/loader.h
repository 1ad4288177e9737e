// The loader is an EFI program that contains a program for Linux. It puts this program into memory, and answers its
// system calls with functions of the firmware. Every file of the loader offers one part of this.
#pragma once
#include "uefi/calls.h"
#include "uefi/firmware.h"
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

struct stat;
struct timespec;

extern "C" bool is_driver; // The loader contains a driver, not the tool. See start.cpp for the differences.

namespace uefi {

extern Firmware firmware;

// Returns the interface of this kind that HANDLE has, or null if there is none.
template <class Interface> Interface* find_interface(EFI_HANDLE handle, EFI_GUID kind) {
    void* found = nullptr;
    return firmware.boot->HandleProtocol(handle, &kind, &found) == EFI_SUCCESS ? static_cast<Interface*>(found)
                                                                               : nullptr;
}

int64_t error_code(EFI_STATUS status); // returns 0, or the negative error code of Linux

// memory.cpp: the program's memory. It has addresses of its own, so the loader can use the program's pointers, but the
// firmware can't: some of its drivers take every pointer for a physical address.
constexpr uint64_t page_size = 4096;
bool open_memory();  // must be called first
void close_memory(); // frees all memory of the program
// Returns the address of new memory, which is filled with zeros, or a negative error code.
int64_t add_memory(uint64_t size);
int64_t add_memory(uint64_t size, uint64_t physical); // the same, for memory that the firmware has allocated
int64_t free_memory(uint64_t address, uint64_t size);
int64_t move_heap_end(uint64_t address); // as the system call brk: returns the heap's end
void forbid_memory(bool forbidden);      // If it is forbidden, the program's next instruction causes a page fault.
// Returns what the program means by ADDRESS. If this isn't memory of the program, ends the program as after a crash.
void* check_memory(uint64_t address, uint64_t size);
template <class T> T* at(uint64_t address, uint64_t count = 1) {
    return static_cast<T*>(check_memory(address, count * sizeof(T)));
}
const char* text_at(uint64_t address); // the same, for a text that ends with a zero

// processor.cpp: the processor's registers.
void enter_program_mode(); // lets the processor run a program at privilege level 3, and handle its system calls
void leave_program_mode(); // restores what the firmware had
void set_thread_data(uint64_t address);

// What the processor and enter.S put onto the stack at an exception of the program.
struct Fault {
    uint64_t r11, r10, r9, r8, rdi, rsi, rdx, rcx, rax;
    uint64_t kind, code;
    uint64_t instruction, code_segment, flags, stack, stack_segment;
};

// files.cpp: files, as the system calls of Linux see them. The functions return a negative error code if they fail.
namespace files {

struct Path {
    static constexpr uint64_t current_folder = static_cast<uint64_t>(-100); // AT_FDCWD of Linux

    uint64_t folder; // the number of an open file: a relative path begins in this folder
    const char* text;
};

int64_t open(const Path& path, int flags);
int64_t close(uint64_t file);
int64_t flags(uint64_t file); // returns those of open()
int64_t read(uint64_t file, char* bytes, uint64_t size);
int64_t write(uint64_t file, const char* bytes, uint64_t size);
int64_t seek(uint64_t file, int64_t offset, int from);
int64_t flush(uint64_t file);
int64_t resize(uint64_t file, uint64_t size, bool only_grows);
int64_t state(uint64_t file, struct stat& state);
int64_t state(const Path& path, struct stat& state);
int64_t check_change(const Path& path);           // returns 0 if the file or folder can be changed
int64_t set_time(const Path& path, int64_t time); // of the last change, in seconds since 1970
int64_t list(uint64_t folder, char* entries, uint64_t size);
int64_t rename(const Path& path, const Path& new_path);
int64_t remove(const Path& path, bool folder);
int64_t create_folder(const Path& path);
int64_t change_folder(const Path& path);
int64_t current_folder(char* text, uint64_t size);
void close_all();

// Puts the content of a file into new memory. Changes of this memory reach the file only by save().
int64_t map(uint64_t file, uint64_t size);
int64_t save(uint64_t address, uint64_t size);
void unmap(uint64_t address);

}

// faults.cpp: crashes of the program, and its handler of Ctrl-C.
[[noreturn]] void check_failed(uint64_t address); // A system call got this address, which has no memory.
int64_t handle_ctrl_c(uint64_t handler);

// console.cpp: the console, and Ctrl-C.
void find_redirections(const EFI_SHELL_PARAMETERS_PROTOCOL& parameters);
int64_t write_console(uint64_t file, const char* text, uint64_t size); // FILE is 1 or 2
void print(std::string_view text);                                     // writes the loader's own messages
void print_number(uint64_t number);
int64_t read_key(Key* key, int64_t milliseconds);
int64_t set_colours(int64_t attribute);
int64_t clear_screen();
int64_t move_cursor(uint64_t row, uint64_t column);
int64_t find_cursor();
int64_t find_width();
int64_t show_cursor(bool shown);
int64_t has_screen();
int64_t has_keyboard();
void watch_ctrl_c();
void stop_watching_ctrl_c();
bool ctrl_c_pressed(); // whether Ctrl-C was pressed, and the program hasn't been told yet
bool take_ctrl_c();    // the same, and from now on, the program has been told

// drivers.cpp: the firmware's own drivers.
std::span<EFI_HANDLE>
find_handles(EFI_GUID kind); // returns all handles with such an interface. Free them with FreePool
// Disconnects the device from the driver that uses this interface of it, and prints MESSAGE before. Returns false if
// the driver doesn't release the device.
bool take_device(EFI_HANDLE device, EFI_GUID kind, std::string_view message);
void return_devices(); // lets the firmware connect its drivers again

// pci.cpp and ports.cpp: the calls with these names in calls.h
namespace pci {

int64_t list(platform::Location* places, uint64_t most);
int64_t access_config(PciAccess& access);
int64_t access_bar(PciAccess& access);
int64_t access_memory(PciAccess& access);
int64_t free_functions(const platform::Location* places, uint64_t count);
int64_t allocate_dma(DmaMemory& memory);
void close();

}

namespace ports {

int64_t count();
int64_t speed(uint64_t port);
int64_t write(uint64_t port, const uint8_t* bytes, uint64_t size);
int64_t read(uint64_t port, uint8_t* bytes, uint64_t size);
void close();

}

// start.cpp
int64_t run_line(const char* line);
[[noreturn]] void stay();
extern uint64_t program; // the program's first address

// time.cpp
void start_clock();
int64_t get_date(); // seconds since 1970
int64_t get_time(uint64_t clock, timespec* time);
int64_t wait(const timespec* time);    // returns -EINTR when Ctrl-C is pressed
int64_t seconds(const EFI_TIME& date); // since 1970
EFI_TIME date(int64_t seconds);

}

// enter.S
extern "C" {
extern const uint8_t program_file[];
int start_program(uint64_t entry, uint64_t stack);
[[noreturn]] void end_program(int code);
}
