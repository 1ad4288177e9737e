// nvm getvar and nvm setvar, and the commands with which the configuration script reads and writes options on newer
// chips. These chips keep each option as a variable of the firmware.
#include "chip/firmware/requests.h"
#include "device/current.h"
#include "formats/bits.h"
#include "host/console.h"
#include "nvram/commands.h"
#include "nvram/items.h"
#include "nvram/nvm/subcommands.h"
#include "shell/print.h"
#include <tuple>
#include <utility>

namespace {

using shell::args;
using variable = std::array<uint32_t, 256>;

constexpr uint32_t most_bits = 8 * sizeof(variable);

// What the configuration script knows of an option.
struct option {
    uint16_t id = 0;
    uint32_t size = 0, elements = 0, element_size = 0, first_instance = 0; // sizes in bits
    bool shared = false;

    bool is_array() const { return size == element_size && elements >= 2; } // each element is an instance
    bool is_plain() const { return size <= 32 && elements == 1; }
};

enum class look { bytes, address, decimal_bytes, decimal, text, fields, hex_words };

// Options whose elements have an unusual width, or are shown in an unusual way.
struct special {
    uint16_t id;
    uint8_t width; // in bits; 0: the width that the script gives
    ::look look;
    uint8_t fields = 0;
};

// clang-format off
constexpr special specials[] = {
    {  1,  8, look::address},       {601,  8, look::address},       {762,  8, look::address},  {771, 8, look::address},
    {  2,  8, look::decimal_bytes}, {  3,  8, look::decimal_bytes},
    {  8,  0, look::decimal},       {  9,  0, look::decimal},       { 10,  8, look::text},
    { 11,  4, look::fields, 2},     {104,  4, look::fields, 3},     {403,  4, look::fields, 3},
    {163,  5, look::fields, 5},     {302,  4, look::fields, 4},     {303,  4, look::fields, 4},
    {304,  1, look::fields, 4},     {305,  1, look::fields, 4},
    {306,  8, look::fields, 4},     {307,  8, look::fields, 4},
    {453, 16, look::hex_words, 4},  {454, 16, look::hex_words, 4},
};
// clang-format on

special special_of(const option& option) {
    const auto found = std::ranges::find(specials, option.id, &special::id);
    return found == std::end(specials) ? special{option.id, 0, look::bytes} : *found;
}

formats::field element(uint32_t index, uint8_t width) { return {static_cast<uint16_t>(index * width), width}; }

bool ask_script(Tcl_Interp* interp, const char* procedure, uint16_t id, uint32_t& answer) {
    return shell::run(interp, {procedure, std::to_string(id)}) == TCL_OK &&
           shell::number(interp, Tcl_GetObjResult(interp), answer, 0, most_bits);
}

// Asks the configuration script for the size and the form of an option. If the script doesn't know the option, its size
// is 8 bytes.
bool describe(Tcl_Interp* interp, uint32_t id, option& option) {
    option.id = static_cast<uint16_t>(id);
    uint32_t shared;
    if (!ask_script(interp, "nvmcfgT::getSize", option.id, option.size) ||
        !ask_script(interp, "nvmcfgT::getNumElements", option.id, option.elements) ||
        !ask_script(interp, "nvmcfgT::getElementSize", option.id, option.element_size) ||
        !ask_script(interp, "nvmcfgT::getFirstInstance", option.id, option.first_instance) ||
        !ask_script(interp, "nvmcfgT::isShared", option.id, shared))
        return false;

    option.shared = shared != 0;
    if (option.size == 0) option = {option.id, 64, option.elements, 8, option.first_instance, option.shared};
    if (option.elements == 0) option.elements = 1;
    if (option.element_size == 0) option.element_size = option.size <= 32 ? option.size : 8;
    Tcl_ResetResult(interp);
    return true;
}

int find_option(Tcl_Interp* interp, Tcl_Obj* word, option& option) {
    int id;
    if (Tcl_GetIntFromObj(nullptr, word, &id) != TCL_OK || id > UINT16_MAX)
        return shell::fail_args(interp, "option=read <addr>");
    if (id < 0) return shell::fail(interp, "Bad address, must be larger than 0");
    return describe(interp, static_cast<uint32_t>(id), option) ? TCL_OK : TCL_ERROR;
}

// Reads an option from the firmware. An option that was never set reads as 0.
chip::status fetch(const option& option, uint32_t instance, variable& value) {
    value = {};
    lm_device* const device = device::selected();
    if (!device) return chip::no_answer;

    const auto bits = static_cast<uint16_t>(option.size);
    const chip::status status = nvm_getvar(*device, option.id, bits, instance, formats::bytes_of(value));
    return status == chip::no_variable ? chip::ok : status;
}

// Sets the result for an option that couldn't be read. If the firmware denies access, that is no Tcl error, because the
// script looks for the text ERR_ACCESS_DENIED.
int answer_unread(Tcl_Interp* interp, const option& option, chip::status status) {
    if (status == chip::access_denied) return shell::answer(interp, "ERR_ACCESS_DENIED");
    return shell::fail(interp, format("Option %u could not be read.", option.id));
}

int store(Tcl_Interp* interp, const option& option, uint32_t instance, const variable& value) {
    if (instance > UINT16_MAX) return shell::fail(interp, format("Option %u has no instance %u.", option.id, instance));

    lm_device* const device = device::selected();
    const bool as_default = shell::get(interp, "::current", "IS_NVM_FACTORY_MODE") == "1";
    const chip::status status = device
                                    ? nvm_setvar(*device, option.id, static_cast<uint16_t>(option.size),
                                                 static_cast<uint16_t>(instance), as_default, formats::bytes_of(value))
                                    : chip::no_answer;
    if (status == chip::ok) return TCL_OK;
    if (status == chip::access_denied) return shell::fail(interp, "ERR_ACCESS_DENIED");
    return shell::fail(interp, format("Option %u could not be written.", option.id));
}

int store_array(Tcl_Interp* interp, const option& option, uint32_t instance, std::span<const uint32_t> numbers) {
    for (uint32_t i = 0; i < std::min<size_t>(numbers.size(), option.elements); ++i) {
        const uint32_t own = option.first_instance + i;
        if (store(interp, option, option.shared ? own : own << 8 | instance, {numbers[i]}) != TCL_OK) return TCL_ERROR;
    }
    return TCL_OK;
}

variable pack(const option& option, std::span<const uint32_t> numbers) {
    if (option.is_plain()) return {numbers[0]};

    uint8_t width = special_of(option).width;
    if (width == 0) width = option.element_size == 32 || option.element_size == 16 ? option.element_size & 0xFF : 8;
    variable value{};
    for (uint32_t i = 0; i < numbers.size() && i * width < option.size; ++i)
        formats::set(value, element(i, width), numbers[i]);
    return value;
}

bool read_numbers(Tcl_Interp* interp, Tcl_Obj* list, std::vector<uint32_t>& numbers) {
    args words;
    if (!shell::elements(interp, list, words)) return false;
    if (words.empty()) return shell::number(interp, list, numbers.emplace_back()); // sets the error message
    return std::ranges::all_of(words,
                               [&](Tcl_Obj* word) { return shell::number(interp, word, numbers.emplace_back()); });
}

// Returns the fields of an option as text, the highest field first.
std::string fields_text(const variable& value, const special& form) {
    std::string text;
    for (uint32_t i = form.fields; i-- > 0;) {
        const auto field = static_cast<uint16_t>(formats::get(value, element(i, form.width)));
        text += text.empty() ? " " : ":";
        text += form.look == look::hex_words ? format("%x", formats::swapped(field)) : std::to_string(field);
    }
    return text;
}

std::string bytes_text(formats::bytes bytes, look how) {
    std::string text;
    for (const uint8_t byte : bytes) {
        text += how == look::bytes ? format(" %x", byte) : format(how == look::address ? "%2.2x:" : "%d:", byte);
    }
    if (text.ends_with(':')) text.back() = '\n';
    return text;
}

std::string value_text(const option& option, const variable& value) {
    const special form = special_of(option);
    const size_t size = (option.size + 7) / 8;
    if (form.look == look::decimal) return format(" %d", value[0]);
    if (option.is_plain()) return format(" %x", value[0]);
    if (form.look == look::text)
        return std::string(formats::up_to_nul(formats::text_in(formats::bytes_of(value).first(size))));

    variable shown = value; // with the highest byte of each whole dword first
    for (uint32_t& dword : std::span(shown).first(option.size / 32)) dword = formats::swapped(dword);
    if (form.fields > 0) return fields_text(shown, form);

    const size_t unused = form.look == look::address ? std::min<size_t>(2, size) : 0;
    return bytes_text(formats::bytes_of(shown).first(size).subspan(unused), form.look);
}

// Reads the arguments: option ?size? ?instance?. The size is ignored, because the configuration script knows it.
int read_request(Tcl_Interp* interp, int argc, Tcl_Obj* const argv[], option& option, uint32_t& instance) {
    if (argc < 2 || argc > 4)
        return shell::fail_args(interp, format("%s addr [nbytes]", Tcl_GetString(argv[0])).c_str());
    instance = 0;
    if (argc == 4 && !shell::number(interp, argv[3], instance)) return TCL_ERROR;
    return find_option(interp, argv[1], option);
}

}

int tcl_al_nvm_getvar_cmd(Tcl_Interp* interp, args words) {
    option option;
    variable value;
    if (find_option(interp, words[0], option) != TCL_OK) return TCL_ERROR;
    const uint32_t instance = current_number(interp, "SPECIAL_NVM_MODE_FUNC_NUM");
    if (const chip::status status = fetch(option, instance, value)) return answer_unread(interp, option, status);
    if (shell::run(interp, {"nvmcfgT::getDescription", std::to_string(option.id)}) != TCL_OK) return TCL_ERROR;

    std::string description = Tcl_GetStringResult(interp);
    if (description.empty()) description = format("%d: reserve                                        :", option.id);
    say("\n---------------------------------------------------------------------------\n");
    return shell::answer(interp, "  " + description + " " + value_text(option, value));
}

int tcl_al_nvm_setvar_cmd(Tcl_Interp* interp, args words) {
    if (words.size() != 3) return shell::fail_args(interp, "nvm setvar <item> <value|list> <instance>");
    uint32_t id, instance;
    if (!shell::number(nullptr, words[0], id, 0, UINT16_MAX) || !shell::number(nullptr, words[2], instance))
        return shell::fail(interp, "0");

    option option;
    std::vector<uint32_t> numbers;
    if (!describe(interp, id, option) || !read_numbers(interp, words[1], numbers)) return TCL_ERROR;

    const host::hold_ctrl_c all_elements;
    return option.is_array() ? store_array(interp, option, instance, numbers)
                             : store(interp, option, instance, pack(option, numbers));
}

int tcl_nvm_set_var(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    return tcl_al_nvm_setvar_cmd(interp, shell::arguments(argc, argv));
}

// Returns one element of an option in each call. The first call reads the whole option from the firmware.
int tcl_al_nvm_get_bits_cfgh_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    static struct {
        std::tuple<const lm_device*, uint16_t, uint32_t> of;
        uint32_t bit = 0;
        variable value;
    } walk;

    option option;
    uint32_t instance;
    if (read_request(interp, argc, argv, option, instance) != TCL_OK) return TCL_ERROR;

    const decltype(walk.of) wanted{device::selected(), option.id, instance};
    if (std::exchange(walk.of, wanted) != wanted) walk.bit = 0;
    if (walk.bit == 0) {
        if (const chip::status status = fetch(option, instance, walk.value))
            return answer_unread(interp, option, status);
    }
    if (option.is_array()) return shell::answer_number(interp, walk.value[0]);

    const auto width = static_cast<uint8_t>(std::min(option.element_size, 32u));
    const uint32_t next = formats::get(walk.value[walk.bit / 32], {static_cast<uint16_t>(walk.bit % 32), width});
    walk.bit += option.element_size;
    if (walk.bit >= option.size || option.elements == 1) walk.bit = 0;
    return shell::answer_number(interp, next);
}

int tcl_al_read_byte_list_cfgh_cmd(ClientData, Tcl_Interp* interp, int argc, Tcl_Obj* const argv[]) {
    option option;
    uint32_t instance;
    variable value;
    if (read_request(interp, argc, argv, option, instance) != TCL_OK) return TCL_ERROR;
    if (const chip::status status = fetch(option, instance, value)) return answer_unread(interp, option, status);

    const auto size = static_cast<int>(std::min<size_t>(option.size / 8 + 1, sizeof value));
    return shell::answer(interp, Tcl_NewByteArrayObj(formats::bytes_of(value).data(), size));
}
