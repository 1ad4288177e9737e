// Specs and packets as values of the interpreter, and what their two commands share.
#pragma once
#include "shell/words.h"
#include "traffic/packet.h"
#include "traffic/spec/spec.h"

Tcl_Obj* tcl_al_new_l2pkt_obj(traffic::packet record);

namespace traffic {

Tcl_Obj* new_spec_object();

// Null for any other value: no text ever becomes a spec or a packet. A packet that was freed holds no record.
l2_spec_t* spec_in(Tcl_Obj* object);
packet* packet_in(Tcl_Obj* object);

// Null, and the result says why: WRONG for what is no packet.
inline constexpr char no_packet[] = "Converting to L2pkt object denied", no_record[] = "Null L2pkt structure";
l2_packet_t* record_in(Tcl_Interp* interp, Tcl_Obj* object, const char* wrong = no_packet);

bool is_list_object(Tcl_Obj* object);

// The elements of a value that reads as a list. The value keeps its type, and a spec or a packet is no list.
class list_view {
public:
    explicit list_view(Tcl_Obj* object);
    ~list_view();
    list_view(const list_view&) = delete;
    list_view& operator=(const list_view&) = delete;

    bool ok() const { return list != nullptr; }
    shell::args elements() const;

private:
    Tcl_Obj* list = nullptr;
};

int answer_and_set(Tcl_Interp* interp, Tcl_Obj* result, Tcl_Obj* variable);

// The fields as a flat list; with the name of an array they go there, and the result is 1.
int answer_fields(Tcl_Interp* interp, const formats::field_list& fields, Tcl_Obj* array = nullptr);

// Like shell::dispatch, but options may be abbreviated, and `expected` holds only what follows the option.
const shell::option* find_option(Tcl_Interp* interp, shell::args command, const shell::option* table,
                                 const char* expected);
int run_option(Tcl_Interp* interp, shell::args command, const shell::option& chosen);

}
