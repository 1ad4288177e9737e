# Measures and prints the figures of figures.tcl. This script uses its own clock, because the tool's clock is simulated.

# Returns how many seconds one round takes. BATCH is a command that takes a number of rounds, and runs them. Several
# batches are timed, and the fastest one counts. A batch has so many rounds that the time for starting it doesn't
# matter.
proc fastest {batch} {
    for {set rounds 1} {[set best [elapsed $batch $rounds]] < 0.02} {set rounds [expr {4 * $rounds}]} {}
    for {set left [expr {$best < 0.5 ? 8 : 2}]} {$left > 0} {incr left -1} {
        set best [expr {min($best, [elapsed $batch $rounds])}]
    }
    expr {$best / $rounds}
}

proc elapsed {batch rounds} { expr {[lindex [time { {*}$batch $rounds }] 0] / 1e6} }

# Returns how many seconds PROGRAM takes from its start to its end. If its exit code isn't 0, this is an error.
proc whole_run {program} {
    fastest [list apply {{program rounds} { time { exec $program < /dev/null > /dev/null } $rounds }} $program]
}

# Starts PROGRAM, in which `ask` and `each` then run their scripts. It replaces the program that was started before. The
# normal output of PROGRAM is thrown away, and results are read from its error output.
proc start {program {board nimbra} args} {
    stop
    lassign [chan pipe] ::answers far_end
    set ::questions [open |[list env TDWX_BOARD=$board $program {*}$args > /dev/null 2>@ $far_end] w]
    close $far_end
    fconfigure $::questions -buffering line
    puts $::questions {set answers [open /dev/stderr w]; fconfigure $answers -buffering line}
}

proc stop {} {
    if {![info exists ::questions]} return
    catch { close $::questions }
    close $::answers
    unset ::questions
}

# Runs SCRIPT in the started program, and returns its result.
proc ask {script} {
    puts $::questions "puts \$answers \[list \[[list catch $script result]\] \[string map {\\n { }} \$result\]\]"
    if {[gets $::answers answer] < 0} { error "the program has ended" }
    lassign $answer code result
    return -code $code $result
}

# Returns how many seconds SCRIPT takes in the started program. It runs there in a loop, inside a procedure.
proc each {script} {
    ask [list proc batch {rounds} [list for {set i 0} {$i < $rounds} {incr i} $script]]
    fastest {apply {{rounds} { ask [list batch $rounds] }}}
}

proc ms {seconds} { expr {1000 * $seconds} }

proc row {what measured limit verdict} { puts [format "%-58s %16s   %-20s %s" $what $measured $limit $verdict] }

set missed 0

# Measures a figure and prints it as a row of the table. SCRIPT returns the figure, measured in UNIT. RELATION compares
# the figure with LIMIT: if it is <, the figure must be smaller than LIMIT.
proc figure {what relation limit unit script} {
    if {![string match *$::pattern* $what]} return
    if {[catch { apply [list {} $script] } measured]} {
        row $what - "$relation $limit $unit" "FAILED: $measured"
        incr ::missed
    } else {
        set within [tcl::mathop::$relation $measured $limit]
        set digits [expr {$measured >= 100 ? "%.0f" : "%.3g"}]
        row $what "[format $digits $measured] $unit" "$relation $limit $unit" [expr {$within ? "within" : "BEYOND"}]
        incr ::missed [expr {!$within}]
    }
    stop
}
