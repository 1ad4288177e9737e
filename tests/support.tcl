# What the tests inside the tool share.
set argv {} ;# the tool's words, not those of tcltest
package require tcltest
namespace import tcltest::test tcltest::customMatch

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

# A random number below LIMIT, for the files *noise.test. `./test` gives the same each time; `./test fuzz` runs them
# again and again with other seeds.
expr {srand([info exists env(TDWX_SEED)] ? $env(TDWX_SEED) : 1)}
proc noise {{limit 0x100000000}} { expr {(int(rand() * 0x10000) << 16 | int(rand() * 0x10000)) % $limit} }

# Runs a test file and ends the process with its verdict.
proc run_test {path} {
    if {[catch { uplevel #0 [list source $path] }]} { puts $::errorInfo; exit 1 }
    set failed $tcltest::numTests(Failed)
    if {$tcltest::numTests(Passed) == 0} { puts "no test ran"; incr failed }
    tcltest::cleanupTests
    exit [expr {$failed > 0}]
}
