# What the tests inside the tool share, and those in tclsh.
set argv {} ;# the tool's words, not those of tcltest
package require tcltest
namespace import tcltest::test tcltest::customMatch
catch { load {} Board } ;# the tool's command `board`: see shell_main.cpp

# What SCRIPT fails with; "ok" when it doesn't.
proc refusal {script} { expr {[catch { uplevel 1 $script } message] ? $message : "ok"} }

# Runs SCRIPT on a board with these faults, and repairs it.
proc broken {faults script} {
    board fail {*}$faults
    try { uplevel 1 $script } finally { board repair }
}

# How many requests SCRIPT sends to the firmware.
proc requests_of {script} {
    set before [board requests]
    uplevel 1 $script
    expr {[board requests] - $before}
}

proc driver_state {} { return $::current(DRV_STATE) }

proc read_file {path} {
    set file [open $path rb]
    try { read $file } finally { close $file }
}

proc write_file {path bytes} {
    set file [open $path wb]
    try { puts -nonewline $file $bytes } finally { close $file }
}

# What SCRIPT shows on the console, its result left aside.
namespace eval capture {
    variable text
    proc transform {what args} {
        variable text
        switch $what {
            initialize { return {initialize finalize write} }
            write { append text [encoding convertfrom utf-8 [lindex $args 1]] }
        }
        return
    }
}
proc printed {script} {
    set capture::text {}
    chan push stdout capture::transform
    try { uplevel 1 $script } finally { chan pop stdout }
    return $capture::text
}

# All that SCRIPT tells: the lines of the trace less their prefixes, what it prints, and what it fails with or "ok".
proc told {script} {
    log open_debug told.log
    set text [printed { set result [refusal [list uplevel #0 $script]] }]
    log close
    set traces [regexp -all -inline {TrLv[^\n]*?: [^\n]*?: ([^\n]*?\n)} [read_file told.log]]
    file delete told.log
    return [join [lmap {line message} $traces { set message }] ""]$text$result
}

# A random number below LIMIT, for the files *noise.test. `./test` gives the same each time; `./test fuzz` runs them
# again and again with other seeds.
expr {srand([info exists env(TDWX_SEED)] ? $env(TDWX_SEED) : 1)}
proc noise {{limit 0x100000000}} { expr {(int(rand() * 0x10000) << 16 | int(rand() * 0x10000)) % $limit} }
proc any {args} { lindex $args [noise [llength $args]] }

# Runs a test file and ends the process. Only the file `complete` tells run.sh that every test ran and passed, for a
# process may end early with any code. And the file isn't sourced, for that hides a `return` between the tests.
proc run_test {path} {
    set proof [file normalize complete]
    info script $path
    set stopped [catch { uplevel #0 [encoding convertfrom utf-8 [read_file $path]] } - options]
    if {$stopped == 1} { puts [dict get $options -errorinfo] }
    array set count [array get tcltest::numTests]
    tcltest::cleanupTests
    if {!$stopped && $count(Passed) > 0 && $count(Passed) == $count(Total)} { close [open $proof w] }
    exit 0
}
