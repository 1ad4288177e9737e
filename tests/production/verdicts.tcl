# Procedures for the tests of single test suites.
proc answer {command faults} {
    set remarks [printed { set answer [if {$faults eq {}} $command else { broken $faults $command }] }]
    list $answer $remarks
}

proc what_is_held {} { list [board held] $::current(DRV_STATE) [lmdev hwrm] }

# Runs one test for each row: a command, the faults of the board, what the command must return, and a text that it must
# print. Afterwards the command must have released all memory, and left the driver as it was.
proc verdicts {rows} {
    foreach {command faults answer text} $rows {
        test "$command on {$faults}" {} -result [list $answer 1 1] -body [list apply {{command faults text} {
            set before [what_is_held]
            lassign [answer $command $faults] answer remarks
            list $answer [expr {$text eq {} || [string first $text $remarks] >= 0 ? 1 : $remarks}] \
                [string equal [what_is_held] $before]
        }} $command $faults $text]
    }
}
