# The production tool as a line starts it, each time in a folder of its own with a new board and the sample files.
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

# Answers the exit status, then the verdict and the code as far as they are printed. All it printed is in $output.
proc produce {words {board nimbra} {input {}}} {
    set status [start tdwxmt $board $input $words]
    set told [regexp -all -inline -line {^(?:Result = |Errorcode = |Stopped with error )(\w+)} $::output]
    list $status {*}[lmap {line word} $told { set word }]
}

proc said {text} { expr {[string first $text $::output] >= 0 ? 1 : $::output} }

# What SCRIPT answers in the bench shell, on the board as the run left it.
proc afterwards {script {board nimbra}} {
    if {[start tdwxsh $board "puts \"=>\[$script\]\"" {}] != 0} { error $::output }
    lindex [regexp -inline -line {^=>(.*)} $::output] 1
}

proc addresses {{board nimbra}} { afterwards {lmap n {1 2} { device $n; nvm cfg 1= }} $board }
proc range_start {} { lindex [regexp -inline {start = +(\w+)} [read_file MACID.TXT]] 1 }

# ROWS: name, words, board, input, what `produce` answers, and a text that it prints.
proc outcomes {rows} {
    foreach {name words board input result text} $rows {
        test $name {} -setup new_bench -result [list $result 1] -body [list apply {{words board input text} {
            list [produce $words $board $input] [said $text]
        }} $words $board $input $text]
    }
}
