#include "uefi/loader/places.h"
#include "uefi/loader/loader.h"
#include "uefi/loader/text.h"
#include <algorithm>

namespace uefi {

namespace {

// The firmware's file systems and the shell ignore the case, also of the letters from 0xC0 to 0xDE, such as Ä.
CHAR16 small(CHAR16 character) {
    constexpr CHAR16 times_sign = 0xD7;
    const bool is_capital =
        (character >= 'A' && character <= 'Z') || (character >= 0xC0 && character <= 0xDE && character != times_sign);
    return is_capital ? static_cast<CHAR16>(character | 0x20) : character;
}

bool is_slash(CHAR16 character) { return character == '/' || character == '\\'; }

// Changes PLACE by one name of a path: a file or folder in PLACE, a volume, or `..` for the folder above. Returns false
// if the name is too long.
bool go_to(Place& place, std::span<const CHAR16> name) {
    CHAR16* end = place.path + length(place.path);
    if (name.empty() || (name.size() == 1 && name[0] == '.')) return true;
    if (name.size() == 2 && name[0] == '.' && name[1] == '.') {
        while (end > place.path + 1 && !is_slash(*--end)) {}
        *end = 0;
        return true;
    }
    if (name.back() == ':') {
        if (name.size() >= std::size(place.volume)) return false;
        *std::ranges::copy(name, place.volume).out = 0;
        place.path[1] = 0;
        return true;
    }
    if (end + name.size() + 1 >= std::end(place.path)) return false;
    if (end > place.path + 1) *end++ = '\\';
    *std::ranges::copy(name, end).out = 0;
    return true;
}

EFI_STATUS find_volume(const CHAR16* volume, EFI_HANDLE& device) {
    if (*volume == 0) {
        device = find_interface<EFI_LOADED_IMAGE>(firmware.image, EFI_LOADED_IMAGE_PROTOCOL_GUID)->DeviceHandle;
        return EFI_SUCCESS;
    }
    if (!firmware.shell) return EFI_NOT_FOUND;
    EFI_GUID files = EFI_SIMPLE_FILE_SYSTEM_PROTOCOL_GUID;
    auto* path = const_cast<EFI_DEVICE_PATH*>(firmware.shell->GetDevicePathFromMap(volume));
    return path ? firmware.boot->LocateDevicePath(&files, &path, &device) : EFI_NOT_FOUND;
}

}

bool Place::go(const CHAR16* way) {
    if (is_slash(*way)) path[1] = 0;
    while (*way) {
        const CHAR16* end = way;
        while (*end && !is_slash(*end)) ++end;
        if (!go_to(*this, {way, end})) return false;
        way = *end ? end + 1 : end;
    }
    return true;
}

bool Place::is_on_volume_of(const Place& other) const {
    return std::equal(volume, volume + length(volume) + 1, other.volume,
                      [](CHAR16 a, CHAR16 b) { return small(a) == small(b); });
}

bool Place::shares_folder(const Place& other) const {
    constexpr CHAR16 folder_above[] = {'.', '.', 0};
    Place folder = *this, other_folder = other;
    return folder.go(folder_above) && other_folder.go(folder_above) && folder.id() == other_folder.id();
}

const CHAR16* Place::name() const {
    const CHAR16* name = path + length(path);
    while (!is_slash(name[-1])) --name;
    return name;
}

uint64_t Place::id() const {
    uint64_t hash = 0xCBF29CE484222325; // FNV-1a
    for (const CHAR16* part : {volume, path}) {
        for (; *part != 0; ++part) hash = (hash ^ small(*part)) * 0x100000001B3;
    }
    return hash;
}

int64_t Place::write_to(char* text, uint64_t size) const {
    if ((length(volume) + length(path)) * longest_utf8 + 2 > size) return -ERANGE;
    char* end = text;
    if (*volume) *end++ = '/';
    for (const CHAR16* part : {volume, path}) {
        for (; *part != 0; ++part) end = write_utf8(end, is_slash(*part) ? CHAR16{'/'} : *part);
    }
    if (path[1] == 0 && *volume) --end; // "/FS0:"
    *end++ = 0;
    return end - text;
}

EFI_STATUS Place::open(uint64_t mode, uint64_t attributes, EFI_FILE_HANDLE& file) const {
    EFI_HANDLE device = nullptr;
    if (const EFI_STATUS status = find_volume(volume, device); status != EFI_SUCCESS) return status;
    auto* const system = find_interface<EFI_FILE_IO_INTERFACE>(device, EFI_SIMPLE_FILE_SYSTEM_PROTOCOL_GUID);
    if (!system) return EFI_NOT_FOUND;
    EFI_FILE_HANDLE root = nullptr;
    if (const EFI_STATUS status = system->OpenVolume(system, &root); status != EFI_SUCCESS) return status;
    const EFI_STATUS status = root->Open(root, &file, const_cast<CHAR16*>(path), mode, attributes);
    root->Close(root);
    return status;
}

Place shell_folder() {
    Place place = {.volume = {}, .path = {'\\'}};
    if (const CHAR16* const folder = firmware.shell ? firmware.shell->GetCurDir(nullptr) : nullptr) place.go(folder);
    return place;
}

}
