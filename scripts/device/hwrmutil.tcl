# Sends requests to the adapter's firmware. A script can give a request as 32-bit words, or field by field with the
# templates of hwrmtmpl.tcl.
package provide _hwrm2util 1.0

namespace eval _hwrm2util {
    variable sequence 0 timeout_ms 2000
    variable window_words 32 response_size 512 unanswered 0xdeadbeef
    # For each channel: the window in BAR 0 that takes the request, and its doorbell.
    variable channels {main {0x200 0x300} kong {0xc00 0xd00} debug {0 0x100}}
    variable header_size 16
    variable awaited {} ;# for each device and channel: the buffers that the firmware may still write to

    # Waits until the response to a request is complete. The firmware writes its last byte last, and this byte is 1.
    proc wait_for_answer {address} {
        variable timeout_ms
        variable response_size
        variable unanswered
        for {set ms 0} {$ms <= $timeout_ms} {incr ms 5} {
            set length [expr {[hmem read [expr {$address + 4}]] >> 16}]
            if {[hmem read $address] != $unanswered && $length >= 9 && $length <= $response_size &&
                [hmem read -b [expr {$address + $length - 1}]] == 1} {
                return [ts_host_words $address [expr {($length + 3) / 4}]]
            }
            delay_msec 5
        }
        throw {TS SILENT} [silence]
    }

    # Returns why a request had no response.
    proc silence {} {
        if {!$::sys(NO_PCI) && [set reason [ts_obstacle]] ne {}} { return $reason }
        return "the firmware doesn't answer"
    }

    # Sends a request to the firmware. BODY has the 32-bit words after the header. Returns the words of the response,
    # even if the firmware refuses the request.
    proc exchange {type body {channel main}} {
        namespace upvar ::_hwrm2util sequence sequence response_size size awaited awaited
        ts_need_device
        # These requests read or write memories, and have a channel of their own.
        if {$channel eq "main" && $type >= 0xff10 && $type <= 0xff12} { set channel debug }
        lassign [dict get $::_hwrm2util::channels $channel] window doorbell
        set sequence [expr {($sequence + 1) & 0xffff}]
        set address [ts_whole [hmem palloc $size hwrm]]
        hmem fill $address $size 0
        hmem write $address $::_hwrm2util::unanswered

        # The request is filled up with zeros, so that nothing of an earlier, longer request stays in the window.
        set request [list [expr {$type | 0xffff << 16}] [expr {$sequence | 0xffff << 16}] {*}[ts_halves $address] \
            {*}$body]
        lappend request {*}[lrepeat [expr {$::_hwrm2util::window_words - [llength $request]}] 0]
        try {
            bar 0 buffer $window $request
            bar 0 write $doorbell 1 4
        } on error {reason} {
            hmem free $address
            error [expr {$reason eq {} ? [silence] : $reason}]
        }
        dict lappend awaited $::current(DEV),$channel $address
        set answer [wait_for_answer $address]
        # The firmware responds in the order of the requests, so the buffers of all earlier requests are free too.
        foreach done [dict get $awaited $::current(DEV),$channel] { hmem free $done }
        dict unset awaited $::current(DEV),$channel
        return $answer
    }

    proc check_response {type answer} {
        lassign $answer first second
        if {$first >> 16 != $type || ($second & 0xffff) != $::_hwrm2util::sequence} {
            error [format "the firmware's response doesn't belong to request 0x%04x" $type]
        }
        if {$first & 0xffff} {
            set code [expr {$first & 0xffff}]
            throw [list TS REFUSED $code] [format "the firmware refuses request 0x%04x: error %d" $type $code]
        }
    }

    # Returns the fields of a template. For each name: its offset, its size in bits, the number of elements (0 if it
    # isn't an array), and the names of its values.
    proc fields_of {name} {
        set fields {}
        foreach entry $::template($name) {
            lassign $entry kind name offset bits - count
            switch $kind {
                FIELD - ENUM { dict set fields [set field $name] [list $offset $bits 0 {}] }
                ARRAY { dict set fields $name [list $offset $bits $count {}] }
                ENUM_VAL {
                    set place [dict get $fields $field]
                    lset place 3 [dict replace [lindex $place 3] $name [lindex $entry 4]]
                    dict set fields $field $place
                }
            }
        }
        return $fields
    }

    proc get_hwrm_args {template} {
        dict filter [fields_of $template] script {- place} { expr {[lindex $place 0] >= $::_hwrm2util::header_size} }
    }

    proc format_of {bits} { dict get {8 c 16 s 32 i 64 w} $bits }

    # Converts the value of a field to a list of numbers. An array takes a list of its first elements. An array of bytes
    # also takes a text such as 02:7d:5a.
    proc numbers {name place value} {
        lassign $place - bits count names
        if {[dict exists $names $value]} { return [dict get $names $value] }
        if {$count && $bits == 8 && [regexp {^\w\w(:\w\w)+$} $value]} { set value 0x[string map {: { 0x}} $value] }
        set numbers [regexp -all -inline {\S+} $value]
        foreach number $numbers {
            if {![string is entier -strict $number] || $number < 0 || $number >> $bits} { set numbers {} }
        }
        if {$numbers eq {} || [llength $numbers] > max(1, $count)} {
            error "bad $name \"$value\": should be [expr {$count ? "up to $count numbers" : "a number"}] of $bits bits"
        }
        return $numbers
    }

    # Returns the 32-bit words after the header of a request. WORDS has the values in the order of the fields, or each
    # value after its -FIELD.
    proc generate_hwrm_body {template words} {
        set fields [get_hwrm_args $template]
        set waiting [dict keys $fields]
        set bytes [binary format x[lindex $::template($template) 0 4]]
        while {$words ne {}} {
            set words [lassign $words value]
            if {[regexp {^-([a-z].*)} $value - name]} {
                set words [lassign $words value]
            } else {
                set waiting [lassign $waiting name]
            }
            if {![dict exists $fields $name]} {
                error "no field for \"[string trim "$name $value"]\": there are [join [dict keys $fields] {, }]"
            }
            lassign [set place [dict get $fields $name]] offset bits
            set bytes [binary format "a* @$offset [format_of $bits]*" $bytes [numbers $name $place $value]]
        }
        binary scan $bytes "@$::_hwrm2util::header_size iu*" body
        return $body
    }

    # Returns the value of a field, or nothing if the response is too short to contain it.
    proc extract_value {bytes place} {
        lassign $place offset bits count
        if {[binary scan $bytes "@$offset [format_of $bits]u[expr {max(1, $count)}]" value]} { return $value }
    }

    # Returns a dictionary of all fields that BYTES contain, except `valid`.
    proc values_of {template bytes} {
        dict map {name place} [fields_of $template] {
            if {[set value [extract_value $bytes $place]] eq {} || $name eq "valid"} continue
            set value
        }
    }

    proc print_line {name place numbers args} {
        set digits [expr {[lindex $place 1] / 4}]
        puts [format "%-24s %s" $name [concat [lmap number $numbers { format 0x%0*llx $digits $number }] {*}$args]]
    }

    proc print_array {name place values} { print_line $name $place $values }
    proc print_field {name place value} { print_line $name $place $value ($value) }
    proc print_enum {name place value} {
        print_line $name $place $value ($value) [dict keys [dict filter [lindex $place 3] value $value]]
    }

    proc print_struct_entry {name place value} {
        lassign $place - - count names
        if {$count} { return [print_array $name $place $value] }
        if {$names ne {}} { return [print_enum $name $place $value] }
        print_field $name $place $value
    }

    proc print_values {template values} {
        set places [fields_of $template]
        dict for {name value} $values { print_struct_entry $name [dict get $places $name] $value }
    }

    proc usage {command template} {
        set text "Usage: test_hwrm_[string tolower $command] \[-quiet\] \[VALUE ...\] \[-FIELD VALUE ...\]\n"
        dict for {name place} [get_hwrm_args $template] {
            lassign $place - bits count names
            set shape [expr {$count ? "$count x $bits bits" : "$bits bits"}]
            append text [string trimright [format "    %-28s %-14s %s" $name $shape [dict keys $names]]] \n
        }
        return $text
    }

    proc test_hwrm_command {channel command args} {
        set name hwrm_[string tolower $command]
        if {"-help" in $args} { return [puts -nonewline [usage $command ${name}_input]] }
        set type [find_hwrm_cmd_id $command]
        set answer [exchange $type [generate_hwrm_body ${name}_input [lsearch -all -inline -not -exact $args -quiet]] \
                        $channel]

        # The last byte of a response only says that the response is complete, so it is cut off here.
        set bytes [string range [binary format i* $answer] 0 [expr {([lindex $answer 1] >> 16) - 2}]]
        set refused [expr {[lindex $answer 0] & 0xffff}]
        set template [expr {$refused ? "hwrm_resp_hdr" : "${name}_output"}]
        set values [values_of $template $bytes]
        if {"-quiet" ni $args} { print_values $template $values }
        check_response $type $answer
        if {"-quiet" in $args} { return $values }
    }

    proc test_hwrm_init_wrappers {} {
        foreach {- command} $::template(input_list) {
            interp alias {} ::test_hwrm_[string tolower $command] {} ::_hwrm2util::test_hwrm_command main $command
            interp alias {} ::test_hwrm_kong_[string tolower $command] {} ::_hwrm2util::ask_kong $command
        }
    }

    proc ask_kong {command args} {
        if {[PRIMATE_PRESENT]} { error "this chip has no KONG" }
        test_hwrm_command kong $command {*}$args
    }

    test_hwrm_init_wrappers

    namespace export check_response extract_value generate_hwrm_body get_hwrm_args print_array print_enum print_field \
        print_struct_entry test_hwrm_command test_hwrm_init_wrappers
}
namespace import _hwrm2util::*

add_help test_hwrm {Send a request to the firmware, and show its response

Usage: test_hwrm_NAME [-quiet] [VALUE ...] [-FIELD VALUE ...]
       test_hwrm_NAME -help
       test_hwrm_kong_NAME, with the same words, asks the firmware of KONG, a processor of Nimbra and Skarrow
`info commands test_hwrm_*` lists the requests, -help the fields of one. Plain values fill them in their order; what is
left out is 0. With -quiet nothing is shown, and the answer is a dictionary of the response's fields.
}

ts_command send_hwrm_req {type {body {}}} \
    "Send any request. Its body is a list of 32-bit words. Returns the response's body" {
    set most [expr {$_hwrm2util::window_words - $_hwrm2util::header_size / 4}]
    if {[llength $body] > $most} { error "bad body: should be at most $most words" }
    set answer [_hwrm2util::exchange [ts_number type $type 0xffff] [lmap word $body { ts_number word $word }]]
    _hwrm2util::check_response $type $answer
    return $answer
}

ts_command print_struct {template words} "Show 32-bit words by a template's fields; `array names template` lists them" {
    if {![info exists ::template($template)]} { error "no template \"$template\"" }
    _hwrm2util::print_values $template [_hwrm2util::values_of $template [binary format i* $words]]
}

ts_command find_hwrm_cmd_id {name} "Return the type of a request that has a template, such as VER_GET" {
    ts_choice request $name [lindex [dict get [_hwrm2util::fields_of cmd_nums] req_type] 3]
}

ts_command hwrm_timeout_ms {{ms {}}} "Return or set how long scripts wait for the firmware" {
    if {$ms ne {}} { set ::_hwrm2util::timeout_ms [ts_number milliseconds $ms 0x7fffffff] }
    return $::_hwrm2util::timeout_ms
}

# Runs SCRIPT. Within it, each request may wait MS milliseconds for its response.
proc ts_with_patience {ms script} {
    set usual [hwrm_timeout_ms]
    hwrm_timeout_ms $ms
    try { uplevel 1 $script } finally { hwrm_timeout_ms $usual }
}
