# What an engineer waits for: the start, and loops of small commands beside the same loops in tclsh.
#   tclsh shell_speed.tcl FOLDER      the folder of the built programs
set programs [file normalize [lindex $argv 0]]
set folder [exec mktemp -d]
cd $folder
close [open start.tcl w]

# The shortest of some runs, in ms.
proc best {program script} {
    for {set i 0} {$i < 7} {incr i} {
        set start [clock microseconds]
        exec $program << $script 2>@1
        lappend times [expr {([clock microseconds] - $start) / 1000.0}]
    }
    return [lindex [lsort -real $times] 0]
}

set count 1000000
set start [best $programs/tdwxsh exit]
set bare [best tclsh exit]
puts [format "%-44s %8.1f ms" "start to the first prompt and out again" $start]

foreach {name command} {
    "empty procedure"  {nothing}
    "string command"   {string length $i}
    "hex16 / format"   {HEX $i}
} {
    foreach {program first hex} [list $programs/tdwxsh $start hex16 tclsh $bare "format 0x%08x"] {
        set body [string map [list HEX $hex] $command]
        set script "proc nothing {} {}; proc f {} {for {set i 0} {\$i < $count} {incr i} {$body}}; f; exit"
        lappend figures [expr {([best $program $script] - $first) * 1e6 / $count}]
    }
    puts [format "%-44s %8.0f ns, tclsh %.0f ns" "$name in a loop" {*}$figures]
    set figures {}
}

set script "proc f {} {for {set i 0} {\$i < $count} {incr i} {reg read 0x260048}}; f; exit"
set rate [expr {$count / ([best $programs/tdwxsh $script] - $start) / 1000}]
puts [format "%-44s %8.1f million a second" "reg read in a loop" $rate]
file delete -force $folder
