# The framework for test suites: it reads their arguments, runs their cases, and counts what has passed and failed.
#
#   ts_suite demo_test {-case RANGE -v {}} "What it checks." {
#       if {![has_module]} { ts_skip "there is no module" }
#       ts_case 1 "first case" { ts_check {[reg read 0x10] == 5} "the register lost its value" }
#   }
#
# A suite returns 1 if anything has failed. Otherwise it returns 0 if anything has passed, and -1 if nothing was
# checked. So a suite that has checked nothing never passes.
namespace eval _ts {
    variable suite {} ;# of the running suite: its options, arguments, passes, failures and case
    variable remarks  ;# exists only during a production run, which collects the remarks
    variable most_failures_told 8
    variable at_end {} ;# the UNDO scripts of ts_at_end. The key is a list of the device and the name of the change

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
                error "bad argument \"$word\": should be \"[usage $name $options]\""
            }
        }
        return $found
    }

    # Runs SCRIPT. An error counts as a failure of the suite; ts_skip only ends SCRIPT.
    proc attempt {level script} {
        try {
            uplevel $level $script
        } trap {TS SKIP} {reason} {
            ts_remark "Not run: $reason"
        } on error {message} {
            ts_log_failure $message
        }
    }

    proc run {name options space body args} {
        variable suite
        set outer $suite
        set suite [parse $name $options $args]
        try {
            attempt 0 "ts_need_adapter\n[list apply [list {} $body $space]]"
            if {[dict get $suite passes]} { attempt 0 ts_need_adapter }
            expr {[dict get $suite failures] ? [dict get $suite code] : [dict get $suite passes] ? 0 : -1}
        } finally {
            set suite $outer
        }
    }

    # Whether NUMBER is in RANGES, such as "3", "1-100" or "1,4-6".
    proc is_among {number ranges} {
        foreach range [split $ranges ,] {
            if {![regexp {^(\d+)(?:-(\d+))?$} $range - first last]} { error "bad cases \"$ranges\"" }
            if {$number >= [scan $first %d] && $number <= [scan [expr {$last eq {} ? $first : $last}] %d]} { return 1 }
        }
        return 0
    }
}

# Defines a test suite as the command NAME, with its help text. OPTIONS lists each option and the name of its value, or
# an empty name if it takes none. The option "--" stands for arguments that aren't options. BODY runs as a procedure in
# the namespace of the caller.
proc ts_suite {name options purpose body} {
    interp alias {} ::$name {} ::_ts::run $name $options [uplevel 1 { namespace current }] $body
    set answers "Returns 0 if the test passed, -1 if it was skipped, or 1 if it failed."
    add_help $name "$purpose\n\nUsage: [::_ts::usage $name $options]\n$answers\n"
}

proc ts_arg_exists {option} { dict exists $::_ts::suite options $option }
proc ts_arg_value {option {absent {}}} {
    if {[ts_arg_exists $option]} { return [dict get $::_ts::suite options $option] }
    return $absent
}
proc ts_words {} { dict get $::_ts::suite words }

# Runs SCRIPT as case NUMBER of the suite, unless the option "-case" excludes this number. If SCRIPT fails or is
# skipped, the suite goes on.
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

# Skips the test in no-PCI mode. Call this in a suite that must know the chip, sends requests to the firmware, or shares
# the host's memory with the adapter.
proc ts_need_pci {} { if {$::sys(NO_PCI)} { ts_skip "this test works only over PCI" } }

# Fails if no device can be used over PCI, and says why.
proc ts_need_device {} { if {$::current(DRV_STATE) in {NONE UNLOADED}} { error [ts_obstacle] } }

# Ends the suite or its case with a failure. The suite then returns CODE instead of 1, so that the caller can tell this
# failure from others.
proc ts_give_up {code reason} {
    dict set ::_ts::suite code $code
    error $reason
}

proc ts_log_pass {} {
    dict incr ::_ts::suite passes
    return
}

# Counts a failure. Only the first few are printed, because every check fails if the board doesn't respond.
proc ts_log_failure {text} {
    dict incr ::_ts::suite failures
    if {[dict get $::_ts::suite failures] <= $::_ts::most_failures_told} {
        ts_remark [dict get $::_ts::suite case]$text
    }
    return
}

# Evaluates the expression CONDITION and counts it as passed or failed. TEXT is the message for a failure. Returns
# whether CONDITION is true.
proc ts_check {condition text} {
    set holds [uplevel 1 [list expr "!!($condition)"]]
    if {$holds} { ts_log_pass } else { ts_log_failure $text }
    return $holds
}

# Defines the procedure NAME, with a help text that lists its arguments.
proc ts_command {name arguments purpose body} {
    proc ::$name $arguments $body
    set words [lmap argument $arguments {
        set word [lindex $argument 0]
        expr {$word eq "args" ? "\[...\]" : [llength $argument] > 1 ? "\[<$word>\]" : "<$word>"}
    }]
    add_help $name "$purpose\n\nUsage: [join [list $name {*}$words]]\n"
}

ts_command timestamp {} "Return the date and the time, as two columns of a log" {
    join [clock format [clock seconds] -format {%Y-%m-%d %H:%M:%S}] $::current(TS_DELIM)
}

# Opens the file PATH. Plain `open` would run a program if PATH began with "|".
proc ts_open {path access} { open [file join . $path] $access }

# Runs SCRIPT once for each physical function, while that function is selected.
proc ts_on_each_device {script} {
    if {$::current(TOTAL_DEV) eq "NONE"} { error [ts_obstacle] }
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

# Runs the script UNDO on the selected device when the tool ends. Commands use this to undo what would disturb the next
# run, because the adapter stays switched on. WHAT is a name for what is changed. If the same thing is changed again,
# only the first UNDO counts, because it leads back to the state before all changes. If a virtual function is selected,
# UNDO runs on its device, because the virtual function no longer exists at the end.
proc ts_at_end {undo {what {}}} {
    set device [lindex [split $::current(DEV) .] 0]
    set change [list $device [expr {$what eq {} ? $undo : $what}]]
    if {![dict exists $::_ts::at_end $change]} { dict set ::_ts::at_end $change $undo }
    return
}

# The tool calls this when it ends, also after Ctrl-C, and before the operator swaps the board. What was done last is
# undone first.
proc _ts::end {} {
    variable at_end
    foreach {undo change} [lreverse $at_end] {
        lassign $change device what
        # Without PCI, there is only device 0, which is always selected.
        if {[catch { if {$device ne $::current(DEV)} { device $device -no_display } }]} continue
        # If the adapter is gone, there is nothing to undo on it. But the speed of its link is set in the bridge above
        # it, and would also hold for the next board in this slot.
        if {$what ne "link" && [catch ts_need_adapter]} continue
        if {[catch { uplevel #0 $undo } reason]} { puts "Device $device isn't as before: $reason" }
    }
    set at_end {}
}

# Convert a 64-bit address from and to a list of its low and its high half. `hmem` and the requests to the firmware use
# such lists.
proc ts_whole {halves} { expr {[lindex $halves 0] | [lindex $halves 1] << 32} }
proc ts_halves {address} { list [expr {$address & 0xffffffff}] [expr {$address >> 32}] }

# Runs SCRIPT with a buffer of host memory that the adapter can reach. The variable NAME has its address. If a request
# in SCRIPT has timed out, the buffer is never freed, because the firmware may still write to it.
proc ts_with_buffer {name bytes script} {
    upvar 1 $name address
    set address [ts_whole [hmem palloc $bytes script]]
    set code [catch { uplevel 1 $script } result options]
    if {$code != 1 || [dict get $options -errorcode] ne "TS SILENT"} { hmem free $address }
    return -options $options $result
}

# Returns COUNT 32-bit words of the host's memory.
proc ts_host_words {address count} {
    set words {}
    for {set word 0} {$word < $count} {incr word} {
        lappend words [hmem read [ts_element $address $word]]
    }
    return $words
}

# Returns the values of COUNT 32-bit registers, from ADDRESS on.
proc ts_register_words {address count} {
    set words {}
    for {set word 0} {$word < $count} {incr word} { lappend words [reg read [ts_element $address $word]] }
    return $words
}

# Returns COUNT 32-bit words of the memory of the firmware's processor. The firmware reads them for the tool. If it
# refuses to, the test is skipped.
proc ts_firmware_words {address count} {
    try {
        ts_with_buffer buffer [expr {4 * $count}] {
            test_hwrm_dbg_read_direct -quiet -host_dest_addr $buffer -read_addr $address -read_len32 $count
            ts_host_words $buffer $count
        }
    } trap {TS REFUSED} {} {
        ts_skip "the firmware doesn't allow the tool to read its memory"
    }
}

# Returns the numbers of the selected chip's ports.
proc ts_ports {} {
    ts_need_device
    ts_need_adapter
    if {$::current(PORT_MAX) == 0} { error "Refused: this board's order of the ports is unknown" }
    lrange {0 1 2 3} 0 $::current(PORT_MAX)-1
}

# Returns WORD as a number from 0 to MOST. WHAT is its name in the error message.
proc ts_number {what word {most 0xffffffff}} {
    if {[string is entier -strict $word] && $word >= 0 && $word <= $most} { return [expr {$word}] }
    error "bad $what \"$word\": should be a number from 0 to $most"
}

# Returns the value of WORD in the dictionary CHOICES. WHAT is its name in the error message.
proc ts_choice {what word choices} {
    if {[dict exists $choices $word]} { return [dict get $choices $word] }
    error "bad $what \"$word\": should be one of [join [dict keys $choices] {, }]"
}

# Returns the address of entry INDEX in a table of 32-bit registers.
proc ts_element {table index} { expr {$table + 4 * $index} }

# Fails if the adapter doesn't respond. If an adapter has left the PCI bus, reads return all ones and writes seem to
# work. So this must be checked before a test may pass. No chip has all ones in its release register. If there is an
# adapter, but no device is selected, the test is skipped, because the adapter may be good.
proc ts_need_adapter {} {
    if {$::current(DEV) eq "0" && !$::sys(NO_PCI)} {
        if {[device -l] eq {}} { error [ts_obstacle] }
        ts_skip [ts_obstacle]
    }
    if {[reg read $::GRC(emulation_release_id)] == 0xffffffff} { error "the adapter doesn't answer" }
}

# Writes a register like `reg write`, but fails if the adapter doesn't respond.
proc ts_write {address value} {
    reg write $address $value
    ts_need_adapter
}

# Writes a register like ts_write, but only until the tool ends. Then the register gets its old value back.
proc ts_change {address value} {
    ts_at_end [list reg write $address [reg read $address]] $address
    ts_write $address $value
}

# Waits up to MS milliseconds until the bits MASK of a register have the value WANTED, and returns the register's value.
# It reads the register every STEP milliseconds. COMPLAINT is the error message for a time-out.
proc ts_await {address mask wanted complaint {ms 50} {step 1}} {
    set end [expr {[clock milliseconds] + $ms}]
    while {1} {
        # The end of the wait is decided before the register is read, because a busy host may pause between the two.
        set last [expr {[clock milliseconds] >= $end}]
        set value [reg read $address]
        if {$value == 0xffffffff} ts_need_adapter
        if {($value & $mask) == $wanted} { return $value }
        if {$last} { error $complaint }
        delay_msec $step
    }
}

# Reads a timer of the chip. Returns its count, and the host's time in microseconds before and after the read, because a
# busy host may pause in between.
proc ts_timer {address} {
    set before [clock microseconds]
    list [reg read $address] $before [clock microseconds]
}

# Compares what a timer has counted between two results of ts_timer with the host's clock. Returns the number of steps
# that the timer has counted, the largest number that is right by the host's clock, and whether the two clocks agree, to
# 1 %. STEP is the length of the timer's step in microseconds.
proc ts_compare_timer {earlier later {step 1}} {
    lassign $earlier start start_from start_to
    lassign $later end end_from end_to
    set counted [expr {($end - $start) & 0xffffffff}]
    set least [expr {double($end_from - $start_to) / $step}]
    set most [expr {double($end_to - $start_from) / $step}]
    list $counted [expr {round($most)}] [expr {$counted >= 0.99 * $least - 1 && $counted <= 1.01 * $most + 1}]
}
