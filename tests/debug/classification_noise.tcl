# The sections on the classification engines must come to an end, whatever the engines' tables contain.
source [file dirname [info script]]/support.tcl

# Fills tables with different values, and returns the results of the commands that read them. A memory is given by its
# first address and its bytes. A TCAM is given by its select register, the first of its other registers, and the number
# of their bytes.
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
