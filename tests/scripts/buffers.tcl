# The chip's packet buffers and the queues of its ports. SHARES is what all ports together use of the two memories.

proc words {address count} {
    set words {}
    for {set i 0} {$i < $count} {incr i} { lappend words [expr {[reg read [expr {$address + 4 * $i}]]}] }
    return $words
}

# Returns what loading a driver has set for the queues of all ports.
proc queues {} {
    set priority_maps [list [words 0x210080 32] [words 0x211000 1024] [words 0x214000 32]]
    set pause_maps [list [words 0x216980 40] [words 0x216ac0 8] [words 0x216b00 20]]
    reg write 0x214e24 [expr {8 * $::current(PORT_ID) + 5}]
    set maps [list {*}$priority_maps {*}$pause_maps [words 0x214e28 1]]
    split [printed { dump_tx_cos_info; dump_rx_cos_info }][join $maps \n] \n
}

proc on_each_device {script} {
    for {set number 1} {$number <= $::current(TOTAL_DEV)} {incr number} { device $number; uplevel 1 $script }
}

test bm_init_gives_what_a_load_gives {} -body {
    on_each_device {
        told { driver load }
        set loaded [queues]
        told { driver unload }
        set cos [expr {10 * $::current(PORT_ID) + 5}]
        foreach side {tx rx} { config_cos $side $cos reserved 99 max 99 full 99 full_off 99 pool 3 }
        reg write 0x214e28 0
        reg write [expr {0x210080 + 32 * $::current(PORT_ID)}] 7
        reg write [expr {0x216980 + 4 * $cos}] 0
        set damaged [queues]
        bm_init
        set differences [lmap was $loaded is [queues] { if {$was eq $is} continue; list $was $is }]
        lappend found [expr {$damaged ne $loaded}] $differences
    }
    lsort -unique $found
} -result {{} 1}

test all_ports_share_the_memory {} -body {
    on_each_device { bm_init }
    lmap side {tx rx} {
        set text [printed { set wrong [list [verify_cos_info $side] [verify_shared_mbuf $side]] }]
        expr {$wrong eq "0 0" && [regexp {^\d+ of \d+} $text found] ? $found : $text}
    }
} -result $shares

test more_than_the_memory_has {} -body {
    config_cos tx 1 reserved 6000
    printed { set wrong [verify_shared_mbuf tx] }
    return $wrong
} -cleanup { init_cos_info tx } -result 1
