// The files of the line on the disk; formats/ knows what is in them.
#pragma once
#include "formats/mac_files.h"

namespace production {

// Without a byte-order mark. False, with the reason printed, for one that can't be read or is too large to be ours.
bool read_text_file(const std::string& name, std::string& text);

// An open file, or -1. It is closed when this goes.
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

descriptor lock_folder(const std::string& path); // other runs wait until it is closed

// Takes COUNT addresses in a row out of a range file, and gives the first. They are gone from the disk before it
// returns, and other runs wait meanwhile: no address is given twice. 0, or a code with its message.
int take_addresses(const std::string& name, uint32_t count, std::string& first);

}
