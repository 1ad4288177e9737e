# Functions that many tests use, both inside the tool and in tclsh.
set argv {} ;# these are options of the tool, and tcltest must not read them
package require tcltest
namespace import tcltest::test tcltest::customMatch
catch { load {} Board } ;# adds the command `board`, which shell_main.cpp explains. In tclsh, this fails

# Returns the error message with which SCRIPT fails, or "ok" if it doesn't fail.
proc refusal {script} { expr {[catch { uplevel 1 $script } message] ? $message : "ok"} }

# Runs SCRIPT while the board has these faults. Afterwards, the board has no faults.
proc broken {faults script} {
    board fail {*}$faults
    try { uplevel 1 $script } finally { board repair }
}

# Returns how many requests SCRIPT sends to the firmware.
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

# Returns what SCRIPT prints on the console. The result of SCRIPT is ignored.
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

# Returns all texts that SCRIPT produces: first the lines of the trace without their prefixes, then what SCRIPT prints,
# and then its error message, or "ok" if it doesn't fail.
proc told {script} {
    log open_debug told.log
    set text [printed { set result [refusal [list uplevel #0 $script]] }]
    log close
    set traces [regexp -all -inline {TrLv[^\n]*?: [^\n]*?: ([^\n]*?\n)} [read_file told.log]]
    file delete told.log
    return [join [lmap {line message} $traces { set message }] ""]$text$result
}

# Random numbers for the files *noise.test: `noise LIMIT` returns a number below LIMIT, and `any` returns one of its
# arguments. `./test` always uses the same numbers. `./test fuzz` repeats these files with other numbers each time.
expr {srand([info exists env(TDWX_SEED)] ? $env(TDWX_SEED) : 1)}
proc noise {{limit 0x100000000}} { expr {(int(rand() * 0x10000) << 16 | int(rand() * 0x10000)) % $limit} }
proc any {args} { lindex $args [noise [llength $args]] }

# Runs a test file, and ends the process. If every test has run and passed, it creates the file `complete`. Only this
# file tells run.sh of the success, because a process that ends too early can have any exit code. The test file isn't
# run with `source`, because `source` would ignore a `return` between two tests.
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
