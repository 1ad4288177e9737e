// The input is a copy of the flash memory: the header of the NVRAM directory, its entries, and the data of the items.
#include "formats/nvram/image.h"
#include "target.h"

void fuzz(formats::bytes data) {
    const auto header = formats::get<nvm_dir_header_t>(data);
    const formats::bytes records =
        formats::slice(data, header.header_length, formats::directory_size(header.entries, header.entry_length));
    const formats::directory entries = formats::parse_directory(records, header.entry_length);
    require(entries.size() == (records.empty() ? 0 : header.entries));

    for (const nvm_dir_entry_t& entry : entries) {
        require(!nvm_dir_type_name(entry.type).empty() && formats::find_entry(entries, entry.type, entry.ordinal));
        if (formats::is_sound(entry))
            formats::listed_version(entry, formats::reader_of(formats::slice(data, entry.offset, entry.data_length)));
    }
}
