# Whatever the engines' tables hold, their sections end.
source [file dirname [info script]]/support.tcl

# Memories are an address and their bytes; TCAMs a select register, the first of their others, and those bytes.
proc survives {memories tcams} {
    foreach values {{expr 0xffffffff} noise {expr {[noise] & [noise]}}} {
        set spoil [list apply {{values first bytes} {
            for {set at $first} {$at < $first + $bytes} {incr at 4} { board set $at [eval $values] }
        }} $values]
        foreach {first bytes} $memories { {*}$spoil $first $bytes }
        foreach {select first bytes} $tcams {
            for {set index 0} {$index < 16} {incr index} { reg write $select $index -no_echo; {*}$spoil $first $bytes }
        }
        lappend codes {*}[lmap command {{cdbg all -v} {cdbg cfaclrhit}} { lindex [outcome $command] 0 }]
    }
    lsort -unique $codes
}
