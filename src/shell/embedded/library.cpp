#include "shell/embedded/library.h"
#include "formats/text.h"
#include "shell/embedded/archive.h"
#include "shell/tcl.h"
#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <string>
#include <sys/stat.h>
#include <unistd.h>

namespace {

struct reader {
    std::string_view text;
    size_t at = 0;
};

// Returns the part of PATH after the library's folder, or "" for the folder itself. Returns null data if PATH isn't in
// the library.
std::string_view inside(Tcl_Obj* path) {
    Tcl_Obj* const normal = Tcl_FSGetNormalizedPath(nullptr, path);
    if (!normal) return {};

    std::string_view name = shell::view(normal);
    if (!name.starts_with(shell::library_folder)) return {};
    name.remove_prefix(shell::library_folder.size());
    if (name.empty()) return name;
    return name[0] == '/' ? name.substr(1) : std::string_view{};
}

int owns_path(Tcl_Obj* path, ClientData*) { return inside(path).data() ? TCL_OK : -1; }

std::span<const shell::embedded> files_from(std::string_view name) {
    return {std::ranges::lower_bound(shell::library_files, name, {}, &shell::embedded::name),
            shell::library_files.end()};
}

const shell::embedded* find_file(std::string_view name) {
    const auto files = files_from(name);
    return !files.empty() && files[0].name == name ? &files[0] : nullptr;
}

bool is_folder(std::string_view name) {
    if (name.empty()) return true;
    const std::string prefix = std::string(name) + "/";
    const auto files = files_from(prefix);
    return !files.empty() && files[0].name.starts_with(prefix);
}

int stat_path(Tcl_Obj* path, Tcl_StatBuf* status) {
    const std::string_view name = inside(path);
    const shell::embedded* const file = find_file(name);
    if (!file && !is_folder(name)) {
        errno = ENOENT;
        return -1;
    }
    *status = {};
    status->st_mode = file ? S_IFREG | 0444 : S_IFDIR | 0555;
    status->st_size = file ? static_cast<off_t>(file->text.size()) : 0;
    return 0;
}

int access_path(Tcl_Obj* path, int mode) {
    Tcl_StatBuf status;
    if (stat_path(path, &status) != 0) return -1;
    if ((mode & W_OK) == 0) return 0;

    errno = EROFS;
    return -1;
}

int close_reader(ClientData data, Tcl_Interp*) {
    delete static_cast<reader*>(data);
    return 0;
}

int read_text(ClientData data, char* out, int size, int*) {
    reader& file = *static_cast<reader*>(data);
    const size_t count = file.text.copy(out, static_cast<size_t>(size), file.at);
    file.at += count;
    return static_cast<int>(count);
}

const Tcl_ChannelType reader_type = {
    .typeName = "embedded",
    .version = TCL_CHANNEL_VERSION_5,
    .closeProc = close_reader,
    .inputProc = read_text,
    .watchProc = [](ClientData, int) {},
    .getHandleProc = [](ClientData, int, ClientData*) { return TCL_ERROR; },
};

Tcl_Channel open_path(Tcl_Interp* interp, Tcl_Obj* path, int mode, int) {
    const shell::embedded* const file = find_file(inside(path));
    if (!file || (mode & O_ACCMODE) != O_RDONLY) {
        Tcl_SetErrno(file ? EROFS : ENOENT);
        if (interp)
            shell::fail(interp, format("couldn't open \"%s\": %s", Tcl_GetString(path), Tcl_PosixError(interp)));
        return nullptr;
    }

    static int count = 0;
    const std::string name = "embedded" + std::to_string(count++);
    return Tcl_CreateChannel(&reader_type, name.c_str(), new reader{file->text}, TCL_READABLE);
}

// Adds the files and folders to RESULT that are directly in a folder and match PATTERN. Without a pattern, adds PATH
// itself.
int match_folder(Tcl_Interp*, Tcl_Obj* result, Tcl_Obj* path, const char* pattern, Tcl_GlobTypeData* types) {
    const std::string_view name = inside(path);
    const int wanted = types && types->type ? types->type : TCL_GLOB_TYPE_FILE | TCL_GLOB_TYPE_DIR;
    if (!pattern) {
        const int type = find_file(name) ? TCL_GLOB_TYPE_FILE : is_folder(name) ? TCL_GLOB_TYPE_DIR : 0;
        if (wanted & type) Tcl_ListObjAppendElement(nullptr, result, path);
        return TCL_OK;
    }

    const std::string prefix = name.empty() ? "" : std::string(name) + "/";
    std::string_view last;
    for (const shell::embedded& file : files_from(prefix)) {
        if (!file.name.starts_with(prefix)) break;
        const std::string_view rest = file.name.substr(prefix.size());
        const std::string child(rest.substr(0, rest.find('/')));
        if (child == last) continue;

        last = rest.substr(0, child.size());
        const int type = child.size() == rest.size() ? TCL_GLOB_TYPE_FILE : TCL_GLOB_TYPE_DIR;
        if (!(wanted & type) || !Tcl_StringMatch(child.c_str(), pattern)) continue;
        Tcl_ListObjAppendElement(nullptr, result, shell::text(Tcl_GetString(path) + ("/" + child)));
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
