#include "uefi/host/firmware.h"
#include "platform/interrupt.h"
#include "uefi/calls.h"
#include <algorithm>

// The loader makes the tool continue here when Ctrl-C is pressed, at any instruction. The interrupted instruction's
// address is on the stack, below the 128 bytes that may still belong to the interrupted function. So this code has to
// restore every register.
extern "C" void continue_after_ctrl_c();
asm(R"(
continue_after_ctrl_c:
    pushfq
    push %rax
    push %rcx
    push %rdx
    push %rsi
    push %rdi
    push %r8
    push %r9
    push %r10
    push %r11
    push %rbp
    mov %rsp, %rbp
    sub $512, %rsp
    and $-64, %rsp
    fxsave64 (%rsp)
    cld
    call note_ctrl_c
    fxrstor64 (%rsp)
    mov %rbp, %rsp
    pop %rbp
    pop %r11
    pop %r10
    pop %r9
    pop %r8
    pop %rdi
    pop %rsi
    pop %rdx
    pop %rcx
    pop %rax
    popfq
    ret $128
)");
extern "C" void note_ctrl_c() { platform::interrupt(); }

namespace platform {

namespace {

// Returns LINE with the paths that the shell knows. For the tool, a complete path is /FS0:/FOLDER/FILE, but for the
// shell, it is FS0:\FOLDER\FILE. A path ends at the next space, or at the next quote if a quote is before it. After
// `cd FS1:/`, Tcl puts the new disk behind the old one, as in /FS0:/FS1:/FILE. Then only the last disk counts.
std::string with_paths_of_shell(std::string line) {
    for (size_t start = 0; (start = line.find('/', start)) != line.npos; ++start) {
        const char before = start == 0 ? ' ' : line[start - 1];
        const size_t length = std::min(line.find(before, start), line.size()) - start;
        std::string path = line.substr(start, length);
        if ((before != ' ' && before != '"') || !path.substr(0, path.find('/', 1)).ends_with(':')) continue;
        path.erase(0, path.rfind('/', path.rfind(':')) + 1);
        std::ranges::replace(path, '/', '\\');
        line.replace(start, length, path);
    }
    return line;
}

// Returns WORD as one argument of a command of the shell.
std::string quoted(const std::string& word) {
    std::string text = "\"";
    for (const char character : word) {
        if (std::string_view("\"^%").find(character) != std::string_view::npos) text += '^';
        text += character;
    }
    return text + "\"";
}

}

void Firmware::catch_ctrl_c() { uefi::ask(uefi::call::catch_ctrl_c, continue_after_ctrl_c); }

bool Firmware::run_line(const std::string& line) {
    return uefi::ask(uefi::call::run_line, with_paths_of_shell(line).c_str()) == 0;
}

std::string Firmware::run_program(std::span<const std::string> words, const std::string& log) {
    std::string line;
    for (const std::string& word : words) line += quoted(word) + " ";
    return run_line(line + ">a " + quoted(log)) ? "" : words[0] + " failed: see " + log;
}

}
