package provide _omdmi 1.0

# Checks the ids of the port's optical module. The host can't reach the module itself, but the firmware reads the ids
# and keeps a copy.
namespace eval _omdmi {
    # Returns whether the module has CMIS, and the 256 bytes of the copy. For a QSFP module, the page with its ids comes
    # first.
    proc read_ids {} {
        ts_need_adapter
        try find_ids trap {TS SILENT} {} {
            ts_skip "the firmware doesn't answer, and only the firmware can access a module"
        }
    }

    # The firmware's records are described in src/formats/firmware/management.h.
    proc find_ids {} {
        lassign {156 0x13572468 32 2 32 0x10} management signature port_data ports module detected
        if {$::current(PORT_ID) >= $ports} { ts_skip "the firmware reports only the modules of the first $ports ports" }
        try { lassign [::_chdmp_chk::header] header - origin } on error {reason} { ts_skip $reason }
        set record [pointer_at [expr {$header + $management}] $origin]
        if {$record == 0 || [ts_firmware_words $record 1] != $signature} {
            ts_skip "the firmware doesn't report modules"
        }

        set port [pointer_at [ts_element [expr {$record + $port_data}] $::current(PORT_ID)] $origin]
        if {$port == 0} { ts_skip "the firmware doesn't report this port's module" }
        set words [lassign [ts_firmware_words [expr {$port + $module}] 66] kind status]
        if {!($status & $detected)} { ts_skip "the firmware finds no module in this port" }
        binary scan [binary format i* $words] cu* bytes
        list [expr {$kind >> 24 != 0}] $bytes
    }

    proc pointer_at {address origin} {
        set pointer [ts_firmware_words $address 1]
        expr {$pointer == 0 ? 0 : $pointer + $origin}
    }

    # The last byte must be the low byte of the sum of all others.
    proc check_sum {name bytes} {
        set sum [expr {[tcl::mathop::+ {*}[lrange $bytes 0 end-1]] & 0xff}]
        ts_check {$sum == [lindex $bytes end]} \
            [format {the %s add up to 0x%02x, not 0x%02x} $name $sum [lindex $bytes end]]
    }

    ts_suite omdmi_test {} "Checks the sums of an SFP+ or QSFP module's ids, as the firmware has read them." {
        ts_need_pci
        lassign [read_ids] has_cmis ids
        if {$has_cmis} { ts_skip "a module with CMIS doesn't have these checksums" }
        ts_check {[lindex $ids 0] != 0} "the module's type is 0, which no module has"
        check_sum "base ids" [lrange $ids 0 63]
        check_sum "extended ids" [lrange $ids 64 95]
    }
}
