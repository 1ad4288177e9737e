# The steps of the command `provision`. Their requests are described in src/formats/requests/provisioning.h.
package provide _prvsn 1.0

namespace eval _prvsn {
    variable default_tool ../cert_tool/secureSignSPDM.linux.bin
    variable room 4096 ;# in bytes, for a signing request or a certificate
    variable types {export 0x211 import 0x212 state 0x213}

    # Sends a request about a certificate slot, and returns the number that the firmware responds with.
    proc request {what slot {address 0} {length 0}} {
        if {![regexp {^[0-7]$} $slot]} { error "bad slot \"$slot\": must be 0 to 7" }
        # The firmware needs longer to sign a request, or to write a certificate to the flash memory, than to report the
        # state of a slot.
        set patience_ms [expr {$what eq "state" ? [hwrm_timeout_ms] : 50000}]
        set body [list {*}[ts_halves $address] $length $slot]
        lindex [ts_with_patience $patience_ms { send_hwrm_req [dict get $::_prvsn::types $what] $body }] 2
    }

    proc export_csr {slot path {overwrite {}}} {
        variable room
        if {$overwrite ni {{} overwrite}} { error "bad argument \"$overwrite\": must be overwrite" }
        if {$overwrite eq {} && [file exists $path]} {
            error "$path exists. If it is of another board, add \"overwrite\" to replace it"
        }

        ts_with_buffer address $room {
            set length [request export $slot $address $room]
            if {$length < 1 || $length > $room} { error "the firmware gives $length as the request's length" }
            for {set i 0} {$i < $length} {incr i} { lappend bytes [hmem read -b [expr {$address + $i}]] }
        }
        set file [ts_open $path wb]
        try { puts -nonewline $file [binary format c* $bytes] } finally { close $file }
    }

    # Runs the program TOOL as "TOOL CSR CERT ?prod?". It must write the file CERT, and return a non-zero exit status if
    # it can't.
    proc sign_cert {csr cert tool args} {
        if {$args ni {{} prod}} { error "bad argument \"$args\": must be prod" }
        if {$tool eq "-"} { set tool $::_prvsn::default_tool }

        file delete -- $cert ;# the certificate of the last board
        run [file join [get_out_dir] sign.log] $tool $csr $cert {*}$args
        if {![file isfile $cert]} { error "$tool hasn't written a certificate" }
    }

    proc import_cert {slot path} {
        variable room
        set file [ts_open $path rb]
        try { binary scan [read $file [expr {$room + 1}]] cu* bytes } finally { close $file }
        if {[llength $bytes] > $room} { error "$path is too large for a certificate" }

        ts_with_buffer address $room {
            set length 0
            foreach byte $bytes { hmem write -b [expr {$address + [incr length] - 1}] $byte }
            request import $slot $address $length
        }
        return
    }

    proc provision_state {slot} { expr {[request state $slot] != 0} }

    ts_suite provision_check {} "Fails a board without a certificate in slot 0." {
        if {![provision_state 0]} { error "slot 0 has no certificate" }
        ts_skip "slot 0 has a certificate, but this tool can't check it"
    }

    proc get_out_dir {} { return $::sys(DIAG_ROOT) }
}

ts_command export_csr {slot file {overwrite {}}} "Write a slot's signing request into a file" {
    _prvsn::export_csr $slot $file $overwrite
}

ts_command sign_cert {csr cert tool {prod {}}} "Have a tool (-: the usual one) sign a request" {
    _prvsn::sign_cert $csr $cert $tool {*}$prod
}

ts_command import_cert {slot file} "Store a certificate in a slot" { _prvsn::import_cert $slot $file }
ts_command provision_state {slot} "Return 1 if a slot has a certificate, else 0" { _prvsn::provision_state $slot }
