# The command `tdwxbwr`, which programs an adapter again: its firmware package, its MAC addresses or its VPD. If the
# working folder has no start.tcl, the production tool passes its arguments to this command, and ends with the code that
# it returns.
package provide _reprog 1.0

namespace eval _reprog {
    variable usage {Programs a firmware package in place of an adapter's whole NVRAM.

Usage: tdwxbwr -listdev
       tdwxbwr -dev N [-set_pkg FILE] [-keep_mac | -set_mac ADDRESS] [-keep_vpd | -set_vpd FILE]
  -keep_mac  every function of the adapter keeps its addresses. Without this option, the package's addresses are used
  -set_mac   the first function gets ADDRESS, and the others get the addresses after it
  -keep_vpd  the VPD keeps its fields, except the firmware's version. Without this option, the package's VPD is used
  -set_vpd   the VPD is made from a text file, as with "nvm upgrade -vpd"
Returns 0, or an error code.
tdwxmt also accepts -bus with these options. For its other options, the working folder needs a file start.tcl, which may
be empty.
}
    variable takes_value {-listdev 0 -dev 1 -set_pkg 1 -keep_mac 0 -set_mac 1 -keep_vpd 0 -set_vpd 1}
    variable codes {
        words 45  no_device 46  one_device 48  two_macs 49  mac_input 53  package 56  mac 57  selection 59  vpd 460
    }

    proc stop {what reason} { throw [list REPROG $what] $reason }

    # Runs SCRIPT. If it fails, WHAT says which kind of failure this is, unless SCRIPT has said so itself.
    proc step {what script} {
        try { uplevel 1 $script } trap REPROG {reason options} { return -options $options $reason } \
            on error {reason} { stop $what $reason }
    }

    proc parse {words} {
        variable takes_value
        set asked {}
        while {$words ne {}} {
            set words [lassign $words word]
            if {![dict exists $takes_value $word] || [dict exists $asked $word]} { stop words "bad argument \"$word\"" }
            set value {}
            if {[dict get $takes_value $word]} {
                if {$words eq {}} { stop words "$word needs a value" }
                set words [lassign $words value]
            }
            dict set asked $word $value
        }
        return $asked
    }

    proc check_words {asked} {
        set words [dict keys $asked]
        if {"-listdev" in $words} { stop words "-listdev stands alone" }
        if {"-keep_mac" in $words && "-set_mac" in $words} {
            stop two_macs "Refused: give -keep_mac or -set_mac, not both"
        }
        if {"-keep_vpd" in $words && "-set_vpd" in $words} {
            stop words "Refused: give -keep_vpd or -set_vpd, not both"
        }
        if {![llength [dict filter $asked key -set_*]]} { stop words "Refused: no option says what to set" }
        if {"-dev" ni $words} { stop one_device "-dev must name the adapter" }
        foreach {word what} {-set_pkg package -set_vpd vpd} {
            if {$word in $words && ![file isfile [dict get $asked $word]]} {
                stop $what "no file [dict get $asked $word]"
            }
        }
    }

    proc select {device} { device $device -no_display }

    # Returns the numbers of all functions that share the NVRAM of DEVICE, and selects DEVICE.
    proc functions_of {device} {
        if {![regexp {^[1-9]\d*$} $device] || $device > $::current(TOTAL_DEV)} { error "there is no device $device" }
        for {set other 1} {$other <= $::current(TOTAL_DEV)} {incr other} {
            select $other
            dict lappend cards $::current(CARD_IDX) [nvmcfgT::function]
        }
        select $device
        dict get $cards $::current(CARD_IDX)
    }

    # Runs `nvm cfg` for any function of the selected adapter, even if the host doesn't see this function.
    proc configure {function word} {
        set before [array get ::current *NVM_*MODE*]
        array set ::current [list IS_SPECIAL_NVM_MODE 1 SPECIAL_NVM_MODE_FUNC_NUM $function]
        if {[string index $word end] ne "=" && ([IS_TQ] || [IS_KQ2])} { set ::current(IS_NVM_FACTORY_MODE) 1 }
        try { nvm cfg $word } finally { array set ::current $before }
    }

    proc is_station {address} {
        set number 0x[remove_colons $address]
        expr {$number != 0 && !($number >> 40 & 1)}
    }

    proc count_addresses {functions first} {
        regexp {(.{6})(.{6})} [remove_colons [insert_colons $first]] - maker station
        if {![is_station $maker$station]} { error "Refused: $first isn't the MAC address of a single station" }
        if {"0x$station" + [llength $functions] > 0x1000000} {
            error "Refused: there are too few addresses after $first"
        }

        set station [expr {"0x$station" - 1}]
        concat {*}[lmap function $functions {
            list $function [insert_colons [format %s%06x [string tolower $maker] [incr station]]]
        }]
    }

    # Returns the MAC addresses that the board keeps, including those of functions that the host doesn't see.
    proc addresses_to_keep {functions} {
        set addresses [split [step package stored_addresses] ,]
        if {$addresses eq {}} {
            for {set function 0} {$function < 16} {incr function} {
                set is_seen [expr {$function in $functions}]
                if {!$is_seen && $function >= [nvmcfgT::nvm_get_max_cfgs]} continue
                if {[catch { configure $function 1= } address]} {
                    # The firmware refuses a function that the chip doesn't have, although the NVRAM may have a block
                    # for it.
                    if {!$is_seen && [string match "Option 1 *" $address]} continue
                    error "$address With -set_mac all functions get new addresses."
                }
                if {[is_station $address]} {
                    lappend addresses $function $address
                } elseif {$is_seen} {
                    error "Function $function has no address to keep. With -set_mac all functions get new ones."
                }
            }
        }
        foreach {function address} $addresses { puts "Keeping address $address of function $function" }
        return $addresses
    }

    proc write_addresses {addresses} {
        foreach {function address} $addresses {
            write_and_check_items { if {[configure $function 1=] ne $address} { configure $function 1=$address } }
            set has [configure $function 1=]
            if {$has ne $address} { error "function $function has the address $has, not $address" }
        }
    }

    # Fails if the firmware uses another address than the one that was written. It does so if a function has no
    # configuration in the NVRAM.
    proc check_used_addresses {addresses} {
        set adapter $::current(CARD_IDX)
        ts_on_each_device {
            if {$::current(CARD_IDX) != $adapter || $::current(DRV_STATE) eq "UNLOADED"} continue
            device refresh
            device $::current(DEV) -no_display
            set function [nvmcfgT::function]
            set used [string tolower [insert_colons $::current(MAC_ADDR)]]
            if {$used ne [dict get $addresses $function]} {
                error "the firmware uses the address $used for function $function, not the one that was written.\
                       Perhaps the board or its package lacks the configuration of this function,\
                       or the firmware has stopped"
            }
        }
    }

    # The steps by which a package is programmed are described in unfinished.cpp.
    proc reprogram {asked} {
        set functions [step selection { functions_of [dict get $asked -dev] }]
        set addresses {}
        if {[dict exists $asked -set_mac]} {
            set addresses [step mac_input { count_addresses $functions [dict get $asked -set_mac] }]
        }
        if {[dict exists $asked -set_vpd]} {
            set vpd_file [file normalize [dict get $asked -set_vpd]]
            step vpd { check_vpd_text $vpd_file }
        }
        if {[dict exists $asked -set_pkg]} {
            set file [file normalize [dict get $asked -set_pkg]]
            set kept {}
            if {[dict exists $asked -keep_mac]} { set addresses [set kept [step mac { addresses_to_keep $functions }]] }
            step package { program $file [join $kept ,] [dict exists $asked -keep_vpd] }
        } else {
            step package check_package
        }
        if {$addresses ne {}} { step mac { write_addresses $addresses } }
        if {[dict exists $asked -set_vpd]} { step vpd { write_and_check_items { nvm upgrade -F -vpd $vpd_file } } }
        step package check_items
        if {$addresses ne {}} {
            step package { reset rodod } ;# the firmware reads its addresses only when it starts
            step mac { check_used_addresses $addresses }
        }
        if {[dict exists $asked -set_pkg]} { step package finish_package }
    }

    proc run {words} {
        set asked [parse $words]
        set lists [expr {[dict keys $asked] eq "-listdev"}]
        if {!$lists} { check_words $asked }
        if {$::current(TOTAL_DEV) in {NONE 0}} { stop no_device [ts_obstacle] }
        if {$lists} {
            step selection device
            return
        }
        set selected $::current(DEV)
        try { reprogram $asked } trap REPROG {reason options} {
            # If the firmware doesn't answer, the board's own addresses and VPD can't be read. They may be undamaged, so
            # no message may advise the user to replace them.
            set what [lindex [dict get $options -errorcode] 1]
            if {$what in {mac vpd} && [dict filter $asked key -keep_*] ne {} && [ping_rodod]} {
                stop package "the firmware doesn't answer. Type \"reset rodod\" at the bench, or switch the computer\
                              off and on. Then run the same command again"
            }
            return -options $options $reason
        }
        # After an error, the device of -dev stays selected, because the error message may name commands for it, such as
        # "nvm blank".
        catch { select $selected } ;# new firmware may have removed this device
    }

    add_help tdwxbwr $usage
}

proc reprog_usage {} { puts -nonewline $_reprog::usage }

proc tdwxbwr {args} {
    try { _reprog::run $args } trap REPROG {reason options} {
        set what [lindex [dict get $options -errorcode] 1]
        set code [dict get $_reprog::codes $what]
        puts "tdwxbwr: error $code: [string trim $reason]"
        if {$what eq "words"} reprog_usage
        return $code
    }
    return 0
}
