#include "production/files.h"
#include "production/codes.h"
#include "production/console.h"
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

using namespace production;

namespace {

constexpr size_t largest_file = 1 << 20;

bool failed(const std::string& name) {
    say("%s: %s\n", name.c_str(), std::strerror(errno));
    return false;
}

// Does the same as read_text_file(), but FILE is open already. NAME is only for messages.
bool read_text(int file, const std::string& name, std::string& text) {
    if (file < 0) return failed(name);

    text.clear();
    char piece[4096];
    while (const ssize_t got = read(file, piece, sizeof piece)) {
        if (got < 0) return failed(name);
        text.append(piece, static_cast<size_t>(got));
        errno = EFBIG;
        if (text.size() > largest_file) return failed(name);
    }
    text = shell::decoded(text);
    return true;
}

// Writes the range over the old text of the file, and fills the rest of the old text with line breaks. A disk stores a
// sector of 512 bytes completely or not at all. So if the power fails, a file without comments has the old range or the
// new one. A longer file can be damaged once, but it never gives used addresses again.
bool tcl_al_write_fmac(const fmac_range_t& range, int file) {
    std::string text = formats::mac_range_text(range);
    const auto length = static_cast<off_t>(text.size());
    const off_t old_length = lseek(file, 0, SEEK_END);
    text.resize(static_cast<size_t>(std::max(length, old_length)), '\n');
    if (old_length < 0 || lseek(file, 0, SEEK_SET) != 0 || write(file, text.data(), text.size()) != std::ssize(text) ||
        fsync(file) != 0)
        return false;
    [[maybe_unused]] const int ignored = ftruncate(file, length); // the line breaks after the range do no harm
    return true;
}

int refuse(int code, const char* reason) {
    warn("\nWarning (-fmac): %s\n", reason);
    return code;
}

}

production::descriptor::~descriptor() {
    if (number >= 0) close(number);
}

production::descriptor production::lock(const std::string& path, int mode) {
    const int opened = open(path.c_str(), mode | O_CLOEXEC);
    if (opened < 0 || flock(opened, LOCK_EX | LOCK_NB) == 0) return descriptor(opened);
    if (errno == EWOULDBLOCK) say("Waiting for another run that uses the same files ...\n");
    if (flock(opened, LOCK_EX) == 0) return descriptor(opened);
    close(opened);
    return descriptor(-1);
}

bool production::read_text_file(const std::string& name, std::string& text) {
    return read_text(descriptor(open(name.c_str(), O_RDONLY | O_CLOEXEC)), name, text);
}

int production::take_addresses(const std::string& name, uint32_t count, std::string& first) {
    // On some network drives, only a file that is open for writing can be locked.
    const descriptor file = lock(name, O_RDWR);
    std::string text;
    std::optional<fmac_range_t> range = read_text(file, name, text) ? tcl_al_read_fmac(text) : std::nullopt;
    if (!range) return refuse(code::bad_range_file, "File not found, improper format, or not writable.");
    if (tcl_al_get_fmac(*range, count, first) != 0) {
        say("%s\n", "tcl_al_get_fmac");
        return refuse(code::range_used_up, "File runs out of MAC addresses.");
    }
    if (!formats::is_station_mac(first)) return refuse(code::mac_input, "File has addresses of a group, or zeros.");
    if (tcl_al_write_fmac(*range, file)) return 0;
    failed(name);
    return refuse(code::range_not_updated, "File cannot be updated.");
}
