# Runs the production tool as a production line does. `new_bench` makes a new folder with a new board and the sample
# files.
set programs [file dirname [file link fw]]
set samples [file join [file dirname [file normalize [info script]]] .. .. bench]
set home [pwd]

proc new_bench {} {
    cd $::home
    file delete -force line
    file mkdir line
    cd line
    file link fw $::programs/fw
    file copy {*}[glob -directory $::samples -types f start.tcl {[DLPS]*.TXT} sign_for_test] .
    file copy $::samples/MACID.sample MACID.TXT
}

proc start {program board input words} {
    write_file input $input
    set line "TDWX_BOARD='$board' '$::programs/$program' [join [lmap word $words { string cat ' $word ' }]]"
    write_file command "$line <input >output 2>&1; echo \$? >status"
    exec sh command
    set ::output [read_file output]
    return [string trim [read_file status]]
}

# Runs the production tool. Returns its exit status, followed by the results and the diagnostic codes that it prints.
# $output has all that it printed.
proc produce {words {board nimbra} {input {}}} {
    set status [start tdwxmt $board $input $words]
    set told [regexp -all -inline -line {^(?:Result = |Errorcode = |Stopped with error )(\w+)} $::output]
    list $status {*}[lmap {line word} $told { set word }]
}

proc said {text} { expr {[string first $text $::output] >= 0 ? 1 : $::output} }

# Returns what SCRIPT returns in the bench shell, on the board as the production run left it.
proc afterwards {script {board nimbra}} {
    if {[start tdwxsh $board "puts \"=>\[$script\]\"" {}] != 0} { error $::output }
    lindex [regexp -inline -line {^=>(.*)} $::output] 1
}

proc addresses {{board nimbra}} { afterwards {lmap n {1 2} { device $n; nvm cfg 1= }} $board }
proc range_start {} { lindex [regexp -inline {start = +(\w+)} [read_file MACID.TXT]] 1 }

# Runs one test for each row: its name, the arguments, the board, the operator's input, what `produce` must return, and
# a text that the run must print.
proc outcomes {rows} {
    foreach {name words board input result text} $rows {
        test $name {} -setup new_bench -result [list $result 1] -body [list apply {{words board input text} {
            list [produce $words $board $input] [said $text]
        }} $words $board $input $text]
    }
}
