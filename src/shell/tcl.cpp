#include "shell/tcl.h"
#include <charconv>
#include <cstring>
#include <vector>

void Tcl_SetIntObjFormat(Tcl_Obj* integer, int format) {
    Tcl_WideInt value;
    if (format < int_decimal || format > int_decimal8 || Tcl_GetWideIntFromObj(nullptr, integer, &value) != TCL_OK)
        return;

    if (format == int_decimal16 || format == int_hex16) value &= 0xffff;
    if (format == int_decimal8 || format == int_hex8) value &= 0xff;
    const bool decimal = format == int_decimal || format == int_decimal16 || format == int_decimal8;

    char text[24] = "0x";
    char* const digits = decimal ? text : text + 2;
    char* const end = decimal ? std::to_chars(digits, text + sizeof text, value).ptr
                              : std::to_chars(digits, text + sizeof text, static_cast<uint64_t>(value), 16).ptr;

    // The object stays an integer. Only the text that is printed for it changes.
    Tcl_InvalidateStringRep(integer);
    integer->length = static_cast<int>(end - text);
    integer->bytes = Tcl_Alloc(static_cast<unsigned>(integer->length) + 1);
    std::memcpy(integer->bytes, text, static_cast<size_t>(integer->length));
    integer->bytes[integer->length] = 0;
}

namespace shell {

Tcl_Obj* hex(uint64_t value) {
    Tcl_Obj* const integer = Tcl_NewWideIntObj(static_cast<Tcl_WideInt>(value));
    Tcl_SetIntObjFormat(integer, int_hex);
    return integer;
}

int run(Tcl_Interp* interp, std::initializer_list<std::string_view> words) {
    std::vector<Tcl_Obj*> objects;
    for (const std::string_view word : words) {
        objects.push_back(text(word));
        Tcl_IncrRefCount(objects.back());
    }
    const int code = Tcl_EvalObjv(interp, static_cast<int>(objects.size()), objects.data(), TCL_EVAL_GLOBAL);
    for (Tcl_Obj* const object : objects) Tcl_DecrRefCount(object);
    return code;
}

std::string get(Tcl_Interp* interp, const char* array, const char* entry) {
    const char* const value = Tcl_GetVar2(interp, array, entry, TCL_GLOBAL_ONLY);
    return value ? value : "";
}

void set(Tcl_Interp* interp, const char* array, const char* entry, std::string_view value) {
    Tcl_SetVar2Ex(interp, array, entry, text(value), TCL_GLOBAL_ONLY);
}

int fail(Tcl_Interp* interp, std::string_view message) {
    Tcl_SetObjResult(interp, text(message));
    return TCL_ERROR;
}

int fail_args(Tcl_Interp* interp, const char* expected) {
    Tcl_WrongNumArgs(interp, 0, nullptr, expected);
    return TCL_ERROR;
}

Tcl_Obj* text(std::string_view value) { return Tcl_NewStringObj(value.data(), static_cast<int>(value.size())); }

std::string_view view(Tcl_Obj* object) {
    int length;
    const char* const bytes = Tcl_GetStringFromObj(object, &length);
    return {bytes, static_cast<size_t>(length)};
}

std::string decoded(std::string_view file) {
    constexpr std::string_view utf8_mark = "\xEF\xBB\xBF", utf16_mark = "\xFF\xFE";
    if (file.starts_with(utf8_mark)) return std::string(file.substr(utf8_mark.size()));
    if (!file.starts_with(utf16_mark)) return std::string(file);

    file.remove_prefix(utf16_mark.size());
    const Tcl_Encoding utf16 = Tcl_GetEncoding(nullptr, "unicode");
    Tcl_DString converted;
    Tcl_ExternalToUtfDString(utf16, file.data(), static_cast<int>(file.size()), &converted);
    const std::string text(Tcl_DStringValue(&converted), static_cast<size_t>(Tcl_DStringLength(&converted)));
    Tcl_DStringFree(&converted);
    Tcl_FreeEncoding(utf16);
    return text;
}

}
