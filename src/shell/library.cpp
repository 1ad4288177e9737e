#include "shell/library.h"
#include "shell/archive.h"
#include <algorithm>
#include <cerrno>
#include <string>
#include <sys/stat.h>
#include <tcl.h>

namespace {

// The name inside the library of PATH: "" for the folder itself; null data when it lies elsewhere.
std::string_view inside(Tcl_Obj* path) {
    Tcl_Obj* normal = Tcl_FSGetNormalizedPath(nullptr, path);
    if (!normal) return {};
    int length;
    const char* text = Tcl_GetStringFromObj(normal, &length);
    std::string_view name(text, length);
    if (!name.starts_with(shell::library_folder)) return {};
    name.remove_prefix(shell::library_folder.size());
    if (name.empty()) return name;
    return name[0] == '/' ? name.substr(1) : std::string_view{};
}

auto first_from(std::string_view name) {
    return std::ranges::lower_bound(shell::library_files, name, {}, &shell::embedded::name);
}

const shell::embedded* find_file(std::string_view name) {
    auto file = first_from(name);
    return file != shell::library_files.end() && file->name == name ? &*file : nullptr;
}

bool is_folder(std::string_view name) {
    if (name.empty()) return true;
    std::string prefix = std::string(name) + "/";
    auto file = first_from(prefix);
    return file != shell::library_files.end() && file->name.starts_with(prefix);
}

int owns_path(Tcl_Obj* path, ClientData*) { return inside(path).data() ? TCL_OK : -1; }

int stat_path(Tcl_Obj* path, Tcl_StatBuf* status) {
    std::string_view name = inside(path);
    const shell::embedded* file = find_file(name);
    if (!file && !is_folder(name)) return errno = ENOENT, -1;
    *status = {};
    status->st_mode = file ? S_IFREG | 0444 : S_IFDIR | 0555;
    status->st_size = file ? file->text.size() : 0;
    return 0;
}

int access_path(Tcl_Obj* path, int mode) {
    Tcl_StatBuf status;
    if (stat_path(path, &status) != 0) return -1;
    return mode & 2 ? (errno = EROFS, -1) : 0;
}

struct reader {
    std::string_view text;
    size_t at = 0;
};

int close_reader(ClientData data, Tcl_Interp*) { return delete static_cast<reader*>(data), 0; }

int read_text(ClientData data, char* out, int size, int*) {
    auto* file = static_cast<reader*>(data);
    size_t count = std::min<size_t>(size, file->text.size() - file->at);
    std::copy_n(file->text.data() + file->at, count, out);
    file->at += count;
    return static_cast<int>(count);
}

void watch_nothing(ClientData, int) {}

int no_handle(ClientData, int, ClientData*) { return TCL_ERROR; }

const Tcl_ChannelType reader_type = {"embedded",    TCL_CHANNEL_VERSION_5,
                                     close_reader,  read_text,
                                     nullptr,       nullptr,
                                     nullptr,       nullptr,
                                     watch_nothing, no_handle,
                                     nullptr,       nullptr,
                                     nullptr,       nullptr,
                                     nullptr,       nullptr,
                                     nullptr};

Tcl_Channel open_path(Tcl_Interp* interp, Tcl_Obj* path, int mode, int) {
    const shell::embedded* file = find_file(inside(path));
    if (!file || mode & 3) {
        Tcl_SetErrno(file ? EROFS : ENOENT);
        if (interp) {
            Tcl_SetObjResult(interp,
                             Tcl_ObjPrintf("couldn't open \"%s\": %s", Tcl_GetString(path), Tcl_PosixError(interp)));
        }
        return nullptr;
    }
    static int count = 0;
    std::string name = "embedded" + std::to_string(count++);
    return Tcl_CreateChannel(&reader_type, name.c_str(), new reader{file->text}, TCL_READABLE);
}

void add_match(Tcl_Obj* result, Tcl_Obj* folder, std::string_view name) {
    std::string path = std::string(Tcl_GetString(folder)) + "/" + std::string(name);
    Tcl_ListObjAppendElement(nullptr, result, Tcl_NewStringObj(path.data(), static_cast<int>(path.size())));
}

// What lies directly in a folder and matches PATTERN; without a pattern, the path itself.
int match_folder(Tcl_Interp*, Tcl_Obj* result, Tcl_Obj* path, const char* pattern, Tcl_GlobTypeData* types) {
    std::string_view name = inside(path);
    int wanted = types && types->type ? types->type : TCL_GLOB_TYPE_FILE | TCL_GLOB_TYPE_DIR;
    if (!pattern) {
        if (wanted & (find_file(name) ? TCL_GLOB_TYPE_FILE : is_folder(name) ? TCL_GLOB_TYPE_DIR : 0)) {
            Tcl_ListObjAppendElement(nullptr, result, path);
        }
        return TCL_OK;
    }
    std::string prefix = name.empty() ? "" : std::string(name) + "/";
    std::string_view last;
    for (auto file = first_from(prefix); file != shell::library_files.end() && file->name.starts_with(prefix); ++file) {
        std::string_view rest = file->name.substr(prefix.size());
        std::string_view child = rest.substr(0, rest.find('/'));
        if (child == last) continue;
        last = child;
        int type = child.size() == rest.size() ? TCL_GLOB_TYPE_FILE : TCL_GLOB_TYPE_DIR;
        if (wanted & type && Tcl_StringMatch(std::string(child).c_str(), pattern)) add_match(result, path, child);
    }
    return TCL_OK;
}

const Tcl_Filesystem library_system = {
    .typeName = "embedded",
    .structureLength = sizeof(Tcl_Filesystem),
    .version = TCL_FILESYSTEM_VERSION_1,
    .pathInFilesystemProc = owns_path,
    .statProc = stat_path,
    .accessProc = access_path,
    .openFileChannelProc = open_path,
    .matchInDirectoryProc = match_folder,
};

}

void shell::mount_library() { Tcl_FSRegister(nullptr, &library_system); }
