#include "production/files.h"
#include "production/codes.h"
#include "production/console.h"
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace production;

namespace {

constexpr size_t largest_file = 1 << 20;

bool failed(const std::string& name) {
    say("%s: %s\n", name.c_str(), std::strerror(errno));
    return false;
}

// Gives the new file the owner and the group of the old one, so that the same people can write it. Only root may change
// the owner. Other users can still keep the group.
void keep_owner(int file, const struct stat& old) {
    if (fchown(file, old.st_uid, old.st_gid) == 0) return;
    [[maybe_unused]] const int ignored = fchown(file, static_cast<uid_t>(-1), old.st_gid);
}

// The name under which the new text of the range file is written, before it replaces the old one.
std::string draft_of(const std::string& path) { return path + ".new"; }

bool is_missing(const std::string& path) {
    struct stat file;
    return lstat(path.c_str(), &file) != 0 && errno == ENOENT;
}

// In the UEFI shell, the old file is deleted before the new one gets its name. If the power fails in between, only the
// new file is left. It is complete, so it becomes the range file.
void restore(const std::filesystem::path& path) {
    const descriptor folder = lock_folder(path.has_parent_path() ? path.parent_path() : ".");
    if (folder < 0 || !is_missing(path)) return;
    const std::string draft = draft_of(path);
    if (rename(draft.c_str(), path.c_str()) == 0)
        say("%s was missing after an interrupted run. %s has taken its place.\n", path.c_str(), draft.c_str());
}

// Writes the range file. If the power fails meanwhile, the next run finds either the old text or the new one.
bool tcl_al_write_fmac(const fmac_range_t& range, const std::string& path, int folder) {
    struct stat old;
    if (access(path.c_str(), W_OK) != 0 || stat(path.c_str(), &old) != 0) return failed(path);
    if (old.st_nlink > 1) {
        say("%s has a second name (a hard link), which would keep the old addresses. Use a symbolic link instead.\n",
            path.c_str());
        return false;
    }

    const std::string text = formats::mac_range_text(range), draft = draft_of(path);
    unlink(draft.c_str()); // left by a run that was interrupted
    const descriptor file(open(draft.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (file >= 0) keep_owner(file, old);
    const bool written = file >= 0 && fchmod(file, old.st_mode & 0777) == 0 &&
                         write(file, text.data(), text.size()) == std::ssize(text) && fsync(file) == 0;
    if (written && rename(draft.c_str(), path.c_str()) == 0) return fsync(folder) == 0 || failed(path);

    failed(draft);
    if (!is_missing(path)) unlink(draft.c_str()); // otherwise restore() needs it
    return false;
}

int refuse(int code, const char* reason) {
    warn("\nWarning (-fmac): %s\n", reason);
    return code;
}

}

production::descriptor::~descriptor() {
    if (number >= 0) close(number);
}

production::descriptor production::lock_folder(const std::string& path) {
    const int folder = open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0 || flock(folder, LOCK_EX | LOCK_NB) == 0) return descriptor(folder);
    if (errno == EWOULDBLOCK) say("Waiting for another run that uses the same folder ...\n");
    if (flock(folder, LOCK_EX) == 0) return descriptor(folder);
    close(folder);
    return descriptor(-1);
}

bool production::read_text_file(const std::string& name, std::string& text) {
    const descriptor file(open(name.c_str(), O_RDONLY | O_CLOEXEC));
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

int production::take_addresses(const std::string& name, uint32_t count, std::string& first) {
    constexpr char unusable[] = "File not found, improper format, or not writable.";

    if (is_missing(name)) restore(name);

    // If NAME is a symbolic link, the file that it leads to must be updated. The file's folder is locked, and not the
    // file, because the file is replaced.
    std::error_code error;
    const std::filesystem::path path = std::filesystem::canonical(name, error);
    if (error) return refuse(code::bad_range_file, unusable);
    const descriptor folder = lock_folder(path.parent_path());

    std::string text;
    std::optional<fmac_range_t> range = read_text_file(path, text) ? tcl_al_read_fmac(text) : std::nullopt;
    if (!range) return refuse(code::bad_range_file, unusable);
    if (tcl_al_get_fmac(*range, count, first) != 0) {
        say("%s\n", "tcl_al_get_fmac");
        return refuse(code::range_used_up, "File runs out of MAC addresses.");
    }
    if (!formats::is_station_mac(first)) return refuse(code::mac_input, "File has addresses of a group, or zeros.");
    if (folder >= 0 && tcl_al_write_fmac(*range, path, folder)) return 0;
    return refuse(code::range_not_updated, "File cannot be updated.");
}
