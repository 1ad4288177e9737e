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

# Runs SCRIPT with other values in these registers of the host.
proc with_registers {changes script} {
    set before {}
    foreach {address value} $changes {
        set before [list $address [reg read $address] {*}$before]
        reg write $address $value -no_echo
    }
    try { uplevel 1 $script } finally { foreach {address value} $before { reg write $address $value -no_echo } }
}

# What `cdbg oob WORDS` prints under the title that begins with NAME.
proc section {name args} {
    regexp "\\\[ $name:\[^\n]*\\*\n(.*)" [printed { cdbg oob {*}$args }] - rest
    regsub {\*+\[ .*} $rest {}
}

# What `cdbg hwdiag` prints beside the lines that every run has.
proc diagnosis {} {
    set usual {^(test GRC|No grc timeout|[TR]x: \d+ of max|Based on mbuf_leak).*\n}
    string trimright [regsub -all -line $usual [printed { cdbg hwdiag }] {}] \n
}
