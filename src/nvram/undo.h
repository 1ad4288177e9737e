// A write that is cut short tears what it changes, and no file of a release brings back a board's own configuration or
// VPD. So while they are written, a file of the working folder (such as FCFG_0.undo) keeps what they held.
#pragma once
#include "formats/nvram/nvram.h"
#include <functional>
#include <optional>

namespace nvram {

std::string undo_name(const nvm_dir_entry_t& item);

// Runs WRITE, which turns BEFORE into AFTER, and answers its status. The file stays unless that is 0.
// A folder that takes no file doesn't stop the write.
int write_undoably(const std::string& name, formats::bytes before, formats::bytes after,
                   const std::function<int()>& write);

// What was there before the write that left NOW. Nothing when the file tells of no such write: it may be about
// another board.
std::optional<std::vector<uint8_t>> before_tear(const std::string& name, formats::bytes now);

// nvm_write_item, with such a file.
int change_item(const formats::directory& entries, const nvm_dir_entry_t& item, formats::bytes data);

// The directory, after every torn item that has such a file is as it was before. 0, or the status of what failed.
int fetch_mended(formats::directory& entries);

}
