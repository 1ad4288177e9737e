# Writes hwrmtmpl.tcl. From this script, our other scripts know which fields an HWRM request or response has, and where.
# It is made from the C++ structures that the tool sends.
#   tclsh templates.tcl REQUESTS SCRIPT CHECKS   REQUESTS is the folder with the structures, and SCRIPT the script.
#                                                CHECKS is a C++ file that is also written: with it, the compiler checks
#                                                the offsets of all members of the structures
lassign $argv folder script checks
set headers {hwrm.h hwrm_driver.h debug_requests.h}

# These requests and responses have no structure of their own, or their structure leaves out fields that the tool never
# sets. Each row has the name, the structure that is used, and for some members of this structure the fields that take
# their place. A request that is neither in this list nor in a header has only the common header. A response that is in
# neither has only the common header and the valid byte.
set variants {
    func_qcfg_input                   {func_qcaps_input}
    vnic_alloc_output                 {alloc_output id {uint16_t vnic_id;} logical_ring_id {}}
    ring_alloc_output                 {alloc_output id {uint16_t ring_id;}}
    ring_grp_alloc_output             {alloc_output id {uint16_t ring_group_id;} logical_ring_id {}}
    vnic_rss_cos_lb_ctx_alloc_output  {alloc_output id {uint16_t rss_cos_lb_ctx_id;} logical_ring_id {}}
    vnic_free_input                   {free_input id {uint32_t vnic_id;}}
    ring_grp_free_input               {free_input id {uint32_t ring_group_id;}}
    vnic_rss_cos_lb_ctx_free_input    {free_input id {uint16_t rss_cos_lb_ctx_id;}}
    cfa_l2_filter_free_input          {free_input id {uint64_t l2_filter_id;}}
    nvm_raw_dump_input                {nvm_raw_input host_addr {uint64_t host_dest_addr;}}
    nvm_raw_write_blk_input           {nvm_raw_input host_addr {uint64_t host_src_addr;} offset {uint32_t dest_addr;}}
    nvm_get_variable_input            {nvm_variable_input data_addr {uint64_t dest_data_addr;}
                                       index {uint16_t index_0, index_1, index_2, index_3;}}
    nvm_set_variable_input            {nvm_variable_input data_addr {uint64_t src_data_addr;}
                                       index {uint16_t index_0, index_1, index_2, index_3;}}
    func_cfg_input                    {func_cfg_input unused_1 {
        uint8_t dflt_mac_addr[6]; uint16_t dflt_vlan; uint8_t dflt_ip_addr[16]; uint32_t min_bw, max_bw;
        uint16_t async_event_cr; uint8_t vlan_antispoof_mode, allowed_vlan_pris, evb_mode;}}
    port_mac_cfg_input                {port_mac_cfg_input unused {
        uint8_t vlan_pri2cos_map_pri, unused, tunnel_pri2cos_map_pri, dscp2pri_map_pri;
        uint16_t rx_ts_capture_ptp_msg_type, tx_ts_capture_ptp_msg_type; uint8_t cos_field_cfg;}}
}

proc source_of {name} {
    set file [open $::folder/$name]
    try { regsub -all {//[^\n]*} [read $file] {} } finally { close $file }
}

# Returns the place of each member in DECLARATIONS, if the first one begins at OFFSET. For each name, the result has the
# offset, the number of bits, and the number of elements. A member that isn't an array has 0 elements.
proc members {declarations offset} {
    set found {}
    foreach {- bits names} [regexp -all -inline {uint(\d+)_t ([^;\{]+);} $declarations] {
        foreach {- name count} [regexp -all -inline {(\w+)(?:\[(\d+)\])?} $names] {
            set bytes [expr {$bits / 8}]
            set offset [expr {($offset + $bytes - 1) / $bytes * $bytes}]
            if {$count eq {}} { set count 0 }
            dict set found $name [list $offset $bits $count]
            incr offset [expr {$bytes * max(1, $count)}]
        }
    }
    return $found
}

proc size_of {members} {
    lassign [lindex $members end] offset bits count
    expr {$offset + $bits / 8 * max(1, $count)}
}

# Returns the names and values of the enumerators in BODY.
proc enumerators {body} {
    set found {}
    set next 0
    foreach {- name value} [regexp -all -inline {(\w+)(?: = (\w+))?} $body] {
        if {$value ne {}} { set next [expr {$value}] }
        lappend found $name $next
        incr next
    }
    return $found
}

proc enumeration {name} {
    regexp "enum $name : \\w+ {(\[^\}\]*)}" $::text - body
    enumerators $body
}

# Returns the single bits of MEMBER that a structure names. If the name of a bit begins with has_, the bit belongs to
# the member `enables`. Otherwise, it belongs to the member `flags` or `mask`.
proc bits_of {declarations member} {
    set found {}
    foreach {- body} [regexp -all -inline {enum : \w+ \{([^\}]*)\}} $declarations] {
        dict for {name value} [enumerators $body] {
            set owners [expr {[regsub {^has_} $name {} name] ? "enables" : "flags mask"}]
            if {$member in $owners && ($value & ($value - 1)) == 0} {
                lappend found $name [expr {[string length [format %b $value]] - 1}]
            }
        }
    }
    return $found
}

proc entries {name place declarations} {
    lassign $place offset bits count
    set head [list $offset $bits UINT$bits]
    if {$count} { return [list [list ARRAY $name {*}$head $count RAW]] }
    if {[dict exists $::named_values $name]} {
        set values [lmap {text value} [dict get $::named_values $name] { list ENUM_VAL $text 0 $bits $value }]
        return [list [list ENUM $name {*}$head 0 $bits] {*}$values ENUM_END]
    }
    set ranges [lmap {bit low} [bits_of $declarations $name] { list BITFIELD $bit {*}$head $low 1 }]
    list [list FIELD $name {*}$head RAW] {*}$ranges
}

proc template {name size members {declarations {}}} {
    set lines [list [list STRUCT_START $name 0 0 $size]]
    foreach {member place} $members {
        if {![string match unused* $member]} { lappend lines {*}[entries $member $place $declarations] }
    }
    lappend lines STRUCT_END
    return "set template($name) {\n[join [lmap line $lines { list $line }] \n]\n}\n"
}

proc message {name header} {
    set details [lassign [expr {[dict exists $::variants $name] ? [dict get $::variants $name] : $name}] base]
    set declarations [expr {[dict exists $::structures hwrm_$base] ? [dict get $::structures hwrm_$base] : ""}]
    set members [concat $header [members $declarations [size_of $header]]]
    set fields {}
    dict for {member place} $members {
        if {[dict exists $details $member]} {
            lappend fields {*}[members [dict get $details $member] [lindex $place 0]]
        } else {
            lappend fields $member $place
        }
    }
    template hwrm_$name [size_of $members] $fields $declarations
}

proc layout_checks {name declarations} {
    set members [members $declarations [expr {[regexp {(\w+) hdr;} $declarations - header] ?
                                              [size_of [members [dict get $::structures $header] 0]] : 0}]]
    set checks [lmap {member place} $members { format {offsetof(%s, %s) == %d} $name $member [lindex $place 0] }]
    return "static_assert([join [list {*}$checks "sizeof($name) == [size_of $members]"] { && }]);\n"
}

proc write {path text} {
    set file [open $path w]
    try { puts -nonewline $file $text } finally { close $file }
}

set text [join [lmap name $headers { source_of $name }] \n]
set structures {}
foreach {- name body} [regexp -all -inline {struct (hwrm_\w+) \{((?:[^\{\}]|\{[^\}]*\})*)\};} $text] {
    dict set structures $name $body
}

set types [string map {HWRM_ {}} [enumeration hwrm_type]]
regexp {namespace debug_request \{\s*inline constexpr uint16_t ([^;]*);} $text - debug_types
dict for {name type} [enumerators $debug_types] { lappend types DBG_[string toupper $name] $type }

regexp {code_name errors\[\] = \{([^;]*);} [source_of hwrm_names.cpp] - error_rows
set errors {}
foreach {- code name} [regexp -all -inline {(0x\w+), "(\w+)"} $error_rows] { lappend errors $name [expr {$code}] }

set named_values [dict create error_code $errors indirect_access_type [enumeration indirect_access_type] \
                      ring_type [string toupper [string map {hwrm_ring_ {}} [enumeration hwrm_ring_type]]]]

set request [members [dict get $structures hwrm_req_hdr_t] 0]
set response [members [dict get $structures hwrm_resp_hdr_t] 0]
set made [template hwrm_cmd_hdr [size_of $request] $request]
append made [template hwrm_resp_hdr [size_of $response] $response]
dict for {command type} $types {
    set name [string tolower $command]
    if {![dict exists $structures hwrm_${name}_output] && ![dict exists $variants ${name}_output]} {
        dict set variants ${name}_output dbg_output
    }
    append made [message ${name}_input $request] [message ${name}_output $response]
    lappend pairs hwrm_${name}_input $command
}
append made [list set template(input_list) $pairs] \n

# Adds an enumeration with the types of all requests. find_hwrm_cmd_id searches for a type there.
set named_values [dict create req_type $types]
append made [template cmd_nums 2 {req_type {0 16 0}}]
write $script $made

write $checks [join [list {*}[lmap name $headers { format {#include "formats/requests/%s"} $name }] "#include <cstddef>\n" \
                         {*}[lmap {name declarations} $structures { layout_checks $name $declarations }]] \n]
