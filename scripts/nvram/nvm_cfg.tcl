# The commands `nvm cfg` and `nvm chk`. They read and write the configuration options that nvm_meta.tcl describes. On
# older chips an option is in a configuration block of the NVRAM, on newer ones it is a variable of the firmware. The
# procedures here pass each value as a list of its elements.
package provide nvmcfgT 1.0

namespace eval nvmcfgT {
    variable entities {glob port func oobm hcapi security} ;# in the order in which nvm_load returns the blocks
    variable block_names {SCFG PCFG FCFG OOB_MGMT_CFG HCRM SEC_CFG}

    proc family {} {
        set space ::nvmcfgT_$::current(CHIP_CFG)
        expr {[namespace exists $space] ? $space : "::nvmcfgT_default"}
    }
    proc field {id name {absent 0}} {
        upvar #0 [family]::nvm_cfg($id,$name) value
        expr {[info exists value] ? $value : $absent}
    }
    proc is_address {id} { expr {[field $id size] eq "mac"} }
    proc has_place {id} { expr {[field $id offset none] ne "none"} }
    proc in_block {id} { expr {[has_place $id] && [RODOD_PRESENT]} }
    proc block_of {id} { lsearch $nvmcfgT::entities [field $id entity_name] }

    # Used by the commands for variables. They return 0 or an empty text if the option isn't known.
    proc getSize {id} { expr {[is_address $id] ? 64 : [field $id size]} }
    proc getNumElements {id} { field $id numOfElements }
    proc getElementSize {id} { field $id elementSize }
    proc getFirstInstance {id} { field $id firstInstance }
    proc isShared {id} { expr {[field $id entity_name] in {glob hcapi security}} }
    proc getDescription {id} {
        if {[field $id name {}] eq {}} return
        set scope [expr {[isShared $id] ? "S" : [field $id entity_name] eq "port" ? "P" : "F"}]
        format {%d: %-47s:} $id "\[$scope\] [field $id name]"
    }

    # Returns the number of the function whose options are used. A virtual function has the options of its physical
    # function. Both FUNC and PCI_FUNC are needed: FUNC is 0 if the port doesn't work, and PCI_FUNC is 0 for the ninth
    # function of an adapter.
    proc function {} {
        if {$::current(IS_SPECIAL_NVM_MODE)} { return $::current(SPECIAL_NVM_MODE_FUNC_NUM) }
        expr {[pfnum] | ([is_vf] ? 0 : $::current(FUNC))}
    }
    proc instance {id} { expr {[isShared $id] ? 0 : [function]} }

    # A MAC address is stored in two 32-bit words: its first two bytes, and then the other four.
    proc stored_elements {id elements} {
        if {![is_address $id]} { return $elements }
        lassign $elements a b c d e f
        list $b $a 0 0 $f $e $d $c
    }
    proc shown_elements {id stored} {
        if {![is_address $id]} { return $stored }
        lmap place {1 0 7 6 5 4} { lindex $stored $place }
    }
    proc width {id} { expr {[getElementSize $id] ? [getElementSize $id] : [getSize $id]} }
    proc element_offsets {id} {
        for {set bit 0} {$bit < [getSize $id]} {incr bit [width $id]} {
            lappend offsets [expr {[field $id offset] + $bit}]
        }
        return $offsets
    }

    proc read_block {id} {
        set blocks [nvm_load]
        try {
            lmap offset [element_offsets $id] { nvm_get_bits [lindex $blocks [block_of $id]] $offset [width $id] }
        } finally {
            nvm_free_structs {*}$blocks
        }
    }
    # Fails if the option's configuration block is damaged. The firmware stores some variables in these blocks, and
    # doesn't notice the damage itself.
    proc check_block {id} { if {[has_place $id]} { nvm_free_structs {*}[nvm_load] } }

    proc read_variable {id} {
        set elements [lmap - [element_offsets $id] { nvm_get_bits_cfgh $id [getSize $id] [instance $id] }]
        if {"ERR_ACCESS_DENIED" in $elements} { error "Access to option $id is denied. Run fwutil first." }
        check_block $id
        return $elements
    }

    # VALUES is a dictionary of options and values. All options that are in blocks are stored at once.
    proc write_blocks {values} {
        if {$values eq {}} return
        set blocks [nvm_load]
        try {
            dict for {id stored} $values {
                foreach offset [element_offsets $id] element $stored {
                    nvm_set_bits [lindex $blocks [block_of $id]] $offset [width $id] $element
                }
            }
        } on error {message} {
            nvm_free_structs {*}$blocks
            error $message
        }
        nvm_store {*}$blocks
    }
    proc write_options {values} {
        write_blocks [dict filter $values script {id -} { in_block $id }]
        dict for {id stored} $values {
            if {[in_block $id]} continue
            check_block $id
            nvm_set_var $id $stored [instance $id]
        }
    }

    proc value {id} {
        set elements [shown_elements $id [expr {[in_block $id] ? [read_block $id] : [read_variable $id]}]]
        join [lmap element $elements { format [expr {[is_address $id] ? "%02x" : "%d"}] $element }] :
    }

    proc choices {id} {
        if {[field $id listType] ne "enum"} return
        lsort -integer -stride 2 [array get [family]::[field $id allowedList]]
    }
    proc expected {id} {
        if {[is_address $id]} { return "six hexadecimal bytes, such as 02:00:00:00:00:01" }
        if {[choices $id] ne {}} {
            return [join [lmap {number text} [choices $id] { string cat "$number ($text)" }] {, }]
        }
        return "[getNumElements $id] numbers below [expr {1 << [width $id]}], with colons between them"
    }
    proc parse {id text} {
        set groups [lrange [regexp -inline [field $id stringFormat] $text] 1 end]
        set elements [lmap digits $groups { scan $digits [expr {[is_address $id] ? "%x" : "%lld"}] }]
        set fits [expr {$elements ne {} && [tcl::mathfunc::max {*}$elements] >> [width $id] == 0}]
        if {!$fits || ([choices $id] ne {} && ![dict exists [choices $id] $elements])} {
            error "Invalid value \"$text\" for option $id ([field $id name]): expected [expected $id]"
        }
        stored_elements $id $elements
    }

    # Splits ID= or ID=VALUE. Any other word would be the name of a board, and no boards are known.
    proc split_word {word} {
        if {![regexp {^([^=]*)=(.*)$} $word - id text]} {
            error "unknown board \"$word\". An option needs a \"=\", as in \"1=\""
        }
        if {$id ni [set [family]::IDs]} { error "unknown option \"$id\": \"nvm cfg\" lists them" }
        list $id $text
    }

    proc listing {} {
        join [lmap id [set [family]::IDs] {
            set value [value $id]
            if {[dict exists [choices $id] $value]} { append value " ([dict get [choices $id] $value])" }
            format {%53s %s} [getDescription $id] $value
        }] \n
    }

    # Writes all options to a file, one on each line, in the form that `nvm cfg` takes.
    proc dump {path} {
        set lines [lmap id [set [family]::IDs] { string cat $id= [value $id] }]
        set file [ts_open $path w]
        try { puts $file [join $lines \n] } finally { close $file }
    }

    proc place {id} {
        if {![has_place $id]} { return "Option $id is a variable of the firmware" }
        set offset [field $id offset]
        format {Option %d: %s, byte 0x%x, from bit %d, %d bits} $id [lindex $nvmcfgT::block_names [block_of $id]] \
            [expr {132 + $offset / 32 * 4}] [expr {$offset % 32}] [getSize $id]
    }

    # Sets and reads options. If one of the arguments is wrong, nothing is written.
    proc get_and_set {words} {
        set values {}
        set asked {}
        foreach word $words {
            lassign [split_word $word] id text
            if {$text eq {}} { lappend asked $id } else { dict set values $id [parse $id $text] }
        }
        write_options $values
        join [lmap id $asked { value $id }] \n
    }

    proc nvm_cfg {args} {
        if {$args eq {}} { return [listing] }
        if {[lindex $args 0] eq "-dump"} {
            if {[llength $args] != 2} { error {wrong # args: should be "nvm cfg -dump <filename>"} }
            return [dump [lindex $args 1]]
        }
        if {[lindex $args 0] ni {-offset -shmem}} { return [get_and_set $args] }

        set ids [lmap word $args {
            if {$word in {-offset -shmem}} continue
            lassign [split_word $word] id text
            if {$text ne {}} { error "nothing was changed, because [lindex $args 0] only shows options" }
            set id
        }]
        if {$ids eq {}} { error "wrong # args: should be \"nvm cfg [lindex $args 0] item=\"" }
        if {"-shmem" ni $args} { return [join [lmap id $ids { place $id }] \n] }
        foreach id $ids {
            puts [place $id]
            shmem_show_offset [field $id offset] [getSize $id] {*}[expr {[has_place $id] ? [block_of $id] : {}}]
        }
    }

    # Would compare the options with a board's defaults, but the defaults aren't known for any board.
    proc nvm_chk {args} {
        if {$args eq {}} { error {wrong # args: should be "nvm chk <board name> [-fix]"} }
        error "unknown board \"[lindex $args 0]\""
    }
}

ts_command dump_all_cfg {} "Show all options of `nvm cfg`" { puts [nvmcfgT::listing] }

ts_command swap_ports_cfg {} "Swap the ports of each pair in option 14, and return the new order" {
    set swapped {0 1  1 0  2 3  3 2  4 5  5 4} ;# the numbers of port_order, in pairs that replace each other
    set order [ts_choice "port order" [nvm cfg 14=] $swapped]
    dict get [nvmcfgT::choices 14] [nvm cfg 14=$order 14=]
}
