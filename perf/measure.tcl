# How a figure is timed and printed. The clock is this script's: that of the tool is virtual.

# The seconds of one round, from the fastest of some batches. BATCH is a command that takes a number of rounds; it
# gets so many that they outweigh the call.
proc fastest {batch} {
    for {set rounds 1} {[set best [elapsed $batch $rounds]] < 0.02} {set rounds [expr {4 * $rounds}]} {}
    for {set left [expr {$best < 0.5 ? 8 : 2}]} {$left > 0} {incr left -1} {
        set best [expr {min($best, [elapsed $batch $rounds])}]
    }
    expr {$best / $rounds}
}

proc elapsed {batch rounds} { expr {[lindex [time { {*}$batch $rounds }] 0] / 1e6} }

# The seconds from the start of a program to its end, which must be a good one.
proc whole_run {program} {
    fastest [list apply {{program rounds} { time { exec $program < /dev/null > /dev/null } $rounds }} $program]
}

# Starts an interpreter for `ask` and `each`, in place of the one before. What it prints is thrown away; its answers
# come over its standard error.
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

proc ask {script} {
    puts $::questions "puts \$answers \[list \[[list catch $script result]\] \[string map {\\n { }} \$result\]\]"
    if {[gets $::answers answer] < 0} { error "the program has ended" }
    lassign $answer code result
    return -code $code $result
}

# The seconds that SCRIPT takes there, in the loop of a procedure.
proc each {script} {
    ask [list proc batch {rounds} [list for {set i 0} {$i < $rounds} {incr i} $script]]
    fastest {apply {{rounds} { ask [list batch $rounds] }}}
}

proc ms {seconds} { expr {1000 * $seconds} }

proc row {what measured limit verdict} { puts [format "%-58s %16s   %-20s %s" $what $measured $limit $verdict] }

set missed 0

# A row of the table. SCRIPT answers the figure in UNIT; RELATION is how it must stand to LIMIT.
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
