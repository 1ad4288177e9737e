// Carries out the program's system calls for files. The functions return a negative error code if they fail.
#pragma once
#include <cstdint>

struct stat;

namespace uefi::files {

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
void flush_all(); // flushes the files that were written to since their last flush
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
