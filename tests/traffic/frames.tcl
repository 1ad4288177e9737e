# Procedures that the tests of frames share.
proc spec {args} {
    set spec [l2spec gen]
    if {[llength $args]} { l2spec update $spec $args }
    return $spec
}

proc packet {args} { lindex [l2pkt gen [spec {*}$args]] 0 }

# Returns the frame of a packet in hexadecimal.
proc bytes {packet {from 0} {count 65535}} {
    set text ""
    for {set i $from} {$i < min($from + $count, [l2pkt length $packet])} {incr i} {
        append text [string range [l2pkt index $packet $i] 2 end]
    }
    return $text
}

proc dumped {packet args} { lmap name $args { string trim [dict get [l2pkt dump $packet] $name] } }

# Returns one field of each packet that a spec describes.
proc each {name args} { lmap packet [l2pkt gen [spec {*}$args]] { lindex [dumped $packet $name] 0 } }

# Returns what SCRIPT prints if it fails, or "ok" if it doesn't fail.
proc complaint {script} {
    set shown [printed { set failed [catch { uplevel 1 $script }] }]
    expr {$failed ? [string trim $shown] : "ok"}
}

# Returns what SCRIPT prints under `output inform`, without the addresses.
proc informed {script} {
    output inform
    try { set shown [printed { uplevel 1 $script }] } finally { output fatal }
    regsub -all {0x[0-9a-f]{6,}} [string trim $shown] ADDRESS
}

proc spoil {packet index} { l2pkt modify $packet [list [list $index [expr {[l2pkt index $packet $index] ^ 0x10}]]] }
