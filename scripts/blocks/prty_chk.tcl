ts_command prty_chk {} "Warn of parity errors, and return how many registers report one" {
    set count 0
    foreach block $::BLK_LIST {
        foreach name [lsort [array names ::$block -regexp {^prty_sts_(h_)?\d$}]] {
            set value [reg read [set ::${block}($name)]]
            if {$value == 0} continue
            if {$value == 0xffffffff} ts_need_adapter
            incr count
            set prefix [string toupper ${block}_${name}_]
            set bits [lmap bit [lsort [info globals $prefix*]] {
                if {[string match *_SFT $bit] || !($value & [set ::$bit])} continue
                string tolower [string range $bit [string length $prefix] end]
            }]
            puts [string trimright "WARNING: ${block}($name) is [format 0x%08x $value] $bits"]
        }
    }
    return $count
}
