# These two read and write the firmware's memory, at the addresses that the firmware uses for it.

proc peek {address} { expr {[reg read [expr {$address + 0x3000000}]]} }

proc poke {address args} {
    foreach value $args {
        reg write [expr {$address + 0x3000000}] $value -no_echo
        incr address 4
    }
}

# Runs SCRIPT while these addresses have other values. CHANGES is a list of addresses and values.
proc poked {changes script} {
    foreach {address value} $changes {
        lappend before $address [peek $address]
        poke $address $value
    }
    try { uplevel 1 $script } finally { foreach {address value} $before { poke $address $value } }
}

proc header {} { peek 0x1001fc }
proc pointer {offset} { peek [expr {[header] + $offset}] }

# Returns the fault for `board` that keeps a dword of the scratchpad at this value.
proc stuck {address value} { return stuck=[expr {$address + 0x3000000}]:$value }

# Returns whether SCRIPT fails, and what it prints.
proc outcome {script} {
    set text [printed { set code [catch { uplevel 1 $script }] }]
    list $code $text
}

# Adds a test for each pair {SCRIPT TEXT}. It checks that SCRIPT fails, and prints only TEXT.
proc refusals {name cases} {
    foreach {script text} $cases { test $name $script -body [list outcome $script] -result [list 1 $text\n] }
}

# Runs SCRIPT while these registers have other values. CHANGES is a list of addresses and values.
proc with_registers {changes script} {
    set before {}
    foreach {address value} $changes {
        set before [list $address [reg read $address] {*}$before]
        board set $address $value
    }
    try { uplevel 1 $script } finally { foreach {address value} $before { board set $address $value } }
}

# Returns what `cdbg all ARGS` prints under the title that begins with NAME.
proc section {name args} {
    set option [expr {[string match cfa* $name] ? "all" : "oob"}]
    regexp "\\\[ $name:\[^\n]*\\*\n(.*)" [printed { cdbg $option {*}$args }] - rest
    regsub {\*+\[ .*} $rest {}
}

# Returns an empty string if TEXT has all LINES, in this order.
proc lacks {text lines} {
    set at -1
    foreach line $lines {
        if {[set at [lsearch -exact -start [expr {$at + 1}] [split $text \n] $line]] < 0} { return "no \"$line\" in $text" }
    }
}

# Adds a test: if the registers have these values, the section of `cdbg all` must contain these lines.
proc shows {name registers args} {
    test [lindex $name 0] $registers -body { lacks [with_registers $registers { section {*}$name }] $args } -result {}
}

# Does the same for a section that is an option of `cdbg`.
proc prints {words registers args} {
    test [lindex $words 0] $registers -body { lacks [with_registers $registers { printed { cdbg {*}$words } }] $args } -result {}
}

# Returns what `cdbg hwdiag` prints, without the lines that it always prints.
proc diagnosis {} {
    set usual {^(test GRC|No grc timeout|[TR]x: \d+ of max|Based on mbuf_leak).*\n}
    string trimright [regsub -all -line $usual [printed { cdbg hwdiag }] {}] \n
}
