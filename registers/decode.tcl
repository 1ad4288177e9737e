#!/usr/bin/env tclsh
# Checks the register tables, and decodes a register by them.
#
#   decode.tcl                              a line for each block: rows, kinds, fields; then what is wrong
#   decode.tcl ADDRESS VALUE                the decoded text
#   decode.tcl -xlmac INDEX FIRST SECOND    the same for the Ethernet MAC: register index, and the two words read
#   decode.tcl -cases FILE                  compares each case: the arguments as above, then the text with \n for line breaks
#   decode.tcl -rows BLOCK                  the block's rows, flat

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

    # The register at the address, else the array that covers it.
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

    # A 64-bit register shows the second word first.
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

    proc report {} {
        variable rows; variable scripts; variable used; variable indexed
        set faults {}; array set sum {rows 0 reg 0 bits 0 conf 0 words 0 fields 0 described 0 worded 0}
        puts [format "%-28s %6s %6s %6s %6s %7s  %s" block rows reg bits words fields "texts given: rows, fields"]
        foreach block [lsort [array names rows]] {
            array set n {reg 0 bits 0 conf 0 words 0 fields 0 described 0 worded 0}
            set end -1; set names {}; set step [expr {$block in $indexed ? 1 : 4}]
            foreach row $rows($block) {
                lassign $row address kind name access width count text fields
                incr n($kind); incr n(fields) [llength $fields]; incr n(described) [llength $text]
                if {$address % $step} { lappend faults "$block $name: address $address" }
                if {[dict exists $names $name]} { lappend faults "$block $name: named twice" }
                dict set names $name 1
                if {$address < $end && $kind eq "words"} { lappend faults "$block $name: overlaps [format 0x%x $address]" }
                if {[info exists at($address)] && $at($address) eq $block && $kind ne "words"} { lappend faults "$block $name: address taken" }
                set at($address) $block
                set end [expr {$address + $step * max($count, 1)}]
                set bits 0
                foreach field $fields {
                    lassign $field high low field words
                    if {$words ne ""} { incr n(worded) }
                    set mask [expr {((1 << ($high - $low + 1)) - 1) << $low}]
                    if {$high > 31 || $low > $high || $bits & $mask} { lappend faults "$block $name: field $field $high:$low" }
                    set bits [expr {$bits | $mask}]
                }
            }
            puts [format "%-28s %6d %6d %6d %6d %7d  %d %d" $block [llength $rows($block)] $n(reg) [expr {$n(bits) + $n(conf)}] $n(words) $n(fields) $n(described) $n(worded)]
            incr sum(rows) [llength $rows($block)]
            foreach key {reg bits conf words fields described worded} { incr sum($key) $n($key) }
        }
        puts [format "%-28s %6d %6d %6d %6d %7d  %d %d" "[array size rows] blocks" $sum(rows) $sum(reg) [expr {$sum(bits) + $sum(conf)}] $sum(words) $sum(fields) $sum(described) $sum(worded)]
        foreach table [lsort [array names scripts]] { if {![info exists used($table)]} { lappend faults "table $table: not used" } }
        foreach fault $faults { puts "FAULT $fault" }
        return [llength $faults]
    }

    proc cases {file} {
        set passed 0; set failed 0
        foreach line [split [read_text $file] \n] {
            if {![regexp {^((?:-xlmac 0x\w+ )?0x\w+ 0x\w+) (.*)$} $line -> arguments text]} continue
            set got [string map {\n \\n} [decode {*}$arguments]]
            if {$got eq $text} { incr passed } else { incr failed; puts "$arguments\n  wanted $text\n  got    $got" }
        }
        puts "$passed passed, $failed failed"
        return $failed
    }
}

registers::load
if {[info exists argv0] && [file normalize $argv0] eq [file normalize [info script]]} {
    switch -- [lindex $argv 0] {
        ""      { exit [expr {[registers::report] > 0}] }
        -cases  { exit [expr {[registers::cases [lindex $argv 1]] > 0}] }
        -rows   { foreach row $registers::rows([lindex $argv 1]) { puts $row } }
        default { puts -nonewline [registers::decode {*}$argv] }
    }
}
