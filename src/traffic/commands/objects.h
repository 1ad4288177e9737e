// Makes packet specs and packets available as Tcl values, and holds what the commands l2spec and l2pkt share.
#pragma once
#include "shell/words.h"
#include "traffic/packet.h"
#include "traffic/spec/spec.h"

Tcl_Obj* tcl_al_new_l2pkt_obj(traffic::packet record);

namespace traffic {

Tcl_Obj* new_spec_object();

// These return a pointer to the spec or the packet that a Tcl value holds, or null if the value holds something else. A
// text is never converted into a spec or a packet. A packet is itself a shared pointer. If the packet was freed,
// packet_in still returns the packet's address, but the shared pointer there is null.
l2_spec_t* spec_in(Tcl_Obj* object);
packet* packet_in(Tcl_Obj* object);

// Returns the record of the packet that a Tcl value holds. If there is none, returns null and leaves an error message
// as the result. WRONG is the message for a value that isn't a packet.
inline constexpr char no_packet[] = "Converting to L2pkt object denied", no_record[] = "Null L2pkt structure";
l2_packet_t* record_in(Tcl_Interp* interp, Tcl_Obj* object, const char* wrong = no_packet);

bool is_list_object(Tcl_Obj* object);

// Reads a Tcl value as a list, without changing the value's type. A spec or a packet can't be read as a list.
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

// Returns RESULT to the script, and also stores it in the variable.
int answer_and_set(Tcl_Interp* interp, Tcl_Obj* result, Tcl_Obj* variable);

// Returns the names and values of the fields as a flat list. If ARRAY is given, stores them in this Tcl array and
// returns 1.
int answer_fields(Tcl_Interp* interp, const formats::field_list& fields, Tcl_Obj* array = nullptr);

// These find and run an option of a command. Options may be abbreviated. In contrast to shell::dispatch, the usage
// texts in TABLE begin after the option's name.
const shell::option* find_option(Tcl_Interp* interp, shell::args command, const shell::option* table,
                                 const char* expected);
int run_option(Tcl_Interp* interp, shell::args command, const shell::option& chosen);

}
