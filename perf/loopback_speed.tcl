# How many frames of 1,518 bytes are generated, looped back and checked in a second of processor time, and whether
# memory grows with their number.
#   tclsh loopback_speed.tcl FOLDER      the folder of the built programs
set programs [file normalize [lindex $argv 0]]
set folder [exec mktemp -d]
cd $folder
close [open start.tcl w]

set loop {
    proc run {pairs frames} {
        set spec [l2spec gen]
        l2spec update $spec [list pktCnt 100 {*}$pairs]
        for {set good 0} {$good < $frames} {} {
            l2pkt send [l2pkt gen $spec]
            driver poll
            foreach packet [l2pkt receive 100] { incr good [expr {[llength [l2pkt check $spec $packet]] == 0}] }
            if {$good != [incr sent 100]} { exit 1 }
        }
        puts [read [open /proc/self/status]]
    }
    lmdev hwrm on; lmdev set_medium XMAC_LB; driver load
}

# Seconds, and the peak of memory in MiB.
proc cost {pairs frames} {
    set report [exec bash -c "TIMEFORMAT='%3U + %3S'; time $::programs/tdwxsh" << "$::loop\n[list run $pairs $frames]\n" 2>@1]
    regexp {VmHWM:\s*(\d+)} $report -> peak
    list [expr [lindex [split $report \n] end]] [expr {$peak / 1024.0}]
}

set frames 1000000
foreach pairs {{} {l3Type ip} {l3Type ip ipChksumGen hardware tcpChksumGen hardware vlanMode specified vlanTag 0x5}} {
    lassign [cost $pairs 10000] -> small
    lassign [cost $pairs $frames] seconds large
    puts [format "%7.0f frames a second, %.1f MiB after 10,000 and %.1f at the end: {%s}" \
        [expr {$frames / $seconds}] $small $large $pairs]
}
file delete -force $folder
