#include "traffic/commands/objects.h"
#include <cstring>

using traffic::packet;

namespace {

l2_spec_t* spec_of(Tcl_Obj* object) { return static_cast<l2_spec_t*>(object->internalRep.otherValuePtr); }
packet* packet_of(Tcl_Obj* object) { return static_cast<packet*>(object->internalRep.otherValuePtr); }

Tcl_Obj* hold(Tcl_Obj* object, const Tcl_ObjType* type, void* content) {
    Tcl_InvalidateStringRep(object);
    object->typePtr = type;
    object->internalRep.otherValuePtr = content;
    return object;
}

void set_text(Tcl_Obj* object, const std::string& text) {
    object->length = static_cast<int>(text.size());
    object->bytes = std::strcpy(Tcl_Alloc(static_cast<unsigned>(text.size()) + 1), text.c_str());
}

void FreeL2SpecInternalRep(Tcl_Obj* object) { delete spec_of(object); }

void DupL2SpecInternalRep(Tcl_Obj* source, Tcl_Obj* copy) {
    hold(copy, source->typePtr, new l2_spec_t(*spec_of(source)));
}

void UpdateStringOfL2Spec(Tcl_Obj* object) {
    set_text(object, "L2Spec: " + traffic::address_text(reinterpret_cast<uintptr_t>(spec_of(object))) + "\n");
}

void FreeL2pktInternalRep(Tcl_Obj* object) {
    l2_main_free_packet(*packet_of(object));
    delete packet_of(object);
}

void DupL2pktInternalRep(Tcl_Obj* source, Tcl_Obj* copy) {
    const packet& record = *packet_of(source);
    hold(copy, source->typePtr, new packet(record ? l2_main_duplicate_packet(*record) : nullptr));
}

void UpdateStringOfL2pkt(Tcl_Obj* object) {
    const packet& record = *packet_of(object);
    set_text(object, "L2Packet: " + traffic::address_text(reinterpret_cast<uintptr_t>(record.get())) +
                         (record ? traffic::fragment_addresses(*record) : ""));
}

const Tcl_ObjType spec_type = {"L2Spec", FreeL2SpecInternalRep, DupL2SpecInternalRep, UpdateStringOfL2Spec};
const Tcl_ObjType packet_type = {"L2pkt", FreeL2pktInternalRep, DupL2pktInternalRep, UpdateStringOfL2pkt};

}

Tcl_Obj* tcl_al_new_l2pkt_obj(packet record) { return hold(Tcl_NewObj(), &packet_type, new packet(std::move(record))); }

namespace traffic {

Tcl_Obj* new_spec_object() { return hold(Tcl_NewObj(), &spec_type, new l2_spec_t); }

l2_spec_t* spec_in(Tcl_Obj* object) { return object->typePtr == &spec_type ? spec_of(object) : nullptr; }

packet* packet_in(Tcl_Obj* object) { return object->typePtr == &packet_type ? packet_of(object) : nullptr; }

l2_packet_t* record_in(Tcl_Interp* interp, Tcl_Obj* object, const char* wrong) {
    const packet* const held = packet_in(object);
    if (held && *held) return held->get();

    shell::fail(interp, held ? no_record : wrong);
    return nullptr;
}

// An empty text counts as a list too, because Tcl keeps an empty list as an empty text.
bool is_list_object(Tcl_Obj* object) {
    static const Tcl_ObjType* const list_type = Tcl_GetObjType("list");
    return object->typePtr == list_type || (object->bytes && object->length == 0);
}

list_view::list_view(Tcl_Obj* object) {
    if (spec_in(object) || packet_in(object)) return;

    // The copy shares the list's elements, and keeps them even if the original list is deleted.
    Tcl_Obj* const copy = is_list_object(object) ? Tcl_DuplicateObj(object) : shell::text(shell::view(object));
    Tcl_IncrRefCount(copy);
    if (int count; Tcl_ListObjLength(nullptr, copy, &count) == TCL_OK) {
        list = copy;
    } else {
        Tcl_DecrRefCount(copy);
    }
}

list_view::~list_view() {
    if (list) Tcl_DecrRefCount(list);
}

shell::args list_view::elements() const {
    int count = 0;
    Tcl_Obj** first = nullptr;
    if (list) Tcl_ListObjGetElements(nullptr, list, &count, &first);
    return {first, static_cast<size_t>(count)};
}

int answer_and_set(Tcl_Interp* interp, Tcl_Obj* result, Tcl_Obj* variable) {
    Tcl_IncrRefCount(result);
    const bool set = Tcl_SetVar2Ex(interp, Tcl_GetString(variable), nullptr, result, TCL_LEAVE_ERR_MSG) != nullptr;
    if (set) shell::answer(interp, result);
    Tcl_DecrRefCount(result);
    return set ? TCL_OK : TCL_ERROR;
}

int answer_fields(Tcl_Interp* interp, const formats::field_list& fields, Tcl_Obj* array) {
    if (array) {
        for (const auto& [name, value] : fields.entries) {
            if (!Tcl_SetVar2(interp, Tcl_GetString(array), name.c_str(), value.c_str(), TCL_LEAVE_ERR_MSG))
                return TCL_ERROR;
        }
        return shell::answer_number(interp, 1);
    }

    Tcl_Obj* const list = Tcl_NewListObj(0, nullptr);
    for (const auto& [name, value] : fields.entries) {
        Tcl_ListObjAppendElement(nullptr, list, shell::text(name));
        Tcl_ListObjAppendElement(nullptr, list, shell::text(value));
    }
    return shell::answer(interp, list);
}

const shell::option* find_option(Tcl_Interp* interp, shell::args command, const shell::option* table,
                                 const char* expected) {
    if (command.size() < 2) {
        Tcl_WrongNumArgs(interp, 1, command.data(), expected);
        return nullptr;
    }
    int index;
    const int code = Tcl_GetIndexFromObjStruct(interp, command[1], table, sizeof *table, "option", 0, &index);
    return code == TCL_OK ? table + index : nullptr;
}

int run_option(Tcl_Interp* interp, shell::args command, const shell::option& chosen) {
    const shell::args words = command.subspan(2);
    if (words.size() >= chosen.least && (words.size() <= chosen.most || chosen.most == shell::many))
        return chosen.run(interp, words);

    Tcl_WrongNumArgs(interp, 2, command.data(), chosen.expected);
    return TCL_ERROR;
}

}
