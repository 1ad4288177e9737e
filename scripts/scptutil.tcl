# What all test suites share: their words, their cases, and the counts that make their answer.
#
#   ts_suite demo_test {-case RANGE -v {}} "What it checks." {
#       if {![has_module]} { ts_skip "there is no module" }
#       ts_case 1 "first case" { ts_check {[reg read 0x10] == 5} "the register lost its value" }
#   }
#
# A suite answers 1 when anything failed, else 0 when anything passed, else -1: what checked nothing never passes.
namespace eval _ts {
    variable suite {} ;# of the one that runs: its options, words, passes, failures and case
    variable remarks  ;# exists while the production run collects them
    variable most_failures_told 8

    proc usage {name options} {
        set words [lmap {option value} $options {
            expr {$option eq "--" ? "\[$value\]" : "\[[string trim "$option $value"]\]"}
        }]
        return [join [list $name {*}$words]]
    }

    proc parse {name options words} {
        set found {options {} words {} passes 0 failures 0 code 1 case {}}
        while {$words ne {}} {
            set words [lassign $words word]
            if {![string match -* $word] && [dict exists $options --]} {
                dict lappend found words $word
            } elseif {[dict exists $options $word] && [dict get $options $word] eq {}} {
                dict set found options $word {}
            } elseif {[dict exists $options $word] && $words ne {}} {
                set words [lassign $words value]
                dict set found options $word $value
            } else {
                error "bad word \"$word\": should be \"[usage $name $options]\""
            }
        }
        return $found
    }

    # An error is a failure; ts_skip only ends the script.
    proc attempt {level script} {
        try {
            uplevel $level $script
        } trap {TS SKIP} {reason} {
            ts_remark $reason
        } on error {message} {
            ts_log_failure $message
        }
    }

    proc run {name options space body args} {
        variable suite
        set outer $suite
        set suite [parse $name $options $args]
        try {
            attempt 0 [list apply [list {} $body $space]]
            if {[dict get $suite passes]} { attempt 0 ts_need_adapter }
            expr {[dict get $suite failures] ? [dict get $suite code] : [dict get $suite passes] ? 0 : -1}
        } finally {
            set suite $outer
        }
    }

    # RANGES as in "3", "1-100" or "1,4-6".
    proc is_among {number ranges} {
        foreach range [split $ranges ,] {
            if {![regexp {^(\d+)(?:-(\d+))?$} $range - first last]} { error "bad cases \"$ranges\"" }
            if {$number >= [scan $first %d] && $number <= [scan [expr {$last eq {} ? $first : $last}] %d]} { return 1 }
        }
        return 0
    }
}

# Makes the command NAME, with its help. OPTIONS: for each the name of its value, or {}; "--" stands for plain words.
# BODY runs as a procedure of the namespace that defines it.
proc ts_suite {name options purpose body} {
    interp alias {} ::$name {} ::_ts::run $name $options [uplevel 1 { namespace current }] $body
    set answers "Answers 0 for passed, -1 for skipped, 1 for failed."
    add_help $name "$purpose\n\nUsage: [::_ts::usage $name $options]\n$answers\n"
}

proc ts_arg_exists {option} { dict exists $::_ts::suite options $option }
proc ts_arg_value {option {absent {}}} {
    if {[ts_arg_exists $option]} { return [dict get $::_ts::suite options $option] }
    return $absent
}
proc ts_words {} { dict get $::_ts::suite words }

# Runs SCRIPT unless "-case" leaves its number out. Its failure or skip doesn't end the suite.
proc ts_case {number title script} {
    if {![::_ts::is_among $number [ts_arg_value -case $number]]} return
    dict set ::_ts::suite case "$title: "
    ::_ts::attempt 2 $script
    dict set ::_ts::suite case {}
}

proc ts_remark {text} {
    if {[info exists ::_ts::remarks]} { append ::_ts::remarks $text\n } else { puts $text }
}

proc ts_skip {reason} { throw {TS SKIP} $reason }

# For a suite that asks which chip it has, sends requests, or shares the host's memory with the adapter.
proc ts_need_pci {} { if {$::sys(NO_PCI)} { ts_skip "this test runs only over PCI" } }

# Ends the suite or its case with a failure that the caller can tell from others: the answer is CODE in place of 1.
proc ts_give_up {code reason} {
    dict set ::_ts::suite code $code
    error $reason
}

proc ts_log_pass {} {
    dict incr ::_ts::suite passes
    return
}

# A board that is gone fails everything: the first few tell it.
proc ts_log_failure {text} {
    dict incr ::_ts::suite failures
    if {[dict get $::_ts::suite failures] <= $::_ts::most_failures_told} {
        ts_remark [dict get $::_ts::suite case]$text
    }
    return
}

# Counts CONDITION, an expression, as a pass or as the failure that TEXT tells; answers it.
proc ts_check {condition text} {
    set holds [uplevel 1 [list expr "!!($condition)"]]
    if {$holds} { ts_log_pass } else { ts_log_failure $text }
    return $holds
}

# Makes the procedure NAME, and a help text from its arguments.
proc ts_command {name arguments purpose body} {
    proc ::$name $arguments $body
    set words [lmap argument $arguments {
        set word [lindex $argument 0]
        expr {$word eq "args" ? "\[...\]" : [llength $argument] > 1 ? "\[<$word>\]" : "<$word>"}
    }]
    add_help $name "$purpose\n\nUsage: [join [list $name {*}$words]]\n"
}

ts_command timestamp {} "Answer date and time as two columns of a log" {
    join [clock format [clock seconds] -format {%Y-%m-%d %H:%M:%S}] $::current(TS_DELIM)
}

# Opens PATH as a file's name, even where `open` would see a pipeline in it.
proc ts_open {path access} { open [file join . $path] $access }

# Runs SCRIPT with each physical function selected in turn.
proc ts_on_each_device {script} {
    if {$::current(TOTAL_DEV) eq "NONE"} { error "the devices are known only while one is selected on PCI" }
    set selected $::current(DEV)
    try {
        for {set number 1} {$number <= $::current(TOTAL_DEV)} {incr number} {
            device $number -no_display
            uplevel 1 $script
        }
    } finally {
        device $selected -no_display
    }
}

# `hmem` and the requests have an address of 64 bits as its low half and its high one.
proc ts_whole {halves} { expr {[lindex $halves 0] | [lindex $halves 1] << 32} }
proc ts_halves {address} { list [expr {$address & 0xffffffff}] [expr {$address >> 32}] }

# Runs SCRIPT with the address of so many bytes that the adapter can reach in the variable NAME.
# After a request that timed out the firmware may still write there: then they are never given back.
proc ts_with_buffer {name bytes script} {
    upvar 1 $name address
    set address [ts_whole [hmem palloc $bytes script]]
    set code [catch { uplevel 1 $script } result options]
    if {$code != 1 || [dict get $options -errorcode] ne "TS SILENT"} { hmem free $address }
    return -options $options $result
}

# So many 32-bit words of the host's memory.
proc ts_host_words {address count} {
    set words {}
    for {set word 0} {$word < $count} {incr word} {
        lappend words [hmem read [ts_element $address $word]]
    }
    return $words
}

# So many words as the processor of the firmware has them: it reads for us, if it wants to.
proc ts_firmware_words {address count} {
    try {
        ts_with_buffer buffer [expr {4 * $count}] {
            test_hwrm_dbg_read_direct -quiet -host_dest_addr $buffer -read_addr $address -read_len32 $count
            ts_host_words $buffer $count
        }
    } trap {TS REFUSED} {} {
        ts_skip "the firmware doesn't let its memory be read"
    }
}

# The numbers of the selected chip's ports.
proc ts_ports {} {
    if {$::current(PORT_MAX) == 0} { error "the ports are known only of a device that is selected on PCI" }
    lrange {0 1 2 3} 0 $::current(PORT_MAX)-1
}

# WORD as a number from 0 to MOST; WHAT names it in the error.
proc ts_number {what word {most 0xffffffff}} {
    if {[string is entier -strict $word] && $word >= 0 && $word <= $most} { return [expr {$word}] }
    error "bad $what \"$word\": should be a number from 0 to $most"
}

# What WORD stands for in the dictionary CHOICES.
proc ts_choice {what word choices} {
    if {[dict exists $choices $word]} { return [dict get $choices $word] }
    error "bad $what \"$word\": should be one of [join [dict keys $choices] {, }]"
}

# The address of a word in a table of registers.
proc ts_element {table index} { expr {$table + 4 * $index} }

# An adapter that has left the bus reads as all ones, which no chip has for its release, and takes any write. So this
# comes before a good verdict.
proc ts_need_adapter {} {
    if {[reg read $::GRC(emulation_release_id)] == 0xffffffff} { error "the adapter doesn't answer" }
}

# As `reg write`, but fails when the adapter is gone.
proc ts_write {address value} {
    reg write $address $value
    ts_need_adapter
}

# Waits up to MS for the bits MASK of a register to be WANTED, with a look every STEP, and answers its value.
proc ts_await {address mask wanted complaint {ms 50} {step 1}} {
    set end [expr {[clock milliseconds] + $ms}]
    while {1} {
        set last [expr {[clock milliseconds] >= $end}] ;# before it looks: a busy host may pause in between
        set value [reg read $address]
        if {$value == 0xffffffff} ts_need_adapter
        if {($value & $mask) == $wanted} { return $value }
        if {$last} { error $complaint }
        delay_msec $step
    }
}
