# The examples of the README and of docs/ stay true. Each runs in a clone of its own, with a new board.
#   ```console   "$ " begins a line for the system's shell, and what stands behind a prompt is typed. The rest must be
#                shown; "..." stands for any text, and blanks don't count.
#   ```tcl       must run without an error, on the board that a line "# board: WORDS" names.
set programs [file dirname [file link fw]]
set source [file normalize [file dirname [info script]]/../..]

# Runs LINES in the system's shell and answers what they show. Here ./run doesn't build.
proc in_new_clone {lines input} {
    set clone [exec mktemp -d]
    file mkdir $clone/bench
    file link $clone/build $::programs
    file link $clone/bench/fw $::programs/fw
    foreach path [glob -directory $::source/bench -type f *] {
        if {![regexp {\.(nvram|der)$|/MACID.TXT$} $path]} { file copy $path $clone/bench }
    }
    exec grep -vE {\.ci/build|^cp } $::source/run > $clone/run
    file attributes $clone/run -permissions +x
    try {
        exec sh -c "cd '$clone'; unset TDWX_BOARD\n$lines\ntrue" << $input 2>@1
    } finally {
        file delete -force $clone
    }
}

proc squeezed {text} { regsub -all {\s+} $text {} }

# Empty when the transcript is true; else what was shown in its place.
proc replay {transcript} {
    set lines {}
    set typed {}
    set wanted {}
    foreach line [split $transcript \n] {
        if {[regexp {^\$ (.*)} $line - command]} {
            append lines $command\n
        } elseif {[regexp {^(tdwxmt \S+>) (.*)} $line - prompt command]} {
            append typed $command\n
            append wanted $prompt
        } else {
            append wanted $line\n
        }
    }
    # A pipe shows prompts and results only when it is told to. The last prompt meets the end of the input.
    if {$typed ne {}} { set typed "set tcl_interactive 1\n$typed" }
    set shown [in_new_clone $lines $typed]
    regsub {tdwxmt \S+>\s*$} $shown {} shown

    set pattern [squeezed [regsub -all {[][*?\\]} $wanted {\\&}]]
    if {![string match [string map {... *} $pattern] [squeezed $shown]]} { return $shown }
}

proc try_script {script} {
    if {![regexp {^# board: ([^\n]*)} $script - board]} { set board nimbra }
    set shown [in_new_clone "TDWX_BOARD='$board' ./run" [list eval "$script\nputs {all done}"]\n]
    if {![string match "*all done" $shown]} { return $shown }
}

foreach page [list $source/README.md {*}[lsort [glob $source/docs/*.md]]] {
    set text [read_file $page]
    set number 0
    foreach {- kind example} [regexp -all -inline {```(console|tcl)\n((?:[^`]|`[^`])*)```} $text] {
        set check [dict get {console replay tcl try_script} $kind]
        test [file tail $page]_example_[incr number] {} -body { $check $example } -result {}
    }
}
