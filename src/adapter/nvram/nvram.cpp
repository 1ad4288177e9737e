#include "adapter/nvram/nvram.h"
#include "adapter/nvram/factory.h"
#include "formats/crc.h"
#include "formats/requests/provisioning.h"
#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <sys/mman.h>
#include <unistd.h>

namespace adapter {

namespace {

constexpr uint32_t sector = 4096, first_item = 0x4000, max_entries = nvm_dir_most_entries;
constexpr nvm_master_block_t master = {nvm_master_magic, sizeof master, sector, nvm_dir_offset, sector, 0, nvram_size};

uint64_t whole_blocks(uint64_t bytes, uint32_t block) { return (bytes + block - 1) / block * block; }

// The power fails after WRITTEN of SIZE bytes, in a write within one sector. Returns how many bytes the NVRAM then has:
// all of them or none. The reason is that a sector must be erased before it is written, so the firmware first writes
// the new content into a spare sector. After a restart, it finds either the old content or the new one. If a longer
// write is interrupted, the rest of the current sector stays erased.
uint32_t kept_of_cut_sector(uint32_t written, uint32_t size) { return written <= size / 2 ? 0 : size; }

uint32_t checksum_of(const nvm_dir_entry_t& item, std::span<const uint8_t> data) {
    return item.attr & nvm_attr_no_checksum ? 0 : formats::crc32(data);
}

}

struct Nvram::File {
    uint8_t flash[nvram_size];
    char signature[64]; // not in `flash`, because the flash may be erased
    Otp otp;
    Variable variables[512];
    Identity identities[provisioning::slots];

    static std::shared_ptr<File> map(int handle) {
        void* const mapped = mmap(nullptr, sizeof(File), PROT_READ | PROT_WRITE, MAP_SHARED, handle, 0);
        if (mapped == MAP_FAILED) return nullptr;
        return {static_cast<File*>(mapped), [](File* file) { munmap(file, sizeof *file); }};
    }

    // The files of all boards, by their paths. If several boards of a series have the same file, they must share its
    // memory, and not every system does this by itself. The list is never destroyed, because a board may be destroyed
    // after it.
    static inline auto& in_use = *new std::map<std::string, std::weak_ptr<File>>;
};

std::string Nvram::open(const std::string& path, const Model& model) {
    const std::string signature = "NVRAM of the simulated board " + std::string(model.name);
    std::error_code code;
    if (!std::filesystem::exists(path, code)) return create(path, model, signature);

    const auto size = std::filesystem::file_size(path, code);
    if (!code && size == sizeof(File)) {
        const int handle = ::open(path.c_str(), O_RDWR | O_CLOEXEC);
        if (handle >= 0) file = File::in_use[path].lock();
        if (handle >= 0 && !file) file = File::map(handle);
        if (!file) code.assign(errno, std::generic_category());
        if (handle >= 0) close(handle);
        File::in_use[path] = file;
    }
    if (code) return path + ": " + code.message();
    if (!file || strncmp(file->signature, signature.c_str(), sizeof file->signature) != 0)
        return path + " is damaged, or belongs to another kind of board. Delete the file to start with a new board.";
    return {};
}

std::span<const uint8_t> Nvram::bytes() const { return file->flash; }

hwrm_error Nvram::write(uint64_t offset, std::span<const uint8_t> data) {
    if (offset > nvram_size || data.size() > nvram_size - offset) return HWRM_ERR_INVALID_PARAMS;
    if (faults.find(fault::readonly)) return HWRM_ERR_FAIL;

    const auto size = static_cast<uint32_t>(data.size());
    uint32_t written = faults.writable_bytes(size);
    const bool whole = written == size, in_one_sector = offset % sector + size <= sector;
    if (!whole && in_one_sector) written = kept_of_cut_sector(written, size);
    std::copy_n(data.begin(), written, file->flash + offset);
    if (!whole && !in_one_sector)
        std::fill(file->flash + offset + written, file->flash + whole_blocks(offset + written, sector), 0xFF);
    if (const uint32_t* const bad = faults.find(fault::flip); bad && *bad - offset < written) file->flash[*bad] ^= 1;
    save({file->flash + offset, size});
    return whole ? HWRM_ERR_SUCCESS : HWRM_ERR_FAIL;
}

hwrm_error Nvram::erase() { return write(0, std::vector<uint8_t>(nvram_size, 0xFF)); }

// Returns the directory's entries. If the directory is erased, or if no master block points to it, returns no entries.
std::span<const nvm_dir_entry_t> Nvram::directory() const {
    const auto* const header = reinterpret_cast<const nvm_dir_header_t*>(file->flash + nvm_dir_offset);
    if (!has_master_block()) return {};
    if (header->magic != nvm_dir_magic || header->entry_length != sizeof(nvm_dir_entry_t)) return {};
    return {reinterpret_cast<const nvm_dir_entry_t*>(header + 1), std::min(header->entries, max_entries)};
}

const nvm_dir_entry_t* Nvram::item(uint32_t slot) const {
    const auto entries = directory();
    if (slot >= entries.size() || entries[slot].type == NVM_TYPE_UNUSED) return nullptr;

    const nvm_dir_entry_t& found = entries[slot];
    const bool sound =
        found.offset <= nvram_size && found.length <= nvram_size - found.offset && found.data_length <= found.length;
    return sound ? &found : nullptr;
}

const nvm_dir_entry_t* Nvram::find_item(uint16_t type, uint16_t ordinal) const {
    for (uint32_t slot = 0; slot < directory().size(); ++slot) {
        const nvm_dir_entry_t* const found = item(slot);
        if (found && found->type == type && found->ordinal == ordinal) return found;
    }
    return nullptr;
}

std::span<const uint8_t> Nvram::data(const nvm_dir_entry_t& item) const {
    return bytes().subspan(item.offset, item.data_length);
}

hwrm_error Nvram::write_item(nvm_dir_entry_t item, std::span<const uint8_t> data) {
    const uint64_t length = std::max<uint64_t>({item.length, data.size(), 1});
    if (item.type == NVM_TYPE_UNUSED || length > nvram_size) return HWRM_ERR_INVALID_PARAMS;

    const uint32_t slot = choose_slot(item);
    item.length = static_cast<uint32_t>(whole_blocks(length, item_block()));
    item.offset = find_room(item.length, slot);
    if (slot == max_entries || item.offset == 0) return HWRM_ERR_RESOURCE_ALLOC_ERROR;

    // The directory entry is written before the data. If the power fails before the data is complete, the entry's
    // checksum shows that.
    item.data_length = static_cast<uint32_t>(data.size());
    item.checksum = checksum_of(item, data);
    const hwrm_error status = write_entry(slot, item);
    return status == HWRM_ERR_SUCCESS ? write(item.offset, data) : status;
}

hwrm_error Nvram::modify_item(uint32_t slot, uint64_t offset, std::span<const uint8_t> data) {
    const nvm_dir_entry_t* const old = item(slot);
    if (!old || offset > old->length || data.size() > old->length - offset) return HWRM_ERR_INVALID_PARAMS;

    nvm_dir_entry_t changed = *old;
    const hwrm_error status = write(changed.offset + offset, data);
    if (status != HWRM_ERR_SUCCESS) return status;

    changed.data_length = std::max(changed.data_length, static_cast<uint32_t>(offset + data.size()));
    changed.checksum = checksum_of(changed, this->data(changed));
    return write_entry(slot, changed);
}

hwrm_error Nvram::erase_item(uint32_t slot) {
    return slot < directory().size() ? write_entry(slot, {}) : HWRM_ERR_INVALID_PARAMS;
}

const Nvram::Variable* Nvram::find_variable(uint16_t option, uint32_t index) const {
    const auto found = std::ranges::find_if(
        file->variables, [&](const Variable& v) { return v.bits != 0 && v.option == option && v.index == index; });
    return found == std::end(file->variables) ? nullptr : found;
}

hwrm_error Nvram::set_variable(const Variable& variable) {
    if (faults.find(fault::readonly)) return HWRM_ERR_FAIL;

    const Variable* const old = find_variable(variable.option, variable.index);
    Variable* const place =
        old ? file->variables + (old - file->variables) : std::ranges::find(file->variables, 0, &Variable::bits);
    if (place == std::end(file->variables)) return HWRM_ERR_RESOURCE_ALLOC_ERROR;

    *place = variable;
    save(formats::bytes_of(*place));
    return HWRM_ERR_SUCCESS;
}

Nvram::Otp& Nvram::otp() { return file->otp; }

std::span<Nvram::Identity> Nvram::identities() { return file->identities; }

// Linux writes the changes of a mapped file by itself. The loader of the UEFI shell writes them only when it is asked.
void Nvram::save(std::span<const uint8_t> part) const {
    const auto start = reinterpret_cast<uintptr_t>(part.data()), page_start = start / sector * sector;
    msync(reinterpret_cast<void*>(page_start), whole_blocks(start - page_start + part.size(), sector), MS_ASYNC);
}

// Creates the file under another name, and renames it when it is complete. So a program that starts at the same time
// never finds an unfinished file.
std::string Nvram::create(const std::string& path, const Model& model, std::string_view signature) {
    const std::string unfinished = path + "." + std::to_string(getpid());
    const int handle = ::open(unfinished.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
    if (handle < 0) return path + ": " + std::strerror(errno);

    int problem = posix_fallocate(handle, 0, sizeof(File));
    if (problem == 0) file = File::map(handle);
    if (problem == 0 && !file) problem = errno;
    close(handle);

    if (problem == 0) {
        std::ranges::fill(file->flash, 0xFF);
        std::ranges::copy(signature, file->signature);
        write_factory_content(*this, model);
        save({file->flash, sizeof *file});
        if (std::rename(unfinished.c_str(), path.c_str()) != 0) problem = errno;
        File::in_use[path] = file;
    }
    if (problem == 0) return {};

    unlink(unfinished.c_str());
    return path + ": " + std::strerror(problem);
}

// Returns the slot into which an item is written: the slot that already has this item, even if the rest of its entry is
// damaged, otherwise the first empty slot. If all slots are in use, returns the number of slots.
uint32_t Nvram::choose_slot(const nvm_dir_entry_t& item) const {
    const auto entries = directory();
    auto found = std::ranges::find_if(entries, [&](const nvm_dir_entry_t& e) {
        return e.type == item.type && e.ordinal == item.ordinal && e.ext == item.ext;
    });
    if (found == entries.end()) found = std::ranges::find(entries, NVM_TYPE_UNUSED, &nvm_dir_entry_t::type);
    return static_cast<uint32_t>(found - entries.begin());
}

// Finds room for an item. If the item fits in its old place, it stays there. Otherwise it gets the first gap between
// the other items.
uint32_t Nvram::find_room(uint32_t length, uint32_t slot) const {
    const nvm_dir_entry_t* const old = item(slot);
    if (old && old->offset >= first_item && old->length >= length) return old->offset;

    uint64_t start = first_item;
    for (bool moved = true; moved;) {
        moved = false;
        for (uint32_t other = 0; other < directory().size(); ++other) {
            const nvm_dir_entry_t* const taken = item(other);
            if (!taken || other == slot) continue;

            const uint64_t end = uint64_t{taken->offset} + taken->length;
            if (start >= end || start + length <= taken->offset) continue;

            start = whole_blocks(end, item_block());
            moved = true;
        }
    }
    return start + length <= nvram_size ? static_cast<uint32_t>(start) : 0;
}

hwrm_error Nvram::write_entry(uint32_t slot, const nvm_dir_entry_t& entry) {
    const auto count = static_cast<uint32_t>(directory().size());
    const uint64_t offset = nvm_dir_offset + sizeof(nvm_dir_header_t) + slot * sizeof entry;
    if (const hwrm_error error = write(offset, formats::bytes_of(entry))) return error;
    if (slot < count) return HWRM_ERR_SUCCESS;

    const nvm_dir_header_t header = formats::directory_header(slot + 1);
    if (const hwrm_error error = write(nvm_dir_offset, formats::bytes_of(header))) return error;
    return has_master_block() ? HWRM_ERR_SUCCESS : write(0, formats::bytes_of(master));
}

// Returns the size of the blocks in which items are stored. This size is written in the master block. Each item takes
// up whole blocks.
uint32_t Nvram::item_block() const {
    const auto block = formats::get<nvm_master_block_t>(bytes()).block_size;
    return has_master_block() && block - 1 < sector ? block : sector;
}

bool Nvram::has_master_block() const {
    const auto found = formats::get<nvm_master_block_t>(bytes());
    return found.magic == nvm_master_magic && found.dir_offset == nvm_dir_offset;
}

}
