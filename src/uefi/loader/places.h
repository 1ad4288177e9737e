// Where a file is: the volume, and the path there. Paths of the program look like those of Linux, but a name that ends
// with a colon is a volume of the shell: "/FS0:/fw/nimbra.pkg".
#pragma once
#include "uefi/firmware.h"

namespace uefi {

struct Place {
    static constexpr size_t longest = 480;

    CHAR16 volume[32];    // "FS0:". If it is empty, this is the volume from which the loader was started.
    CHAR16 path[longest]; // "\fw\nimbra.pkg", or "\" for the volume's first folder

    bool go(const CHAR16* way); // Follows a path from here on. Returns false if the new place has too long a name.
    bool is_on_volume_of(const Place& other) const;
    bool shares_folder(const Place& other) const;
    const CHAR16* name() const; // returns the last name of the path
    uint64_t id() const;        // Returns a number for this file. It is so long that no two files have the same one.
    int64_t write_to(char* text, uint64_t size) const; // returns the size with the zero at the end, or -ERANGE
    EFI_STATUS open(uint64_t mode, uint64_t attributes, EFI_FILE_HANDLE& file) const;
};

Place shell_folder(); // the current folder of the shell

}
