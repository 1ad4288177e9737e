// Puts the program into memory, gives it its arguments and its environment, and runs it.
#include "uefi/loader/clock.h"
#include "uefi/loader/console.h"
#include "uefi/loader/ctrl_c.h"
#include "uefi/loader/drivers.h"
#include "uefi/loader/files.h"
#include "uefi/loader/loader.h"
#include "uefi/loader/memory.h"
#include "uefi/loader/pci.h"
#include "uefi/loader/ports.h"
#include "uefi/loader/processor.h"
#include "uefi/loader/text.h"
#include <algorithm>
#include <elf.h>

extern "C" {
bool is_driver = false;
[[gnu::visibility("hidden")]] extern const uint8_t program_file[];
int start_program(uint64_t entry, uint64_t stack);
}

namespace uefi {

Firmware firmware;
uint64_t program;

namespace {

constexpr uint64_t stack_size = 8 << 20, arguments_size = 256 << 10;

bool stays = false; // whether the driver stays in memory

struct Words {
    CHAR16** first = nullptr;
    UINTN count = 0;
};

// Returns the words of the command line. The shell has already split it.
Words find_words() {
    const auto* const found =
        find_interface<EFI_SHELL_PARAMETERS_PROTOCOL>(firmware.image, EFI_SHELL_PARAMETERS_PROTOCOL_GUID);
    if (found && firmware.shell) find_redirections(*found);
    print("ConOut: Initialize TDWX-MT\n");
    if (found) {
        print("ConOut: Using shell 2.0 interface\n");
        return {found->Argv, found->Argc};
    }
    print("ConOut: Use shell 1.0 interface\n");
    const auto* const old = find_interface<EFI_SHELL_INTERFACE>(firmware.image, SHELL_INTERFACE_PROTOCOL_GUID);
    return old ? Words{old->Argv, old->Argc} : Words{};
}

// Puts the program into memory. Returns the address at which it starts, or 0 if there is not enough memory.
uint64_t load_program() {
    const auto& file = *reinterpret_cast<const Elf64_Ehdr*>(program_file);
    const std::span parts(reinterpret_cast<const Elf64_Phdr*>(program_file + file.e_phoff), file.e_phnum);
    uint64_t size = 0;
    for (const Elf64_Phdr& part : parts) {
        if (part.p_type == PT_LOAD) size = part.p_vaddr + part.p_memsz;
    }
    const int64_t memory = add_memory(size);
    if (memory == -ENOMEM) return 0;
    program = static_cast<uint64_t>(memory);
    for (const Elf64_Phdr& part : parts) {
        if (part.p_type == PT_LOAD)
            __builtin_memcpy(at<uint8_t>(program + part.p_vaddr, part.p_filesz), program_file + part.p_offset,
                             part.p_filesz);
    }
    return program + file.e_entry;
}

// Writes what Linux writes to the start of a program's stack: the number of arguments, the arguments, the environment,
// and some facts about the program.
class Arguments {
public:
    explicit Arguments(char* memory)
        : next(reinterpret_cast<uint64_t*>(memory)), text(memory + arguments_size / 4), end(memory + arguments_size) {}

    void add(uint64_t value) { *next++ = value; }
    void add_text(const char* from) {
        add(reinterpret_cast<uint64_t>(text));
        while ((*text++ = *from++)) {}
    }
    void add_text(const CHAR16* first, const CHAR16* equals = nullptr) {
        size_t length = 2;
        for (const CHAR16* from : {first, equals}) {
            while (from && *from++) ++length;
        }
        if (text + length * longest_utf8 > end) return; // a variable of the shell that is far too long
        add(reinterpret_cast<uint64_t>(text));
        while (*first) text = write_utf8(text, *first++);
        if (equals) *text++ = '=';
        while (equals && *equals) text = write_utf8(text, *equals++);
        *text++ = 0;
    }

private:
    uint64_t* next;
    char* text;
    char* end;
};

void write_arguments(Arguments arguments, Words words) {
    arguments.add(words.count);
    for (const CHAR16* const word : std::span(words.first, words.count)) arguments.add_text(word);
    arguments.add(0);

    arguments.add_text("LC_ALL=C.UTF-8");
    arguments.add_text("PATH=");    // Tcl needs this variable before it can report an unknown command.
    arguments.add_text("TMPDIR=."); // for temporary files, because there is no folder /tmp
    arguments.add_text("TZ=UTC0");  // Without it, the C library looks for a file each time, and Tcl reports an error.
    for (const CHAR16* name = firmware.shell ? firmware.shell->GetEnv(nullptr) : nullptr; name && *name;) {
        arguments.add_text(name, firmware.shell->GetEnv(name));
        while (*name++) {}
    }
    arguments.add(0);

    const auto& file = *reinterpret_cast<const Elf64_Ehdr*>(program_file);
    const uint64_t facts[] = {AT_PHDR,   program + file.e_phoff,
                              AT_PHENT,  file.e_phentsize,
                              AT_PHNUM,  file.e_phnum,
                              AT_PAGESZ, page_size,
                              AT_ENTRY,  program + file.e_entry,
                              AT_RANDOM, program,
                              AT_SECURE, 0,
                              AT_NULL,   0};
    for (const uint64_t fact : facts) arguments.add(fact);
}

// Runs the program until it ends. Returns its exit code.
EFI_STATUS run() {
    const Words words = is_driver ? Words{} : find_words();
    if (!is_driver && words.count == 0) {
        print("Not run: this program needs the UEFI shell.\n");
        return EFI_UNSUPPORTED;
    }
    const uint64_t entry = load_program();
    const int64_t stack = add_memory(stack_size);
    if (entry == 0 || stack == -ENOMEM) return EFI_OUT_OF_RESOURCES;

    const uint64_t arguments = static_cast<uint64_t>(stack) + stack_size - arguments_size;
    write_arguments(Arguments(reinterpret_cast<char*>(arguments)), words);
    start_clock();
    if (!is_driver) watch_ctrl_c();
    return static_cast<uint32_t>(start_program(entry, arguments));
}

}

int64_t error_code(EFI_STATUS status) {
    switch (status) {
    case EFI_SUCCESS: return 0;
    case EFI_NOT_FOUND: return -ENOENT;
    case EFI_WRITE_PROTECTED: return -EROFS;
    case EFI_ACCESS_DENIED: return -EACCES;
    case EFI_VOLUME_FULL: return -ENOSPC;
    case EFI_NO_MEDIA:
    case EFI_MEDIA_CHANGED: return -ENODEV;
    case EFI_OUT_OF_RESOURCES: return -ENOMEM;
    case EFI_INVALID_PARAMETER:
    case EFI_UNSUPPORTED: return -EINVAL;
    default: return -EIO;
    }
}

void stay() {
    stays = true;
    end_program(0);
}

int64_t run_line(const char* line) {
    static CHAR16 text[2048];
    if (!firmware.shell) return -ENOSYS;
    if (!read_utf8(line, text)) return -E2BIG;
    const CHAR16* first = text;
    while (*first == ' ') ++first;
    if (*first == 0) return 0; // The firmware would start a shell that waits for keys.
    // If the line starts a program that uses the computer's other processors, they begin with this processor's DS and
    // ES. With the segments of the loader's program, they would crash.
    uint16_t segment;
    asm volatile("mov %%ss, %0\n mov %0, %%ds\n mov %0, %%es" : "=r"(segment));
    EFI_STATUS result = EFI_SUCCESS;
    const EFI_STATUS status = firmware.shell->Execute(&firmware.image, text, nullptr, &result);
    return status == EFI_SUCCESS ? static_cast<int64_t>(result) : error_code(status);
}

}

extern "C" EFI_STATUS EFIAPI efi_main(EFI_HANDLE image, EFI_SYSTEM_TABLE* table) {
    using namespace uefi;
    firmware = {.image = image, .table = table, .boot = table->BootServices};
    EFI_GUID kind = EFI_SHELL_PROTOCOL_GUID;
    firmware.boot->LocateProtocol(&kind, nullptr, reinterpret_cast<void**>(&firmware.shell));
    is_driver = find_interface<EFI_LOADED_IMAGE>(image, EFI_LOADED_IMAGE_PROTOCOL_GUID)->ImageCodeType != EfiLoaderCode;

    if (!open_memory()) return EFI_OUT_OF_RESOURCES;
    enter_program_mode();
    const EFI_STATUS result = run();
    leave_program_mode();
    if (stays) return EFI_SUCCESS;

    stop_watching_ctrl_c();
    files::close_all();
    pci::close();
    ports::close();
    return_devices();
    close_memory();
    return is_driver ? EFI_ABORTED : result; // so that the shell reports a driver that doesn't stay
}
