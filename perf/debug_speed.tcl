# What an engineer waits for at the debug commands, in real time, without the tool's start.
#   tclsh debug_speed.tcl FOLDER      the folder of the built programs
set program [file normalize [lindex $argv 0]]/tdwxsh
set folder [exec mktemp -d]
cd $folder
close [open start.tcl w]

# The shortest of some runs, in ms.
proc best {script} {
    for {set i 0} {$i < 7} {incr i} {
        set start [clock microseconds]
        exec $::program << $script >& /dev/null
        lappend times [expr {([clock microseconds] - $start) / 1000.0}]
    }
    return [lindex [lsort -real $times] 0]
}

set rounds 20
set start [best exit]
foreach command {{mem read 0x110000 65536} {rodod decode device 100} {rodod hwrm 0} {cdbg hwdiag} {cdbg all} {cdbg all -v}} {
    set time [best "for {set i 0} {\$i < $rounds} {incr i} {$command}"]
    puts [format "%-30s %6.2f ms" $command [expr {($time - $start) / $rounds}]]
}
file delete -force $folder
