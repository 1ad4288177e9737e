package provide _lldp_chk 1.0

namespace eval _lldp_chk {
    ts_suite lldp_chk {-debug {}} "Looks for the LLDP parameters in the NVRAM." {
        set parameters 55 ;# the item's type
        if {[catch { test_hwrm_nvm_find_dir_entry -quiet -dir_type $parameters } why]} {
            error "no LLDP parameters are found: $why"
        }
        ts_skip "the NVRAM has LLDP parameters, but their layout isn't known"
    }
}
