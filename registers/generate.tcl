#!/usr/bin/env tclsh
# Turns the register tables into C++ source code. The build runs this script, and compiles the two files that it writes:
#
#   generate.tcl TABLES ADDRESSES
#   TABLES      the register tables, as the constant arrays that src/registers/tables.h declares
#   ADDRESSES   the addresses that don't keep what is written to them, for the simulated adapter
#               (src/adapter/unwritable.h)
#
# All texts are stored in one long string, the text pool. The arrays contain the offset of each text in this pool. A
# text is stored exactly as the tool prints it, with line breaks and indents, so the decoder only has to copy it.

source -encoding utf-8 [file join [file dirname [file normalize [info script]]] tables.tcl]

namespace eval registers {
    variable pool [dict create {} 0]   ;# text -> its offset in the text pool
    variable pool_size 1
    variable elements {}               ;# the elements of the arrays that scripts use: list of {array name address}
    variable config_elements {}        ;# the same for the PCI configuration space
    variable later_names {}            ;# list of patterns for "ARRAY NAME": elements that are left out
    variable block_list {}
    variable constants {}              ;# script -> list of {name high low}
    variable row_kinds {{{} zv2}}      ;# list of {why chip}: why the tests skip a register, and from which chip on

    proc offset {text} {
        variable pool; variable pool_size
        if {![dict exists $pool $text]} {
            if {[regexp {[^\n\u0020-\u007e]} $text]} { error "not plain text: $text" }
            dict set pool $text $pool_size
            incr pool_size [expr {[string length $text] + 1}]
        }
        return [dict get $pool $text]
    }

    # Returns the name of a register without the name of its block. The arrays and constants use this short name.
    proc short_name {block name} {
        set own [regsub {\d+$} [regsub {^GRC_} $block {}] {}]_
        return [expr {[string match $own* $name] ? [string range $name [string length $own] end] : $name}]
    }

    # The commands of arrays.tcl, which are explained there.
    proc map {array args} {
        variable elements; variable block_list
        lappend block_list $array
        if {[llength $args] == 1} { set args [list {} 0 0 {*}$args] }
        lappend elements {*}[array_elements $array {*}$args]
    }
    proc processor {array given block windows} {
        variable elements
        set list [array_elements $array {} 0 0 $given]
        foreach element $elements {
            lassign $element of name address
            if {$of ne $block} continue
            foreach {there first last} $windows {
                if {$address >= $first && $address <= $last} {
                    lappend list [list $array $name [expr {$there + $address - $first}]]
                }
            }
        }
        lappend elements {*}[lsort -integer -index 2 $list]
    }
    proc config {array args} {
        variable config_elements
        foreach element [array_elements $array {*}$args] {
            if {![string match *_UNUSED [lindex $element 1]]} { lappend config_elements $element }
        }
    }
    proc later {arrays names} {
        variable later_names
        foreach array $arrays { foreach name $names { lappend later_names "$array $name" } }
    }

    proc array_elements {array block first last {given {}}} {
        variable rows; variable indexed
        set taken [dict values $given]; set found {}
        if {$block ne ""} {
            foreach row $rows($block) {
                lassign $row address kind name access width count
                set name [string tolower [short_name $block $name]]
                if {$address < $first || $address > $last || [is_later $array $name]} continue
                set bytes [expr {$block in $indexed ? 8 : 4 * $count}]
                if {[format 0x%x $address] ni $taken} { dict set found $name $address }
                if {$bytes > 4} { dict set found ${name}_UNUSED [expr {$address + $bytes - 1}] }
            }
        }
        set list {}
        dict for {name address} [dict merge $found $given] { lappend list [list $array $name $address] }
        return $list
    }
    proc is_later {array name} {
        variable later_names
        foreach pattern $later_names { if {[string match $pattern "$array $name"]} { return 1 } }
        return 0
    }

    # The commands of constants.tcl, which are explained there.
    proc constants {script block {prefix {}}} {
        variable rows; variable constants
        if {$prefix eq ""} { set prefix $block }
        foreach row $rows($block) {
            lassign $row address kind register access width count text fields
            foreach field $fields {
                lassign $field high low name
                set name [string toupper ${prefix}_[short_name $block $register]_$name]
                dict lappend constants $script [list $name $high $low]
            }
        }
    }
    proc constant {script name range} {
        variable constants
        dict lappend constants $script [list $name {*}[split $range :]]
    }

    # Returns the index in row_kinds of the reason why the tests skip this row, or 0 if there is none. Registers without
    # the access RW are always skipped, even if their index is 0.
    proc kind_index {block row} {
        variable row_kinds
        lassign [kind_of $block $row] - - why chip
        if {$why eq ""} {
            set chip [dropped_by [lindex $row 6]]
            if {$chip eq ""} { return 0 }
            set why "what this chip no longer has"
        }
        set kind [list $why $chip]
        if {$kind ni $row_kinds} { lappend row_kinds $kind }
        return [lsearch -exact $row_kinds $kind]
    }

    proc open_source {file header namespace} {
        set out [open $file w]; fconfigure $out -encoding ascii -translation lf
        puts $out "// Made from registers/ by generate.tcl.\n#include \"$header\"\n\nnamespace $namespace \{"
        return $out
    }

    proc write_tables {file} {
        variable pool; variable block_list; variable elements; variable config_elements
        set out [open_source $file registers/tables.h registers]
        write_blocks $out
        write_windows $out
        write_elements $out regmap_entries $elements
        write_elements $out regmap_pcie_entries $config_elements
        write_constants $out
        puts $out "const uint32_t block_list = [offset [join $block_list]];\n"
        puts $out "const char text_pool\[\] ="
        foreach text [dict keys $pool] { puts $out "\"[string map {\\ \\\\ \" \\\" \n \\n} $text]\\0\"" }
        puts $out ";\n\}"
        close $out
    }

    # Writes the blocks with their registers. For each block, the registers come first and the arrays after them. Both
    # are sorted by address, so the tool can search each of them quickly.
    proc write_blocks {out} {
        variable rows; variable indexed; variable windows; variable block_index; variable row_kinds
        foreach window $windows { if {[lindex $window 1] eq "window"} { set options([lindex $window 2]) [lindex $window 3] } }
        set fields 0; set count 0; set blocks {}; set field_lines {}; set row_lines {}
        foreach block [lsort [array names rows]] {
            set config 0; set unsigned 0
            if {[info exists options($block)]} {
                set config [expr {[dict get $options($block) -layout] eq "config"}]
                set unsigned [dict get $options($block) -unsigned]
            }
            set singles {}; set arrays {}
            foreach row $rows($block) { if {[lindex $row 1] eq "words"} { lappend arrays $row } else { lappend singles $row } }
            set block_index($block) [llength $blocks]
            lappend blocks "{[offset $block], [offset [expr {$config ? "PCIER_REG" : $block}]], $count, [llength $singles], [llength $arrays], $config, $unsigned}"
            foreach row [concat $singles $arrays] {
                lassign $row address kind name access width elements text list
                set text [expr {![llength $text] ? "" : $config ? " [lindex $text 0]" : "[lindex $text 0]\n"}]
                set multi [expr {$kind eq "bits" || [llength $list]}]
                set is [kind_index $block $row]
                lappend row_lines "{[format 0x%x $address], $elements, [offset $name], [offset $access], [offset $text], $fields, [llength $list], $width, $multi, $is}"
                foreach field $list {
                    lassign $field high low name text
                    set text [expr {$config && $text eq "" ? "" : "\n    [string map {\n "\n    "} $text]"}]
                    lappend field_lines "{[offset $text], [offset $name], $high, $low}"
                }
                incr fields [llength $list]
            }
            incr count [llength $rows($block)]
        }
        write_array $out regdec_field_t fields $field_lines
        write_array $out regdec_reg_t rows $row_lines
        write_array $out regdec_block_t blocks $blocks
        write_array $out row_kind row_kinds [lmap kind $row_kinds {
            lassign $kind why chip
            string cat "{[offset $why], chip_cfg::generation::$chip}"
        }]
        puts $out "const uint32_t xlmac_block = $block_index(XLMAC);\n"
    }

    proc write_windows {out} {
        variable windows; variable block_index
        set lines {}
        foreach window [lsort -integer -index 0 $windows] {
            lassign $window start kind name options
            set block 0; set stride 0; set end 0
            if {$kind eq "window"} {
                set block $block_index($name); set name {}
                if {[dict get $options -fold] ne ""} { lassign [dict get $options -fold] stride name }
            } elseif {$kind eq "memory" && [dict get $options -end] ne ""} {
                set end [dict get $options -end]
            }
            lappend lines "{[format 0x%x $start], window_kind::$kind, [offset $name], $block, $stride, $end}"
        }
        write_array $out regdec_window_t windows $lines
        puts $out "const uint32_t window_count = [llength $lines];\n"
    }

    proc write_elements {out name list} {
        set lines {}
        foreach element $list { lassign $element array key address; lappend lines "{[offset $array], [offset $key], $address}" }
        write_array $out regmap_entry_t $name $lines
        puts $out "const uint32_t ${name}_count = [llength $lines];\n"
    }

    proc write_constants {out} {
        variable constants
        set lines {}; set scripts {}
        dict for {script list} $constants {
            lappend scripts "{[offset $script], [llength $lines], [llength $list]}"
            foreach constant $list { lassign $constant name high low; lappend lines "{[offset $name], $high, $low}" }
        }
        write_array $out field_constant field_constants $lines
        write_array $out constants_script constants_scripts $scripts
        puts $out "const uint32_t constants_script_count = [llength $scripts];\n"
    }

    # Writes the list of addresses that don't keep what is written to them. If the address of a register belongs to the
    # window of another block, the register is left out.
    proc write_unwritable {file} {
        variable rows; variable windows
        set owners {}
        foreach window [lsort -integer -index 0 $windows] { lappend owners [list [lindex $window 0] [lindex $window 2]] }
        set ranges {}
        foreach block [array names rows] {
            foreach row $rows($block) {
                lassign $row address - name access - count text
                lassign [kind_of $block $row] - kind
                set chip [expr {$kind eq "reports" || $access in {RO RC} ? "zv2" : [dropped_by $text]}]
                set at [lsearch -integer -bisect -index 0 $owners $address]
                if {$chip eq "" || [lindex $owners $at 1] ne $block} continue
                set end [expr {$address + 4 * max(1, $count)}]
                if {$at + 1 < [llength $owners]} { set end [expr {min($end, [lindex $owners $at+1 0])}] }
                lappend ranges [list $address $end $chip]
            }
        }
        set out [open_source $file adapter/unwritable.h adapter]
        set lines [lmap range [joined [lsort -integer -index 0 $ranges]] {
            format "{0x%x, 0x%x, chip_cfg::generation::%s}" {*}$range
        }]
        write_array $out Unwritable unwritable $lines
        puts $out "const uint32_t unwritable_count = [llength $lines];\n\}"
        close $out
    }
    # Joins neighbouring address ranges into one range, if they have the same chip.
    proc joined {ranges} {
        set list {}
        lassign {} start end chip
        foreach range [concat $ranges {{}}] {
            lassign $range next until of
            if {$next == $end && $of eq $chip} { set end $until; continue }
            if {$chip ne ""} { lappend list [list $start $end $chip] }
            lassign $range start end chip
        }
        return $list
    }

    proc write_array {out type name lines} { puts $out "const $type $name\[\] = {\n[join $lines ,\n]\n};\n" }
}

namespace eval registers {
    load
    eval [read_text $directory/arrays.tcl]
    eval [read_text $directory/constants.tcl]
    write_tables [lindex $argv 0]
    write_unwritable [lindex $argv 1]
}
