package provide _lldp_chk 1.0

namespace eval _lldp_chk {
    proc find_item {type} { send_hwrm_req 0xfff9 [list 0 [expr {$type << 16}] 0 0] }

    ts_suite lldp_chk {-debug {}} "Looks for the LLDP parameters in the NVRAM." {
        set parameters 55
        if {[catch { find_item $parameters } why]} { error "no LLDP parameters are found: $why" }
        ts_skip "the NVRAM has LLDP parameters, but their layout isn't known"
    }
}
