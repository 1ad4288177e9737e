// Reads and writes the production line's files, such as lists of MAC addresses. Their formats are known in
// src/formats/.
#pragma once
#include "formats/mac_files.h"

namespace production {

// Reads the file NAME into TEXT, as UTF-8 and without a byte-order mark. If the file can't be read, or has more than
// 1 MiB, prints the reason and returns false.
bool read_text_file(const std::string& name, std::string& text);

// An open file, or -1 if it couldn't be opened. The destructor closes it.
class descriptor {
public:
    explicit descriptor(int opened) : number(opened) {}
    ~descriptor();
    descriptor(const descriptor&) = delete;
    descriptor& operator=(const descriptor&) = delete;
    operator int() const { return number; }

private:
    const int number;
};

// Opens the file or folder PATH in MODE, such as O_RDWR, and locks it until the returned descriptor is closed. Other
// runs that want to lock the same path wait meanwhile. Returns -1 if the path can't be opened or locked.
descriptor lock(const std::string& path, int mode);

// Takes COUNT consecutive MAC addresses out of the range file NAME. FIRST becomes the first of them. No address is
// given out twice, because the file on the disk is updated before this function returns, and other runs wait meanwhile.
// Returns 0, or a diagnostic code after printing a message.
int take_addresses(const std::string& name, uint32_t count, std::string& first);

}
