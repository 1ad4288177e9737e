#!/usr/bin/env tclsh
# Checks the register tables, and explains the value of a register with the text that the command
# `reg read ADDRESS -detail` prints.
#
#   decode.tcl                             counts the registers and fields of each block, and then lists all mistakes
#   decode.tcl ADDRESS VALUE               explains VALUE, as read from the register at ADDRESS
#   decode.tcl -xlmac INDEX FIRST SECOND   the same for a register of the Ethernet MAC: its index, and the two 32-bit
#                                          words that were read
#   decode.tcl -rows BLOCK                 prints all rows of a block, with every table that it uses

source -encoding utf-8 [file join [file dirname [file normalize [info script]]] tables.tcl]

namespace eval registers {
    proc signed {value} { expr {$value >= 0x80000000 ? $value - 0x100000000 : $value} }

    proc field_text {field value layout unsigned} {
        lassign $field high low name text
        set bits [expr {($value >> $low) & ((1 << ($high - $low + 1)) - 1)}]
        set indented [string map {\n "\n    "} $text]
        set label [expr {$layout eq "config" && $text eq "" ? "" : "\n    $indented"}]
        append label "\n      $name ($high:$low) :"
        if {$layout ne "config"} { set label [format %-40s $label] }
        return [format "%s 0x%x (%d decimal)" $label $bits [expr {$unsigned ? $bits : [signed $bits]}]]
    }
    proc fields_text {fields value layout unsigned} {
        set out {}
        foreach field $fields { lappend out [field_text $field $value $layout $unsigned] }
        return [join $out "  "]
    }

    # Returns the row of the register at ADDRESS. If there is none, returns the row of the array that contains ADDRESS,
    # or an empty list.
    proc find {block address} {
        variable rows
        foreach row $rows($block) { if {[lindex $row 0] == $address && [lindex $row 1] ne "words"} { return $row } }
        foreach row $rows($block) {
            if {[lindex $row 1] eq "words" && $address >= [lindex $row 0] && $address < [lindex $row 0] + 4 * [lindex $row 5]} { return $row }
        }
        return {}
    }

    proc decode_block {block address value options} {
        set layout [dict get $options -layout]; set unsigned [dict get $options -unsigned]
        set prefix [expr {$layout eq "config" ? "PCIER_REG" : $block}]
        set head {}
        if {[dict get $options -fold] ne ""} {
            lassign [dict get $options -fold] stride label
            set instance [expr {($address - [dict get $options -base]) / $stride}]
            if {$instance} { set head "\n${label}\[$instance\]:\n"; set address [expr {$address - $instance * $stride}] }
        }
        set row [find $block $address]
        if {$row eq ""} { return [format "%s\n(Unknown %s GRC: 0x%05x=%08x)\n" $head $block $address $value] }
        lassign $row start kind name access width count text fields
        set description [expr {[llength $text] ? "[lindex $text 0]\n" : ""}]
        set multi "Multi Field Register."
        if {[llength $fields]} { append multi " [fields_text $fields $value $layout $unsigned]" }
        switch $kind {
            reg   { set body "(ACCESS:$access  DataWidth:$width)\n$description" }
            bits  { set body "(ACCESS:  DataWidth:$width)\n$multi\n" }
            words {
                return [format "%s\n%s_%s\[0x%x\]: %05x=%08x\n%s" $head $prefix $name [expr {($address - $start) >> 2}] \
                    $address $value [expr {[llength $fields] ? "$multi\n" : $description}]]
            }
            conf  {
                set body "(ACCESS:$access  DataWidth:32)"
                if {[llength $text]} { append body " [lindex $text 0]" }
                if {[llength $fields]} { append body " [fields_text $fields $value $layout $unsigned]" }
                append body \n
            }
        }
        return [format "%s\n%s_%s: %05x=%08x%s" $head $prefix $name $address $value $body]
    }

    # Explains a 64-bit register. Of the two words that were read, the second one is printed first.
    proc decode_pair {block index first second} {
        set row [find $block $index]
        if {$row eq ""} { return [format "\n(Unknown %s GRC: 0x%05x=%08x)\n" $block $index $first] }
        lassign $row start kind name access width count text
        set description [expr {[llength $text] ? "[lindex $text 0]\n" : ""}]
        return [format "\n%s_%s: %05x=%08x %08x(ACCESS:%s  DataWidth:%d)\n%s" $block $name $index $second $first $access $width $description]
    }

    proc decode {address args} {
        variable windows
        if {$address eq "-xlmac"} { return [decode_pair XLMAC {*}$args] }
        lassign $args value
        set best {}
        foreach window $windows { if {[lindex $window 0] <= $address && ($best eq "" || [lindex $window 0] >= [lindex $best 0])} { set best $window } }
        lassign $best start kind name options
        switch $kind {
            window    { set text [decode_block $name $address $value $options] }
            memory    {
                set end [dict get $options -end]
                if {$end ne "" && $address >= $end} { set text [format "\n(Unknown %s GRC: 0x%05x=%08x)\n" $name $address $value] } \
                else { set text [format "\n%s_ARRAY\[0x%x\]: %05x=%08x\n\n" $name [expr {($address - $start) >> 2}] $address $value] }
            }
            undefined { set text [format "(Undefined %s GRC%05x=%08x)" $name $address $value] }
        }
        return [string range $text 0 8190]
    }

    # Returns the mistakes in the rows of a block. A register may have an address inside an array: the address then
    # belongs to the register. But two registers, or two arrays, must not overlap.
    proc row_faults {block} {
        variable rows; variable indexed
        set faults {}; set names {}; set ends {words 0 single 0}
        set step [expr {$block in $indexed ? 1 : 4}]
        foreach row $rows($block) {
            lassign $row address kind name access width count text fields
            if {$kind ne "words"} { set kind single }
            set found [field_faults $fields]
            if {$address % $step} { lappend found "address [format 0x%x $address]" }
            if {$address < [dict get $ends $kind]} { lappend found "overlaps at [format 0x%x $address]" }
            if {[dict exists $names $name]} { lappend found "named twice" }
            dict set names $name 1
            dict set ends $kind [expr {$address + $step * ($count ? $count : 1)}]
            foreach fault $found { lappend faults "$block $name: $fault" }
        }
        return $faults
    }
    proc field_faults {fields} {
        set faults {}; set taken 0
        foreach field $fields {
            lassign $field high low name
            set mask [expr {(2 << $high) - (1 << $low)}]
            if {$high > 31 || $low > $high || $taken & $mask} { lappend faults "field $name $high:$low" }
            set taken [expr {$taken | $mask}]
        }
        return $faults
    }
    proc idle_patterns {} {
        variable rows; variable kinds
        foreach block [array names rows] {
            foreach row $rows($block) { set taken([lindex [kind_of $block $row] 0]) 1 }
        }
        set faults {}
        foreach kind $kinds {
            set pattern [lindex $kind 0]
            if {![info exists taken($pattern)]} { lappend faults "kinds.tcl $pattern: nothing is left for it" }
        }
        return $faults
    }
    proc faults {} {
        variable rows; variable scripts; variable used
        set faults [concat {*}[lmap block [lsort [array names rows]] { row_faults $block }]]
        foreach table [lsort [array names scripts]] {
            if {![info exists used($table)]} { lappend faults "table $table: not used" }
        }
        return [concat $faults [idle_patterns]]
    }

    proc count_line {title list} {
        array set n {reg 0 bits 0 conf 0 words 0 fields 0}
        foreach row $list { incr n([lindex $row 1]); incr n(fields) [llength [lindex $row end]] }
        format "%-28s %6d %6d %6d %6d %7d" $title [llength $list] $n(reg) [expr {$n(bits) + $n(conf)}] $n(words) $n(fields)
    }
    proc report {} {
        variable rows
        puts [format "%-28s %6s %6s %6s %6s %7s" block rows reg bits words fields]
        foreach block [lsort [array names rows]] {
            puts [count_line $block $rows($block)]
            lappend all {*}$rows($block)
        }
        puts [count_line "[array size rows] blocks" $all]
        set faults [faults]
        foreach fault $faults { puts "FAULT $fault" }
        return [llength $faults]
    }
}

registers::load
if {[info exists argv0] && [file normalize $argv0] eq [file normalize [info script]]} {
    switch -- [lindex $argv 0] {
        ""      { exit [expr {[registers::report] > 0}] }
        -rows   { foreach row $registers::rows([lindex $argv 1]) { puts $row } }
        default { puts -nonewline [registers::decode {*}$argv] }
    }
}
