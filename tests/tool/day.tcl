# One day of a board: the line programs it, the bench looks at it. What one command wrote, every other must show.
# Each step is a new start of a program, in one folder. The board's own file sets `board`, `cpu`, `ports` and `roads`.
source [file join [file dirname [info script]] .. production support.tcl]
new_bench

set addresses [lrange {00:11:22:33:44:55 00:11:22:33:44:56} 0 $ports-1]
set bare [string map {: {}} $addresses]
set programming [list -fnvm_pkginstall fw/$board.pkg -mac [lindex $addresses 0] -autom -sn SERIAL.TXT -vpd -none]

proc at_the_bench {script} { start tdwxsh $::board $script {} }
proc over_the_uart {script} { start tdwxmt $::board $script -no_pci }

# What the last program printed in the brackets of PATTERN, as often as it did.
proc shown {pattern} { lmap {- part} [regexp -all -inline -line $pattern $::output] { set part } }

test a_wrong_file_and_a_pulled_board_fail {} -body {
    list [produce {-fnvm_pkginstall SERIAL.TXT -none} $board] [produce $programming "$board power=30000"]
} -result {{56 FAIL 56} {56 FAIL 56}}

test the_next_run_mends_the_board {} -body {
    list [produce $programming $board] [shown {^MAC\d = (\w+)}]
} -result [list {0 PASS} $bare]

test a_round_of_short_tests_tells_a_good_board_from_a_bad_one {} -body {
    lmap fault {{} crystal=900} { produce -sysop "$board $fault" \n; lindex [shown {^Result = (\w+)}] 0 }
} -result {PASS FAIL}

test the_bench_shows_the_addresses_and_the_serial_number {} -body {
    at_the_bench "cdbg pfmac; puts SN=\[vpd read SN\]
        for {set n 0} {\$n < $ports} {incr n} { device \[expr {\$n + 1}\]; puts cfg=\[nvm cfg 1=\]; $cpu decode pf \$n }"
    list [shown {^\d : .* (\w{12}) }] [shown {^pf \d (00:11\S+)}] [shown {^cfg=(.*)}] \
        [string map {- :} [shown {^permanent_mac_addr.* (\S+)$}]] [shown {^SN=(.*)}]
} -result [list $bare $addresses $addresses $addresses TDW1230001]

test the_bench_shows_the_release_of_the_package {} -body {
    at_the_bench "nvm dir; puts \[vpd show\]; $cpu decode shmem"
    concat [shown {^1 : .* (\S+) +auto}] [shown {PKG_LOG .* (\S+)$}] [string map {{ } {}} [join [shown { CFW .*\)(.*)}]]] \
        [shown {^V0 = FFV(.*)}] [shown {^fw_ver.*: (\S+)}]
} -result [lrepeat 6 1.1.0.0]

test the_uart_shows_the_same_or_says_why_not {} -body {
    over_the_uart "nvm dir; $cpu decode shmem; $cpu decode pf 0; vpd read SN"
    list [shown {^fw_version.*: (\S+)}] [shown {^permanent_mac_addr.* (\S+)$}] [llength [shown { CFW .* (1\. 1)\. 0}]] \
        [said "not the board's VPD item"]
} -result {1.1.0.0 00-11-22-33-44-55 1 1}

foreach road $roads {
    test frames_are_counted_alike_on_both_ports_with_hwrm_$road {} -body {
        at_the_bench "lmdev hwrm $road
            foreach {n count} {2 5 1 7} {
                device \$n; load_drv XMAC_LB
                puts \"back \[llength \[l2pkt_loop \[gen_pkt pktCnt \$count\]\]\] \[is_linkup\]\"
                stats mac \$current(PORT_ID); cdbg hwdiag; driver unload
            }"
        list [shown {^back (.*)}] [lmap pair [shown {frame/packet Counter *:(.*)}] { list {*}$pair }] \
            [llength [shown {^(No obvious failures)}]]
    } -result {{{5 1} {7 1}} {{5 5} {7 7}} 2}
}

if {$roads ne {}} {
    test an_installation_leaves_no_dead_driver_behind {} -body {
        at_the_bench {lmdev hwrm on; load_drv XMAC_LB; nvm pkginstall fw/$env(TDWX_BOARD).pkg
            puts "state $current(DRV_STATE)"
            load_drv XMAC_LB; puts "state [llength [l2pkt_loop [gen_pkt pktCnt 3]]]"}
        shown {^state (.*)}
    } -result {SETUP 3}
}

if {"off" in $roads} {
    # With action records a frame goes where its record says, whatever the medium: the port behind the last turns it back.
    test a_filter_is_printed_and_obeyed {} -body {
        at_the_bench "lmdev set_act_rec tx enable; load_drv PA_LB
            lmdev set_act_rec tx fmt_0 5 {vnic [expr {$board eq "nimbra" ? 4 : 16}]}
            lmdev set_l2_filter tx 5 {mac 2:0:0:0:0:7}; cdbg cfaprof
            foreach to {7 6} { puts \"back \[llength \[l2pkt_loop \[list \[gen_raw_pkt \"2 0 0 0 0 \$to\"\]\]\]\]\" }"
        list [shown {^ +5 val: .* (0200-\S+)}] [shown {^back (.*)}]
    } -result {0200-0000-0007 {1 0}}
}
