// The firmware's configuration variables. Some of them are part of a configuration block in the NVRAM, and are stored
// there.
#include "adapter/chip.h"
#include "formats/bits.h"
#include "formats/crc.h"
#include "formats/nvram/config.h"

namespace adapter {

namespace {

// Says which bits of which configuration block hold a variable. The bits may span both 32-bit
// words after the header, as those of option 1 do.
struct Place {
    uint16_t option;
    nvm_type type;
    formats::field bits; // counted from the end of the block's header
};
// clang-format off
constexpr Place places[] = {
    { 1, NVM_TYPE_FCFG, {0, 64}}, // the MAC address
    {13, NVM_TYPE_SCFG, {17, 4}}, // 13 and 14: the number and the order of the ports
    {14, NVM_TYPE_SCFG, {21, 4}},
};
// clang-format on

using Words = std::array<uint32_t, 2>;

// What home_of finds. Without a block, both requests turn to the separately stored variables.
struct Home {
    const nvm_dir_entry_t* block = nullptr; // null if the variable isn't part of a block
    formats::field bits{};
};

// Packs up to four indexes into one number, a byte each, with the first one lowest: {3, 1} becomes
// 0x0103. Without dimensions, the result is 0.
uint32_t index_of(const hwrm_nvm_variable_input& in) {
    uint32_t index = 0;
    for (int i = 0; i < std::min<int>(in.dimensions, 4); ++i) index |= (in.index[i] & 0xFFu) << i * 8;
    return index;
}

Home home_of(const Nvram& nvram, const hwrm_nvm_variable_input& in) {
    const auto place = std::ranges::find(places, in.option_num, &Place::option);
    // A block's ordinal has 16 bits. Without this limit, the cast below would turn index 0x10000
    // into ordinal 0 and reach another block.
    if (place == std::end(places) || index_of(in) > UINT16_MAX) return {};

    // The shared configuration is looked up at ordinal 0 whatever the index is. For other types,
    // the index selects the block.
    const auto ordinal = static_cast<uint16_t>(place->type == NVM_TYPE_SCFG ? 0 : index_of(in));
    const nvm_dir_entry_t* const block = nvram.find_item(place->type, ordinal);
    // A block of another size is treated as absent, because the callers read and write at fixed
    // offsets in it.
    return block && block->data_length == nvm_cfg_size ? Home{block, place->bits} : Home{};
}

hwrm_error set_in_block(Nvram& nvram, const Home& home, formats::bytes value) {
    std::vector<uint8_t> block, padded(value.begin(), value.end());
    formats::append(block, nvram.data(*home.block));
    // The value is read as 64 bits below, so a shorter one needs zeros after it: the single byte
    // 02 becomes 02 and seven zeros.
    padded.resize(sizeof(uint64_t));

    auto words = formats::get<Words>(block, xcfg_header_size);
    formats::set(words, home.bits, formats::get<uint64_t>(padded));
    formats::put(block, xcfg_header_size, words);
    // Sealing comes after the words are in place, because a seal made earlier would belong to the
    // old content.
    formats::seal(block);
    return nvram.write_item(*home.block, block);
}

hwrm_error get_variable(Call& call) {
    const auto in = call.in<hwrm_nvm_variable_input>();
    // `data_len` counts bits, rounded up here to whole bytes: 12 bits take 2 bytes.
    const size_t size = (in.data_len + 7u) / 8;
    const Nvram& nvram = call.chip.nvram;
    if (const Home home = home_of(nvram, in); home.block) {
        const uint64_t value = formats::get(formats::get<Words>(nvram.data(*home.block), xcfg_header_size), home.bits);
        return call.send(in.data_addr, formats::bytes_of(value), size);
    }
    if (const Nvram::Variable* const variable = nvram.find_variable(in.option_num, index_of(in)))
        return call.send(in.data_addr, variable->value, size);

    // The extra code tells the driver that the variable doesn't exist, which HWRM_ERR_FAIL alone
    // wouldn't.
    hwrm_nvm_get_variable_output out = {};
    out.cmd_err = hwrm_nvm_no_such_variable;
    call.out(out);
    return HWRM_ERR_FAIL;
}

hwrm_error set_variable(Call& call) {
    const auto in = call.in<hwrm_nvm_variable_input>();
    const size_t size = (in.data_len + 7u) / 8;
    const auto data = call.host(in.data_addr, size);
    // The upper limit keeps the copy below inside `value`. An empty value or a partial copy from
    // the host is refused before anything changes.
    if (size == 0 || size > sizeof(Nvram::Variable::value) || data.size() != size) return HWRM_ERR_INVALID_PARAMS;

    Nvram& nvram = call.chip.nvram;
    // The block takes precedence here as in get_variable, so a value is read back from where it
    // was written.
    if (const Home home = home_of(nvram, in); home.block) return set_in_block(nvram, home, data);

    // Keeps the length in bits, as the request gave it. Bytes of `value` beyond the data stay 0.
    Nvram::Variable variable = {in.option_num, in.data_len, index_of(in), {}};
    std::ranges::copy(data, variable.value);
    return nvram.set_variable(variable);
}

}

void add_variables(Chip& chip) {
    chip.firmware.on(HWRM_NVM_GET_VARIABLE, get_variable);
    chip.firmware.on(HWRM_NVM_SET_VARIABLE, set_variable);
}

}
