// Answers the program's system calls: those of Linux, and those of calls.h.
#include "uefi/calls.h"
#include "uefi/loader/clock.h"
#include "uefi/loader/console.h"
#include "uefi/loader/ctrl_c.h"
#include "uefi/loader/files.h"
#include "uefi/loader/loader.h"
#include "uefi/loader/memory.h"
#include "uefi/loader/pci.h"
#include "uefi/loader/ports.h"
#include "uefi/loader/processor.h"
#include <cpuid.h>
#include <csignal>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/uio.h>

namespace uefi {

namespace {

struct Call { // enter.S puts it onto the stack
    uint64_t number, a, b, c, d, e, f;
};

int64_t write(uint64_t file, const char* text, uint64_t size) {
    return file == 1 || file == 2 ? write_console(file, text, size) : files::write(file, text, size);
}

int64_t write_pieces(uint64_t file, const iovec* pieces, uint64_t count) {
    int64_t written = 0;
    for (uint64_t i = 0; i < count; ++i) {
        const uint64_t size = pieces[i].iov_len;
        const int64_t result = write(file, at<char>(reinterpret_cast<uint64_t>(pieces[i].iov_base), size), size);
        if (result < 0) return written > 0 ? written : result;
        written += result;
    }
    return written;
}

files::Path path(uint64_t folder, uint64_t text) { // The folder's number has 32 bits.
    return {static_cast<uint64_t>(static_cast<int>(folder)), text_at(text)};
}

files::Path path(uint64_t text) { return {files::Path::current_folder, text_at(text)}; }

int64_t state_at(const files::Path& path, struct stat& state) { // An empty path means the folder itself.
    return *path.text ? files::state(path, state) : files::state(path.folder, state);
}

int64_t access(const files::Path& path, uint64_t mode) {
    struct stat state;
    return mode & W_OK ? files::check_change(path) : files::state(path, state);
}

int64_t set_time(const files::Path& path, const timespec* times) { // the last access, and the last change
    const bool is_now = !times || times[1].tv_nsec == UTIME_NOW;
    return files::set_time(path, is_now ? get_date() : times[1].tv_sec);
}

int64_t control(uint64_t file, uint64_t command) {
    switch (command) {
    case F_GETFL: return files::flags(file);
    case F_GETFD:
    case F_SETFD:
    case F_SETFL:
    case F_SETLK:
    case F_SETLKW: return 0; // there are no other programs
    default: return -EINVAL;
    }
}

int64_t map(uint64_t address, uint64_t size, uint64_t flags, uint64_t file) {
    if (!(flags & MAP_ANONYMOUS)) return files::map(file, size);
    if (address != 0 && (flags & (MAP_FIXED | MAP_FIXED_NOREPLACE))) return -EINVAL;
    return add_memory(size);
}

int64_t discard(uint64_t address, uint64_t size, uint64_t advice) {
    if (advice == MADV_DONTNEED) __builtin_memset(at<char>(address, size), 0, size);
    return 0;
}

int64_t set_register(uint64_t which, uint64_t value) {
    constexpr uint64_t set_fs = 0x1002;
    if (which != set_fs) return -EINVAL;
    set_thread_data(value);
    return 0;
}

// Fills BYTES with random numbers from the processor. Returns -ENOSYS if the processor is too old to have them.
int64_t get_random(uint8_t* bytes, uint64_t size) {
    uint32_t a, b, c = 0, d;
    __get_cpuid(1, &a, &b, &c, &d);
    if (!(c & bit_RDRND)) return -ENOSYS;
    for (uint64_t i = 0; i < size; ++i) {
        uint32_t random = 0;
        bool ready = false; // it can take the processor some attempts
        for (int attempts = 0; attempts < 10 && !ready; ++attempts)
            asm volatile("rdrand %0\n setc %1" : "=r"(random), "=r"(ready));
        if (!ready) return -EAGAIN;
        bytes[i] = static_cast<uint8_t>(random);
    }
    return static_cast<int64_t>(size);
}

int64_t set_colours(int attribute) {
    SIMPLE_TEXT_OUTPUT_INTERFACE* const screen = firmware.table->ConOut;
    const int64_t old = screen->Mode->Attribute;
    if (attribute >= 0) screen->SetAttribute(screen, static_cast<UINTN>(attribute));
    return old;
}

int64_t find_width() {
    SIMPLE_TEXT_OUTPUT_INTERFACE* const screen = firmware.table->ConOut;
    UINTN columns = 80, rows = 25;
    screen->QueryMode(screen, static_cast<UINTN>(screen->Mode->Mode), &columns, &rows);
    return static_cast<int64_t>(columns);
}

int64_t refuse(uint64_t number) {
    print("The loader doesn't know the system call ");
    print_number(number);
    print(".\n");
    return -ENOSYS;
}

int64_t answer_linux(const Call& call) {
    const auto [number, a, b, c, d, e, f] = call;
    switch (number) {
    // Files
    case SYS_openat: return files::open(path(a, b), static_cast<int>(c));
    case SYS_close: return files::close(a);
    case SYS_read: return files::read(a, at<char>(b, c), c);
    case SYS_write: return write(a, at<char>(b, c), c);
    case SYS_writev: return write_pieces(a, at<iovec>(b, c), c);
    case SYS_lseek: return files::seek(a, static_cast<int64_t>(b), static_cast<int>(c));
    case SYS_fcntl: return control(a, b);
    case SYS_ftruncate: return files::resize(a, b, false);
    case SYS_fallocate: return files::resize(a, c + d, true);
    case SYS_fsync: return files::flush(a);
    case SYS_stat:
    case SYS_lstat: return files::state(path(a), *at<struct stat>(b));
    case SYS_fstat: return files::state(a, *at<struct stat>(b));
    case SYS_newfstatat: return state_at(path(a, b), *at<struct stat>(c));
    case SYS_access: return access(path(a), b);
    case SYS_faccessat: return access(path(a, b), c);
    case SYS_utimensat: return set_time(path(a, b), c ? at<timespec>(c, 2) : nullptr);
    case SYS_getdents64: return files::list(a, at<char>(b, c), c);
    case SYS_rename: return files::rename(path(a), path(b));
    case SYS_unlink: return files::remove(path(a), false);
    case SYS_unlinkat: return files::remove(path(a, b), c & AT_REMOVEDIR);
    case SYS_rmdir: return files::remove(path(a), true);
    case SYS_mkdir: return files::create_folder(path(a));
    case SYS_chdir: return files::change_folder(path(a));
    case SYS_getcwd: return files::current_folder(at<char>(a, b), b);
    case SYS_readlink:
    case SYS_readlinkat: return -EINVAL; // there are no symbolic links
    case SYS_flock:                      // and no other programs, owners or permissions
    case SYS_chmod:
    case SYS_chown:
    case SYS_fchmod:
    case SYS_fchown:
    case SYS_umask: return 0;

    // Memory
    case SYS_brk: return move_heap_end(a);
    case SYS_mmap: return map(a, b, d, e);
    case SYS_munmap: return files::unmap(a), free_memory(a, b);
    case SYS_msync: return files::save(a, b);
    case SYS_mremap: return -ENOMEM; // the C library copies the memory instead
    case SYS_madvise: return discard(a, b, c);
    case SYS_getrandom: return get_random(at<uint8_t>(a, b), b);
    case SYS_mprotect: return 0;

    // Time
    case SYS_time: return get_date();
    case SYS_clock_gettime: return get_time(a, *at<timespec>(b));
    case SYS_clock_nanosleep: return b & TIMER_ABSTIME ? -EINVAL : wait(*at<timespec>(c));
    case SYS_nanosleep: return wait(*at<timespec>(a));

    // The process
    case SYS_arch_prctl: return set_register(a, b);
    case SYS_getpid:
    case SYS_gettid:
    case SYS_set_tid_address: return 1;
    case SYS_getuid:
    case SYS_geteuid:
    case SYS_getgid:
    case SYS_getegid:
    case SYS_futex: // there are no other threads
    case SYS_rt_sigaction:
    case SYS_rt_sigprocmask: return 0;
    case SYS_exit:
    case SYS_exit_group: end_program(static_cast<int>(a));
    case SYS_tgkill:
        end_program(128 + static_cast<int>(c)); // abort()

    // The C library can do without these system calls.
    case SYS_connect:
    case SYS_getsockname:
    case SYS_ioctl:
    case SYS_pipe2:
    case SYS_prlimit64:
    case SYS_rseq:
    case SYS_sendfile:
    case SYS_set_robust_list:
    case SYS_socket:
    case SYS_symlink:
    case SYS_sysinfo:
    case SYS_uname: return -ENOSYS;

    default: return refuse(number);
    }
}

int64_t answer_own(const Call& request) {
    const auto [number, a, b, c, d, e, f] = request;
    SIMPLE_TEXT_OUTPUT_INTERFACE* const screen = firmware.table->ConOut;
    switch (static_cast<call>(number)) {
    case call::list_functions: return pci::list_functions(at<platform::Location>(a, b), b);
    case call::access_config: return pci::access_config(*at<PciAccess>(a));
    case call::access_bar: return pci::access_bar(*at<PciAccess>(a));
    case call::access_memory: return pci::access_memory(*at<PciAccess>(a));
    case call::free_functions: return pci::free_functions(at<const platform::Location>(a, b), b);
    case call::allocate_dma: return pci::allocate_dma(*at<DmaMemory>(a));

    case call::read_key: return read_key(*at<Key>(a), static_cast<int>(b));
    case call::set_colours: return set_colours(static_cast<int>(a));
    case call::clear_screen: return error_code(screen->ClearScreen(screen));
    case call::move_cursor: return error_code(screen->SetCursorPosition(screen, b, a));
    case call::find_cursor: return int64_t{screen->Mode->CursorRow} << 16 | screen->Mode->CursorColumn;
    case call::show_cursor: return error_code(screen->EnableCursor(screen, a != 0));
    case call::find_width: return find_width();
    case call::has_screen: return !is_redirected(1);
    case call::has_keyboard: return !is_redirected(0);

    case call::count_ports: return ports::count();
    case call::port_speed: return ports::speed(a);
    case call::write_port: return ports::write(a, at<uint8_t>(b, c), c);
    case call::read_port: return ports::read(a, at<uint8_t>(b, c), c);

    case call::run_line: return run_line(text_at(a));
    case call::catch_ctrl_c: return set_ctrl_c_handler(a);

    case call::find_firmware: return reinterpret_cast<int64_t>(&firmware);
    case call::stay: stay();
    }
    return refuse(number);
}

}

}

extern "C" int64_t answer(const uefi::Call& call) {
    uefi::look_for_ctrl_c();
    const bool is_own = call.number >= static_cast<uint64_t>(uefi::call::list_functions);
    const int64_t result = is_own ? uefi::answer_own(call) : uefi::answer_linux(call);
    if (is_driver) { // At level 0, wrong thread data would cause no page fault.
        asm volatile("cli");
        uefi::restore_thread_data();
    }
    return result;
}
