# The firmware's memory as the host has it, to damage it for a moment.

proc peek {address} { expr {[reg read [expr {$address + 0x3000000}]]} }

proc poke {address args} {
    foreach value $args {
        reg write [expr {$address + 0x3000000}] $value -no_echo
        incr address 4
    }
}

# Runs SCRIPT with other dwords at these addresses.
proc poked {changes script} {
    foreach {address value} $changes {
        lappend before $address [peek $address]
        poke $address $value
    }
    try { uplevel 1 $script } finally { foreach {address value} $before { poke $address $value } }
}

proc header {} { peek 0x1001fc }
proc pointer {offset} { peek [expr {[header] + $offset}] }

# The fault that keeps a dword of the scratchpad at this value.
proc stuck {address value} { return stuck=[expr {$address + 0x3000000}]:$value }

# Whether SCRIPT fails, and what it prints.
proc outcome {script} {
    set text [printed { set code [catch { uplevel 1 $script }] }]
    list $code $text
}

# A test of each {SCRIPT TEXT}: it fails, and prints just this line.
proc refusals {name cases} {
    foreach {script text} $cases { test $name $script -body [list outcome $script] -result [list 1 $text\n] }
}

# Runs SCRIPT on a chip with other values in these registers.
proc with_registers {changes script} {
    set before {}
    foreach {address value} $changes {
        set before [list $address [reg read $address] {*}$before]
        board set $address $value
    }
    try { uplevel 1 $script } finally { foreach {address value} $before { board set $address $value } }
}

# What `cdbg all WORDS` prints under the title that begins with NAME.
proc section {name args} {
    set option [expr {[string match cfa* $name] ? "all" : "oob"}]
    regexp "\\\[ $name:\[^\n]*\\*\n(.*)" [printed { cdbg $option {*}$args }] - rest
    regsub {\*+\[ .*} $rest {}
}

# Nothing if TEXT has each of LINES, in this order.
proc lacks {text lines} {
    set at -1
    foreach line $lines {
        if {[set at [lsearch -exact -start [expr {$at + 1}] [split $text \n] $line]] < 0} { return "no \"$line\" in $text" }
    }
}

# With REGISTERS poked, the section has these lines.
proc shows {name registers args} {
    test [lindex $name 0] $registers -body { lacks [with_registers $registers { section {*}$name }] $args } -result {}
}

# The same for an option that is a section of its own.
proc prints {words registers args} {
    test [lindex $words 0] $registers -body { lacks [with_registers $registers { printed { cdbg {*}$words } }] $args } -result {}
}

# What `cdbg hwdiag` prints beside the lines that every run has.
proc diagnosis {} {
    set usual {^(test GRC|No grc timeout|[TR]x: \d+ of max|Based on mbuf_leak).*\n}
    string trimright [regsub -all -line $usual [printed { cdbg hwdiag }] {}] \n
}
