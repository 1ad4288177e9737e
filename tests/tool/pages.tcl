# Runs the examples in the README and in docs/, and checks that they are still true. Each example runs in a new copy of
# the project, with a new board. There are two kinds of examples:
#   ```console   a text from the screen. After "$ " is a command for the system's shell, and after the tool's prompt is
#                a command for the tool. All other text must be printed by them. "..." stands for any text, and blanks
#                are ignored
#   ```tcl       a script, which must run without an error. A line "# board: WORDS" in it chooses the board
set programs [file dirname [file link fw]]
set source [file normalize [file dirname [info script]]/../..]

# Runs LINES in the system's shell, with INPUT as their input, and returns what they print. The script ./run doesn't
# build anything here.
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

# Returns an empty string if the example prints what it should. Otherwise, returns what it has printed instead.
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
    # If the input is a pipe, the tool prints prompts and results only with tcl_interactive. After the last command,
    # there is one more prompt, which is removed.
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

# Returns what is wrong with a faulty board, according to the table in docs/bench.md: the meaning of the first row that
# quotes a text from the output of steps 1 and 2. Rows without such a text are ignored. If no row matches, returns the
# output.
proc diagnose {board} {
    regexp {## What is wrong with this board.*?```sh\n(.*?)```(.*?)\n## } [read_file $::source/docs/bench.md] - steps table
    set shown [in_new_clone "export TDWX_BOARD='$board'\n$steps" {}]
    foreach {- seen meaning} [regexp -all -inline {\n\| 1[, 2]* \| ([^|]+) \| ([^|]+) \|} $table] {
        foreach {- text} [regexp -all -inline {`([^`]+)`} $seen] {
            if {[string first $text $shown] >= 0} { return $meaning }
        }
    }
    return $shown
}

foreach board {nimbra skarrow tavik quillet} {
    test good_$board {} -body { diagnose $board } -match glob -result {Result = PASS*Result = PASS*}
}

foreach {faults meaning} {
    removed=0              {*doesn't answer on PCI}
    port=1                 {*doesn't answer on PCI}
    stuck=0x260048:0xdead  {*part number that the chip reports}
    stuck=0x260040:0x10000000 {A register of the chip*}
    unmapped=1             {*too few addresses}
    pcie=3                 {*PCIe link is slower*}
    stuck=0xc0001008:0     {A timer*}
    silent                 {The firmware doesn't work}
    {error=4 request=0x20} {The firmware doesn't work}
    crashed=4              {*has crashed*}
} {
    test "faulty_board $faults" {} -body { diagnose "tavik $faults" } -match glob -result $meaning
}
