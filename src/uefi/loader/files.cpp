// Files, by means of the firmware's file systems. A path can begin with a volume of the shell, such as "fs1:/a.txt".
// The firmware gets only the loader's own buffer: some of its drivers take every pointer for a physical address.
#include "uefi/loader/loader.h"
#include "uefi/loader/text.h"
#include <algorithm>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

namespace uefi::files {

namespace {

struct Place {
    CHAR16 volume[32]; // "FS0:". If it is empty, this is the volume from which the loader was started.
    CHAR16 path[480];  // "\fw\nimbra.pkg", or "\" for the volume's first folder
};

struct File {
    EFI_FILE_HANDLE handle; // null if this entry is free
    bool appends;
    uint64_t id;
    uint64_t memory, size; // where the file's content is mapped; 0 if it isn't
};

struct Info : EFI_FILE_INFO {
    CHAR16 rest_of_name[512];
};

constexpr uint64_t first_file = 3, most_files = 64; // files 0 to 2 are the console
File table[most_files];
char buffer[64 << 10];

File* find(uint64_t file) { return file < most_files && table[file].handle ? &table[file] : nullptr; }

size_t length(const CHAR16* text) {
    size_t count = 0;
    while (text[count] != 0) ++count;
    return count;
}

CHAR16 small(CHAR16 character) { return character >= 'A' && character <= 'Z' ? character | 0x20 : character; }

// Moves PLACE along the next name of a path.
bool follow(Place& place, const CHAR16* name, size_t size) {
    CHAR16* const end = place.path + length(place.path);
    if (size == 0 || (size == 1 && name[0] == '.')) return true;
    if (size == 2 && name[0] == '.' && name[1] == '.') {
        CHAR16* slash = end;
        while (slash > place.path && *--slash != '\\') {}
        slash[slash == place.path] = 0;
        return true;
    }
    if (name[size - 1] == ':') {
        if (size >= std::size(place.volume)) return false;
        *std::copy_n(name, size, place.volume) = 0;
        place.path[1] = 0;
        return true;
    }
    CHAR16* const start = end == place.path + 1 ? end : end + 1;
    if (start + size >= std::end(place.path)) return false;
    start[-1] = '\\';
    *std::copy_n(name, size, start) = 0;
    return true;
}

// Follows the path from PLACE on. Both kinds of slashes separate names.
template <class Text, class Read> bool follow_path(Place& place, const Text* path, Read read) {
    CHAR16 name[256];
    size_t size = 0;
    for (;; ++path) {
        const CHAR16 character = read(*path);
        if (character == '/' || character == '\\' || *path == 0) {
            if (!follow(place, name, size)) return false;
            size = 0;
            if (*path == 0) return true;
        } else if (character != 0) {
            if (size == std::size(name)) return false;
            name[size++] = character;
        }
    }
}

// The program's current folder begins as the shell's one. The shell's folder never changes.
Place& folder() {
    static Place place = {};
    if (place.path[0] == 0) {
        place.path[0] = '\\';
        const CHAR16* const start = firmware.shell ? firmware.shell->GetCurDir(nullptr) : nullptr;
        if (start) follow_path(place, start, [](CHAR16 character) { return character; });
    }
    return place;
}

bool find_place(const char* path, Place& place) {
    place = folder();
    // Tcl puts the folder before a path that begins with a volume: "/FS0:/fw/fs1:/a.txt".
    if ((*path == '/' || *path == '\\')) place.path[1] = 0;
    Utf8Reader reader;
    return follow_path(place, path, [&](char byte) { return reader.add(byte); });
}

uint64_t id(const Place& place) { // a number for each file: Tcl doesn't copy a file onto itself
    uint64_t hash = 5381;
    for (const CHAR16* part : {place.volume, place.path}) {
        for (; *part != 0; ++part) hash = hash * 33 + small(*part);
    }
    return hash;
}

EFI_STATUS find_volume(const Place& place, EFI_HANDLE& device) {
    EFI_GUID files = EFI_SIMPLE_FILE_SYSTEM_PROTOCOL_GUID;
    if (place.volume[0] == 0) {
        const auto* const loaded = find_interface<EFI_LOADED_IMAGE>(firmware.image, EFI_LOADED_IMAGE_PROTOCOL_GUID);
        device = loaded->DeviceHandle;
        return EFI_SUCCESS;
    }
    auto* path = const_cast<EFI_DEVICE_PATH*>(firmware.shell->GetDevicePathFromMap(place.volume));
    return path ? firmware.boot->LocateDevicePath(&files, &path, &device) : EFI_NOT_FOUND;
}

EFI_STATUS open_place(const Place& place, uint64_t mode, uint64_t attributes, EFI_FILE_HANDLE& file) {
    EFI_HANDLE device = nullptr;
    if (const EFI_STATUS status = find_volume(place, device); status != EFI_SUCCESS) return status;
    auto* const system = find_interface<EFI_FILE_IO_INTERFACE>(device, EFI_SIMPLE_FILE_SYSTEM_PROTOCOL_GUID);
    if (!system) return EFI_NOT_FOUND;
    EFI_FILE_HANDLE root = nullptr;
    if (const EFI_STATUS status = system->OpenVolume(system, &root); status != EFI_SUCCESS) return status;
    const EFI_STATUS status = root->Open(root, &file, const_cast<CHAR16*>(place.path), mode, attributes);
    root->Close(root);
    return status;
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

void fill(struct stat& state, const Info& info, uint64_t id) {
    state = {};
    state.st_mode = info.Attribute & EFI_FILE_DIRECTORY   ? S_IFDIR | 0777
                    : info.Attribute & EFI_FILE_READ_ONLY ? S_IFREG | 0444
                                                          : S_IFREG | 0666;
    state.st_nlink = 1;
    state.st_ino = id;
    state.st_size = static_cast<off_t>(info.FileSize);
    state.st_blksize = sizeof buffer;
    state.st_blocks = static_cast<blkcnt_t>((info.PhysicalSize + 511) / 512);
    state.st_mtim.tv_sec = seconds(info.ModificationTime);
    state.st_ctim = state.st_mtim;
    state.st_atim.tv_sec = seconds(info.LastAccessTime);
}

int64_t open(const Place& place, int flags) {
    constexpr int writes = O_WRONLY | O_RDWR | O_CREAT | O_TRUNC;

    uint64_t number = first_file;
    while (number < most_files && table[number].handle) ++number;
    if (number == most_files) return -EMFILE;

    File file = {nullptr, (flags & O_APPEND) != 0, id(place), 0, 0};
    constexpr uint64_t read = EFI_FILE_MODE_READ, write = read | EFI_FILE_MODE_WRITE;
    EFI_STATUS status = open_place(place, flags & writes ? write : read, 0, file.handle);
    if (status == EFI_SUCCESS && (flags & O_CREAT) && (flags & O_EXCL)) {
        file.handle->Close(file.handle);
        return -EEXIST;
    }
    const bool created = status == EFI_NOT_FOUND && (flags & O_CREAT);
    if (created) status = open_place(place, write | EFI_FILE_MODE_CREATE, 0, file.handle);
    if (status != EFI_SUCCESS) return error_code(status);

    Info info;
    status = get_info(file.handle, info);
    const bool is_folder = info.Attribute & EFI_FILE_DIRECTORY;
    int64_t result = status != EFI_SUCCESS                 ? error_code(status)
                     : is_folder && (flags & writes)       ? -EISDIR
                     : !is_folder && (flags & O_DIRECTORY) ? -ENOTDIR
                                                           : 0;
    if (result == 0 && (flags & O_TRUNC) && info.FileSize > 0) {
        info.FileSize = 0;
        result = error_code(set_info(file.handle, info));
    }
    if (result != 0) {
        file.handle->Close(file.handle);
        return result;
    }
    table[number] = file;
    return static_cast<int64_t>(number);
}

}

int64_t open(const char* path, int flags) {
    Place place;
    return find_place(path, place) ? open(place, flags) : -ENAMETOOLONG;
}

int64_t close(uint64_t file) {
    File* const open = find(file);
    if (!open) return file < first_file ? 0 : -EBADF;
    if (open->memory != 0) return 0; // save() still needs it
    const EFI_STATUS status = open->handle->Close(open->handle);
    open->handle = nullptr;
    return error_code(status);
}

void close_all() {
    for (uint64_t file = first_file; file < most_files; ++file) {
        table[file].memory = 0;
        close(file);
    }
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
        const File& open = table[file];
        if (open.memory == 0 || address < open.memory || address >= open.memory + open.size) continue;
        const uint64_t offset = address - open.memory;
        seek(file, static_cast<int64_t>(offset), SEEK_SET);
        const int64_t written = write(file, reinterpret_cast<const char*>(address), std::min(size, open.size - offset));
        return written < 0 ? written : flush(file);
    }
    return -ENOMEM;
}

void unmap(uint64_t address) {
    File* const open = std::ranges::find(table, address, &File::memory);
    if (open == std::end(table) || address == 0) return;
    open->memory = 0;
    close(static_cast<uint64_t>(open - table));
}

int64_t read(uint64_t file, char* bytes, uint64_t size) {
    const File* const open = find(file);
    if (!open) return file < first_file ? 0 : -EBADF;
    uint64_t done = 0;
    while (done < size) {
        UINTN part = std::min(size - done, sizeof buffer);
        const UINTN wanted = part;
        const EFI_STATUS status = open->handle->Read(open->handle, &part, buffer);
        if (status != EFI_SUCCESS) return done > 0 ? static_cast<int64_t>(done) : error_code(status);
        std::copy_n(buffer, part, bytes + done);
        done += part;
        if (part < wanted) break;
    }
    return static_cast<int64_t>(done);
}

int64_t write(uint64_t file, const char* bytes, uint64_t size) {
    const File* const open = find(file);
    if (!open) return -EBADF;
    if (open->appends) seek(file, 0, SEEK_END);
    uint64_t done = 0;
    while (done < size) {
        UINTN part = std::min(size - done, sizeof buffer);
        std::copy_n(bytes + done, part, buffer);
        const EFI_STATUS status = open->handle->Write(open->handle, &part, buffer);
        if (status != EFI_SUCCESS) return done > 0 ? static_cast<int64_t>(done) : error_code(status);
        done += part;
    }
    return static_cast<int64_t>(done);
}

int64_t seek(uint64_t file, int64_t offset, int from) {
    const File* const open = find(file);
    if (!open) return file < first_file ? -ESPIPE : -EBADF;
    uint64_t start = 0;
    Info info;
    EFI_STATUS status = EFI_SUCCESS;
    if (from == SEEK_CUR) status = open->handle->GetPosition(open->handle, &start);
    if (from == SEEK_END) {
        status = get_info(open->handle, info);
        start = info.FileSize;
    }
    const int64_t place = static_cast<int64_t>(start) + offset;
    if (place < 0) return -EINVAL;
    if (status == EFI_SUCCESS) status = open->handle->SetPosition(open->handle, static_cast<uint64_t>(place));
    return status == EFI_SUCCESS ? place : error_code(status);
}

int64_t flush(uint64_t file) {
    const File* const open = find(file);
    if (!open) return -EBADF;
    const EFI_STATUS status = open->handle->Flush(open->handle);
    return status == EFI_ACCESS_DENIED ? 0 : error_code(status); // a file that can't be written has nothing to flush
}

int64_t resize(uint64_t file, uint64_t size) {
    const File* const open = find(file);
    if (!open) return -EBADF;
    Info info;
    EFI_STATUS status = get_info(open->handle, info);
    info.FileSize = size;
    if (status == EFI_SUCCESS) status = set_info(open->handle, info);
    return error_code(status);
}

int64_t reserve(uint64_t file, uint64_t size) {
    struct stat present;
    const int64_t result = state(file, &present);
    return result == 0 && static_cast<uint64_t>(present.st_size) < size ? resize(file, size) : result;
}

int64_t state(uint64_t file, struct stat* state) {
    const File* const open = find(file);
    if (!open) {
        *state = {};
        state->st_mode = S_IFCHR | 0666;
        return file < first_file ? 0 : -EBADF;
    }
    Info info;
    const EFI_STATUS status = get_info(open->handle, info);
    if (status == EFI_SUCCESS) fill(*state, info, open->id);
    return error_code(status);
}

int64_t state(const char* path, struct stat* result) {
    const int64_t file = open(path, O_RDONLY);
    if (file < 0) return file;
    const int64_t status = state(static_cast<uint64_t>(file), result);
    close(static_cast<uint64_t>(file));
    return status;
}

int64_t list(uint64_t folder, char* entries, uint64_t size) {
    constexpr size_t head = offsetof(dirent64, d_name);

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
        for (const CHAR16* name = info.FileName; *name != 0 && end < std::end(entry.d_name) - 3; ++name)
            end = add_utf8(end, *name);
        *end++ = 0;
        entry.d_ino = 1;
        entry.d_off = 0;
        entry.d_reclen = static_cast<uint16_t>((head + static_cast<size_t>(end - entry.d_name) + 7) / 8 * 8);
        entry.d_type = info.Attribute & EFI_FILE_DIRECTORY ? DT_DIR : DT_REG;
        done += entry.d_reclen;
    }
    return static_cast<int64_t>(done);
}

// The firmware can't replace a file. If the power fails after the old file is deleted, only the new name remains.
int64_t rename(const char* path, const char* new_path) {
    Place from, to;
    if (!find_place(path, from) || !find_place(new_path, to)) return -ENAMETOOLONG;
    if (id(from) >> 32 != 0 && !std::equal(from.volume, std::end(from.volume), to.volume,
                                           [](CHAR16 a, CHAR16 b) { return small(a) == small(b); }))
        return -EXDEV;

    EFI_FILE_HANDLE file = nullptr;
    EFI_STATUS status = open_place(from, EFI_FILE_MODE_READ | EFI_FILE_MODE_WRITE, 0, file);
    if (status != EFI_SUCCESS) return error_code(status);
    if (id(from) != id(to)) {
        const int64_t removed = remove(new_path, false);
        if (removed != 0 && removed != -ENOENT) {
            file->Close(file);
            return removed;
        }
    }
    Info info;
    status = get_info(file, info);
    std::copy_n(to.path, length(to.path) + 1, info.FileName);
    if (status == EFI_SUCCESS) status = set_info(file, info);
    file->Close(file);
    return error_code(status);
}

int64_t remove(const char* path, bool folder) {
    Place place;
    if (!find_place(path, place)) return -ENAMETOOLONG;
    EFI_FILE_HANDLE file = nullptr;
    EFI_STATUS status = open_place(place, EFI_FILE_MODE_READ | EFI_FILE_MODE_WRITE, 0, file);
    if (status != EFI_SUCCESS) return error_code(status);

    Info info;
    status = get_info(file, info);
    const bool is_folder = info.Attribute & EFI_FILE_DIRECTORY;
    if (status != EFI_SUCCESS || is_folder != folder) {
        file->Close(file);
        return status != EFI_SUCCESS ? error_code(status) : folder ? -ENOTDIR : -EISDIR;
    }
    if (file->Delete(file) == EFI_SUCCESS) return 0; // this also closes the file
    return folder ? -ENOTEMPTY : -EACCES;
}

int64_t create_folder(const char* path) {
    Place place;
    if (!find_place(path, place)) return -ENAMETOOLONG;
    EFI_FILE_HANDLE file = nullptr;
    if (open_place(place, EFI_FILE_MODE_READ, 0, file) == EFI_SUCCESS) {
        file->Close(file);
        return -EEXIST;
    }
    constexpr uint64_t mode = EFI_FILE_MODE_READ | EFI_FILE_MODE_WRITE | EFI_FILE_MODE_CREATE;
    const EFI_STATUS status = open_place(place, mode, EFI_FILE_DIRECTORY, file);
    if (status == EFI_SUCCESS) file->Close(file);
    return error_code(status);
}

int64_t change_folder(const char* path) {
    const int64_t file = open(path, O_RDONLY | O_DIRECTORY);
    if (file < 0) return file;
    close(static_cast<uint64_t>(file));
    Place place;
    find_place(path, place);
    folder() = place;
    return 0;
}

int64_t current_folder(char* path, uint64_t size) {
    const Place& place = folder();
    constexpr uint64_t most_bytes = 3; // of a character
    if ((length(place.volume) + length(place.path)) * most_bytes + 2 > size) return -ERANGE;
    char* end = path;
    *end++ = '/';
    for (const CHAR16* part : {place.volume, place.path}) {
        for (; *part != 0; ++part) end = add_utf8(end, *part == '\\' ? CHAR16{'/'} : *part);
    }
    if (end[-1] == '/' && end - path > 1) --end;
    *end++ = 0;
    return end - path;
}

}
