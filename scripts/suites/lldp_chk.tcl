package provide _lldp_chk 1.0

namespace eval _lldp_chk {
    # Reads an item of the NVRAM. ITEM is the response to the request that has found it. The firmware reads at most 4096
    # bytes at once.
    proc read_item {item} {
        set bytes {}
        while {[set left [expr {[dict get $item dir_data_length] - [string length $bytes]}]] > 0} {
            set count [expr {min($left, 4096)}]
            ts_with_buffer buffer 4096 {
                test_hwrm_nvm_read -quiet $buffer [dict get $item dir_idx] [string length $bytes] $count
                append bytes [string range [binary format i* [ts_host_words $buffer 1024]] 0 $count-1]
            }
        }
        return $bytes
    }

    ts_suite lldp_chk {-debug {}} "Checks that the NVRAM's LLDP parameters aren't blank." {
        set parameters 55 ;# the item's type
        if {[catch { test_hwrm_nvm_find_dir_entry -quiet -dir_type $parameters } item]} {
            error "the NVRAM has no LLDP parameters: $item"
        }
        ts_check {![regexp {^(\0*|\xff*)$} [read_item $item]]} "the LLDP parameters are blank"
    }
}
