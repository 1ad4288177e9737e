// Files, by means of the firmware's file systems. The firmware gets only the loader's own buffer: some of its drivers
// take every pointer for a physical address.
#include "uefi/loader/files.h"
#include "uefi/loader/clock.h"
#include "uefi/loader/loader.h"
#include "uefi/loader/memory.h"
#include "uefi/loader/places.h"
#include "uefi/loader/text.h"
#include <algorithm>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

namespace uefi::files {

namespace {

struct File {
    EFI_FILE_HANDLE handle; // null if this entry is free
    int flags;              // of open()
    Place place;
    uint64_t memory, size; // where the file's content is mapped; 0 if it isn't
    int64_t flushed;       // when write() last flushed the file, in seconds
    bool is_changed;       // whether write() has changed the file since it was last flushed
};

struct Info : EFI_FILE_INFO {
    CHAR16 rest_of_name[512];
};

constexpr uint64_t first_file = 3, most_files = 40; // files 0 to 2 are the console
File files[most_files];
char buffer[64 << 10];
Place current; // the program's folder. The shell's own folder never changes.

File* find(uint64_t file) { return file < most_files && files[file].handle ? &files[file] : nullptr; }

// Returns the open file, or null if it was opened in FORBIDDEN_MODE, which is O_RDONLY or O_WRONLY.
File* find(uint64_t file, int forbidden_mode) {
    File* const found = find(file);
    return found && (found->flags & O_ACCMODE) != forbidden_mode ? found : nullptr;
}

int64_t find_place(const Path& path, Place& place) {
    CHAR16 way[Place::longest];
    if (current.path[0] == 0) current = shell_folder();
    const File* const start = find(path.folder);
    if (!start && path.folder != Path::current_folder) return -EBADF;
    if (*path.text == 0) return -ENOENT;
    place = start ? start->place : current;
    return read_utf8(path.text, way) && place.go(way) ? 0 : -ENAMETOOLONG;
}

EFI_STATUS get_info(EFI_FILE_HANDLE file, Info& info) {
    EFI_GUID kind = EFI_FILE_INFO_ID;
    UINTN size = sizeof info;
    return file->GetInfo(file, &kind, &size, &info);
}

EFI_STATUS set_info(EFI_FILE_HANDLE file, Info& info) {
    EFI_GUID kind = EFI_FILE_INFO_ID;
    info.Size = SIZE_OF_EFI_FILE_INFO + (length(info.FileName) + 1) * sizeof *info.FileName;
    return file->SetInfo(file, &kind, info.Size, &info);
}

bool is_folder(const Info& info) { return info.Attribute & EFI_FILE_DIRECTORY; }

// Opens the file for changes of its name or its times. Returns a negative error code if this fails.
int64_t open_to_change(const Path& path, EFI_FILE_HANDLE& file, Info& info) {
    Place place;
    if (const int64_t error = find_place(path, place)) return error;
    EFI_STATUS status = place.open(EFI_FILE_MODE_READ | EFI_FILE_MODE_WRITE, 0, file);
    if (status != EFI_SUCCESS) return error_code(status);
    status = get_info(file, info);
    if (status != EFI_SUCCESS) file->Close(file);
    return error_code(status);
}

// Opens or creates the file at its place, as its flags say.
int64_t open(File& file) {
    constexpr uint64_t read = EFI_FILE_MODE_READ, write = read | EFI_FILE_MODE_WRITE;
    const bool writes = file.flags & (O_WRONLY | O_RDWR | O_CREAT | O_TRUNC), creates = file.flags & O_CREAT;

    EFI_STATUS status = file.place.open(writes ? write : read, 0, file.handle);
    const bool exists = status == EFI_SUCCESS;
    if (status == EFI_NOT_FOUND && creates) status = file.place.open(write | EFI_FILE_MODE_CREATE, 0, file.handle);
    if (status != EFI_SUCCESS) return error_code(status);

    Info info;
    status = get_info(file.handle, info);
    if (status != EFI_SUCCESS) return error_code(status);
    if (exists && creates && (file.flags & O_EXCL)) return -EEXIST;
    if (is_folder(info) && writes) return -EISDIR;
    if (is_folder(info)) file.flags |= O_DIRECTORY;
    if (!is_folder(info) && (file.flags & O_DIRECTORY)) return -ENOTDIR;
    if (info.FileSize == 0 || !(file.flags & O_TRUNC)) return 0;
    info.FileSize = 0;
    return error_code(set_info(file.handle, info));
}

}

int64_t open(const Path& path, int flags) {
    uint64_t number = first_file;
    while (number < most_files && files[number].handle) ++number;
    if (number == most_files) return -EMFILE;

    File& file = files[number];
    file.flags = flags;
    int64_t error = find_place(path, file.place);
    if (error == 0) error = open(file);
    if (error == 0) return static_cast<int64_t>(number);
    close(number);
    return error;
}

int64_t close(uint64_t file) {
    File* const open = find(file);
    if (!open) return file < first_file ? 0 : -EBADF;
    if (open->memory != 0) return 0; // save() still needs it
    // The firmware's Close() reports no errors, but Flush() does.
    const int64_t error = flush(file);
    open->handle->Close(open->handle);
    open->handle = nullptr;
    return error == -ENOENT ? 0 : error; // the file was deleted while it was open
}

void close_all() {
    for (uint64_t file = first_file; file < most_files; ++file) {
        files[file].memory = 0;
        close(file);
    }
}

int64_t flags(uint64_t file) {
    const File* const open = find(file);
    return open ? open->flags : file < first_file ? O_RDWR : -EBADF;
}

int64_t read(uint64_t file, char* bytes, uint64_t size) {
    const File* const open = find(file, O_WRONLY);
    if (!open) return file < first_file ? 0 : -EBADF;
    if (open->flags & O_DIRECTORY) return -EISDIR;
    uint64_t done = 0;
    while (done < size) {
        const UINTN wanted = std::min(size - done, sizeof buffer);
        UINTN part = wanted;
        const EFI_STATUS status = open->handle->Read(open->handle, &part, buffer);
        if (status != EFI_SUCCESS) return done > 0 ? static_cast<int64_t>(done) : error_code(status);
        std::copy_n(buffer, part, bytes + done);
        done += part;
        if (part < wanted) break;
    }
    return static_cast<int64_t>(done);
}

int64_t write(uint64_t file, const char* bytes, uint64_t size) {
    File* const open = find(file, O_RDONLY);
    if (!open) return -EBADF;
    const int64_t position = seek(file, 0, open->flags & O_APPEND ? SEEK_END : SEEK_CUR);
    if (position < 0) return position;
    // If the program writes beyond the end, the gap gets zeros. The firmware would leave old data there.
    if (const int64_t error = resize(file, static_cast<uint64_t>(position), true)) return error;
    open->is_changed = true;
    uint64_t done = 0;
    while (done < size) {
        UINTN part = std::min(size - done, sizeof buffer);
        std::copy_n(bytes + done, part, buffer);
        const EFI_STATUS status = open->handle->Write(open->handle, &part, buffer);
        if (status != EFI_SUCCESS) return done > 0 ? static_cast<int64_t>(done) : error_code(status);
        done += part;
    }
    // If the computer stops, a file that was never flushed is empty. To flush each line of a log would take too long,
    // so a file is flushed at most once a second, and when the program waits for a key.
    if (const int64_t now = get_date(); now != open->flushed) {
        if (const int64_t error = flush(file)) return error;
        open->flushed = now;
    }
    return static_cast<int64_t>(done);
}

int64_t seek(uint64_t file, int64_t offset, int from) {
    const File* const open = find(file);
    if (!open) return file < first_file ? -ESPIPE : -EBADF;
    uint64_t start = 0;
    EFI_STATUS status = EFI_SUCCESS;
    if (from == SEEK_CUR) status = open->handle->GetPosition(open->handle, &start);
    if (from == SEEK_END) {
        Info info;
        status = get_info(open->handle, info);
        start = info.FileSize;
    }
    const int64_t place = static_cast<int64_t>(start) + offset;
    if (place < 0) return -EINVAL;
    if (status == EFI_SUCCESS) status = open->handle->SetPosition(open->handle, static_cast<uint64_t>(place));
    return status == EFI_SUCCESS ? place : error_code(status);
}

int64_t flush(uint64_t file) {
    File* const open = find(file);
    if (!open) return -EBADF;
    open->is_changed = false;
    return (open->flags & O_ACCMODE) == O_RDONLY ? 0 : error_code(open->handle->Flush(open->handle));
}

void flush_all() {
    for (uint64_t file = first_file; file < most_files; ++file) {
        if (files[file].is_changed) flush(file);
    }
}

int64_t resize(uint64_t file, uint64_t size, bool only_grows) {
    const File* const open = find(file, O_RDONLY);
    if (!open) return -EBADF;
    Info info;
    EFI_STATUS status = get_info(open->handle, info);
    if (status != EFI_SUCCESS || (only_grows && size <= info.FileSize)) return error_code(status);
    info.FileSize = size;
    return error_code(set_info(open->handle, info));
}

int64_t state(uint64_t file, struct stat& state) {
    state = {};
    state.st_mode = S_IFCHR | 0666;
    const File* const open = find(file);
    if (!open) return file < first_file ? 0 : -EBADF;

    Info info;
    if (const EFI_STATUS status = get_info(open->handle, info); status != EFI_SUCCESS) return error_code(status);
    state.st_mode =
        (is_folder(info) ? S_IFDIR | 0111u : S_IFREG) | (info.Attribute & EFI_FILE_READ_ONLY ? 0444u : 0666u);
    state.st_nlink = 1;
    state.st_ino = open->place.id(); // By this number, Tcl notices that a file would be copied onto itself.
    state.st_size = static_cast<off_t>(info.FileSize);
    state.st_blksize = sizeof buffer;
    state.st_blocks = static_cast<blkcnt_t>(info.PhysicalSize / 512);
    state.st_mtim.tv_sec = state.st_ctim.tv_sec = seconds(info.ModificationTime);
    state.st_atim.tv_sec = seconds(info.LastAccessTime);
    return 0;
}

int64_t state(const Path& path, struct stat& result) {
    const int64_t file = open(path, O_RDONLY);
    if (file < 0) return file;
    const int64_t error = state(static_cast<uint64_t>(file), result);
    close(static_cast<uint64_t>(file));
    return error;
}

int64_t check_change(const Path& path) {
    EFI_FILE_HANDLE file = nullptr;
    Info info;
    const int64_t error = open_to_change(path, file, info);
    if (error == 0) file->Close(file);
    return error;
}

int64_t set_time(const Path& path, int64_t time) {
    EFI_FILE_HANDLE file = nullptr;
    Info info;
    if (const int64_t error = open_to_change(path, file, info)) return error;
    info.ModificationTime = date(time);
    const EFI_STATUS status = set_info(file, info);
    file->Close(file);
    return error_code(status);
}

int64_t list(uint64_t folder, char* entries, uint64_t size) {
    const File* const open = find(folder);
    if (!open) return -EBADF;
    uint64_t done = 0;
    while (size - done >= sizeof(dirent64)) {
        Info info;
        UINTN got = sizeof info;
        const EFI_STATUS status = open->handle->Read(open->handle, &got, &info);
        if (status != EFI_SUCCESS) return error_code(status);
        if (got == 0) break;

        auto& entry = *reinterpret_cast<dirent64*>(entries + done);
        char* end = entry.d_name;
        for (const CHAR16* name = info.FileName; *name && end + longest_utf8 < std::end(entry.d_name); ++name)
            end = write_utf8(end, *name);
        *end++ = 0;
        entry.d_ino = 1;
        entry.d_off = 0;
        entry.d_type = is_folder(info) ? DT_DIR : DT_REG;
        entry.d_reclen = static_cast<uint16_t>((end - reinterpret_cast<char*>(&entry) + 7) / 8 * 8);
        done += entry.d_reclen;
    }
    return static_cast<int64_t>(done);
}

// The firmware can't replace a file, so a file that already has the new name is deleted first. If the power fails then,
// the renamed file still has its old name.
// Some firmware takes only a name, without a path, so it can't move a file to another folder. The error -EXDEV then
// makes Tcl copy the file.
int64_t rename(const Path& path, const Path& new_path) {
    Place from, to;
    if (const int64_t error = find_place(path, from)) return error;
    if (const int64_t error = find_place(new_path, to)) return error;
    if (!from.is_on_volume_of(to)) return -EXDEV;

    EFI_FILE_HANDLE file = nullptr;
    Info info;
    int64_t error = open_to_change(path, file, info);
    if (error != 0) return error;
    if (from.id() != to.id()) error = remove(new_path, is_folder(info));
    if (error == 0 || error == -ENOENT) {
        const bool moves = !from.shares_folder(to);
        const CHAR16* const new_name = moves ? to.path : to.name();
        std::copy_n(new_name, length(new_name) + 1, info.FileName);
        error = error_code(set_info(file, info));
        if (error != 0 && moves && !is_folder(info)) error = -EXDEV;
    }
    file->Close(file);
    return error;
}

int64_t remove(const Path& path, bool folder) {
    EFI_FILE_HANDLE file = nullptr;
    Info info;
    if (const int64_t error = open_to_change(path, file, info)) return error;
    if (is_folder(info) != folder) {
        file->Close(file);
        return folder ? -ENOTDIR : -EISDIR;
    }
    if (file->Delete(file) == EFI_SUCCESS) return 0; // This also closes the file, even if it fails.
    return folder ? -ENOTEMPTY : -EACCES;
}

int64_t create_folder(const Path& path) {
    Place place;
    if (const int64_t error = find_place(path, place)) return error;
    EFI_FILE_HANDLE file = nullptr;
    EFI_STATUS status = place.open(EFI_FILE_MODE_READ, 0, file);
    const bool exists = status == EFI_SUCCESS;
    constexpr uint64_t mode = EFI_FILE_MODE_READ | EFI_FILE_MODE_WRITE | EFI_FILE_MODE_CREATE;
    if (!exists) status = place.open(mode, EFI_FILE_DIRECTORY, file);
    if (status == EFI_SUCCESS) file->Close(file);
    return exists ? -EEXIST : error_code(status);
}

int64_t change_folder(const Path& path) {
    const int64_t file = open(path, O_RDONLY | O_DIRECTORY);
    if (file < 0) return file;
    current = files[file].place;
    return close(static_cast<uint64_t>(file));
}

int64_t current_folder(char* text, uint64_t size) {
    if (current.path[0] == 0) current = shell_folder();
    return current.write_to(text, size);
}

int64_t map(uint64_t file, uint64_t size) {
    File* const open = find(file);
    if (!open) return -EBADF;
    const int64_t memory = add_memory(size);
    if (memory == -ENOMEM) return memory;
    seek(file, 0, SEEK_SET);
    read(file, reinterpret_cast<char*>(memory), size);
    open->memory = static_cast<uint64_t>(memory);
    open->size = size;
    return memory;
}

int64_t save(uint64_t address, uint64_t size) {
    for (uint64_t file = first_file; file < most_files; ++file) {
        const File& open = files[file];
        if (open.memory == 0 || address < open.memory || address >= open.memory + open.size) continue;
        const uint64_t offset = address - open.memory;
        seek(file, static_cast<int64_t>(offset), SEEK_SET);
        const int64_t written = write(file, reinterpret_cast<const char*>(address), std::min(size, open.size - offset));
        return written < 0 ? written : flush(file);
    }
    return -ENOMEM;
}

void unmap(uint64_t address) {
    File* const open = std::ranges::find(files, address, &File::memory);
    if (address == 0 || open == std::end(files)) return;
    open->memory = 0;
    close(static_cast<uint64_t>(open - files));
}

}
