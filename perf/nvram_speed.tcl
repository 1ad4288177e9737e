# How fast a whole NVRAM is programmed and read back, and what a listing costs, in processor time.
#   tclsh nvram_speed.tcl FOLDER      the folder of the built programs
set programs [file normalize [lindex $argv 0]]
set folder [exec mktemp -d]
cd $folder
close [open start.tcl w]

# Of the bench shell with SCRIPT, in ms.
proc cost {script} {
    set report [exec bash -c "TIMEFORMAT='%3U + %3S'; time $::programs/tdwxsh > /dev/null" << $script 2>@1]
    return [expr "($report) * 1000"]
}

cost {nvm dump image.bin}
set rounds 20
set ms [cost [string repeat "nvm prg 0 image.bin; file delete back.bin; nvm dump back.bin\n" $rounds]]
exec cmp image.bin back.bin
puts [format "programmed and read back: %.0f MiB a second" [expr {[file size image.bin] / 1048576.0 * $rounds * 1000 / $ms}]]

set rounds 1000
puts [format "nvm dir: %.2f ms" [expr {[cost [string repeat "nvm dir\n" $rounds]] / $rounds}]]
file delete -force $folder
