# What generator and checker take for a frame of 1,518 bytes, from a Tcl loop. In the bench shell:
#   source frames_speed.tcl

# Of this process: the tool's own clock is virtual.
proc cpu_microseconds {} {
    set file [open /proc/self/schedstat]
    try { expr {[lindex [read $file] 0] / 1000.0} } finally { close $file }
}

proc measure {pairs} {
    set spec [l2spec gen]
    l2spec update $spec $pairs
    set frames 0
    set start [cpu_microseconds]
    while {$frames < 300000} {
        foreach packet [l2pkt gen $spec] {
            if {[llength [l2pkt check $spec $packet]]} { error "frame $frames differs" }
            incr frames
        }
    }
    puts [format "%6.2f us  %s" [expr {([cpu_microseconds] - $start) / $frames}] $pairs]
}

measure {pktCnt 100}
measure {pktCnt 1 l3Type ip}
measure {pktCnt 100 l3Type ip}
measure {pktCnt 10000 l3Type ip}
measure {pktCnt 100 l3Type ip tunnel vxlan vlanMode specified}
measure {pktCnt 100 l3Type ip payloadPttn random}
measure {pktCnt 100 l3Type random ipType random encapMode random vlanMode random}
