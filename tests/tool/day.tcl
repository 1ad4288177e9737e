# Follows one board for a day: the production tool programs and tests it, and then an engineer examines it in the bench
# shell. What one command has written, all other commands must show. Each step starts a program again in the same
# folder, so the board keeps its NVRAM. The test file of each board sets these variables first:
#   board   the name of the board, as in TDWX_BOARD
#   cpu     the command for the processor of its firmware
#   ports   the number of its ports
#   roads   the values of `lmdev hwrm` with which the board has a link and can send frames: on, off or both
source [file join [file dirname [info script]] .. production support.tcl]
new_bench

set addresses [lrange {00:11:22:33:44:55 00:11:22:33:44:56} 0 $ports-1]
set bare [string map {: {}} $addresses]
set programming [list -fnvm_pkginstall fw/$board.pkg -mac [lindex $addresses 0] -autom -sn SERIAL.TXT -vpd -none]

proc at_the_bench {script} { start tdwxsh $::board $script {} }
proc over_the_uart {script} { start tdwxmt $::board $script -no_pci }

# Searches the output of the last program for PATTERN. For each match, returns the part that is in brackets.
proc shown {pattern} { lmap {- part} [regexp -all -inline -line $pattern $::output] { set part } }

test a_wrong_file_fails {} -body {
    lmap file {SERIAL.TXT fw/quad.pkg} { produce [list -fnvm_pkginstall $file -none] $board }
} -result {{56 FAIL 56} {56 FAIL 56}}

test a_board_that_is_pulled_or_loses_power_while_it_is_written_fails {} -body {
    lmap fault {removed=1000 power=30000} { produce $programming "$board $fault" }
} -result {{56 FAIL 56} {56 FAIL 56}}

test the_next_run_mends_the_board {} -body {
    list [produce $programming $board] [shown {^MAC\d = (\w+)}]
} -result [list {0 PASS} $bare]

if {"off" in $roads} {
    # Only the first port is tested. The second port has the same tests, so it would only double the time.
    test the_default_tests_pass {} -body {
        list [produce {-dev 1} $board] [lsort -unique [shown {^ +([A-H])\d\d\..*: passed}]]
    } -result {{0 PASS} {A B C D E G H}}

    test the_default_tests_find_a_board_that_spoils_frames {} -body {
        produce {-t AB} "$board spoil=40"
    } -result {38 FAIL 38}
} else {
    test a_run_without_default_tests_says_so {} -body {
        list [produce {} $board] [said "No test ran"]
    } -result {{0 PASS} 1}
}

test a_round_of_short_tests_goes_from_board_to_board {} -body {
    list [produce -sysop $board \nexit\n] [llength [shown {(Crystal) Test\.+: passed}]]
} -result [list {0 PASS PASS} [expr {2 * $ports}]]

test the_short_tests_find_a_bad_board {} -body {
    produce {-sysop -no_swap} "$board crystal=900"
} -result {255 FAIL 446}

# The error code isn't checked: on each chip, another test is running when the board is pulled.
test a_board_that_is_pulled_among_the_short_tests_fails {} -body {
    lassign [produce {-sysop -no_swap} "$board removed=2500"] status verdict
    list [expr {$status != 0}] $verdict [said ": passed"]
} -result {1 FAIL 1}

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

test the_uart_shows_the_trace_and_the_health {} -body {
    over_the_uart "$cpu trace; $cpu hwrm 2; cdbg hwdiag\ndriver load"
    list [shown {firmware starts on (\w+)}] [said "HWRM log enabled"] [said "No obvious failures"] \
        [said {"driver" command is disabled}]
} -result [list $board 1 1 1]

test the_trace_and_the_history_tell_what_was_asked_of_the_firmware {} -body {
    at_the_bench "device $ports; test_hwrm_func_reset; test_hwrm_func_qcaps -fid 0xffff; $cpu trace; $cpu hwrm 4"
    list [shown {function (\d) is reset}] [shown {Request: chnl (\d)}] [shown {Request: .* (HWRM_\w+)}]
} -result [list [expr {$ports - 1}] [lrepeat 2 [expr {$ports - 1}]] {HWRM_FUNC_RESET HWRM_FUNC_QCAPS}]

test a_good_board_is_called_healthy {} -body {
    at_the_bench {puts "failed [catch {cdbg hwdiag}]"}
    list [shown {^failed (.*)}] [said "No obvious failures"]
} -result {0 1}

test a_pulled_board_is_not_called_healthy {} -body {
    start tdwxsh "$board removed=2000" {
        while {[reg read $GRC(chip_num)] != 0xffffffff} {}
        puts "failed [catch {cdbg hwdiag}]"} {}
    list [shown {^failed (.*)}] [shown {^(No obvious failures)}]
} -result {1 {}}

foreach road $roads {
    test the_link_comes_up_only_with_a_cable_with_hwrm_$road {} -body {
        lmap fault {{} unplugged} {
            start tdwxsh "$board $fault" "lmdev hwrm $road; driver load; $cpu decode port 0
                driver unload; puts \"state \$current(DRV_STATE)\"" {}
            concat [shown {LINK\(2:2\):\d (\w+)}] [shown {^state (.*)}]
        }
    } -result {{UP SETUP} {DOWN SETUP}}

    if {$ports < 2} continue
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

test an_installation_leaves_no_dead_driver_behind {} -body {
    at_the_bench {lmdev hwrm on; load_drv XMAC_LB; nvm pkginstall fw/$env(TDWX_BOARD).pkg
        puts "state $current(DRV_STATE)"
        load_drv XMAC_LB; puts "state [llength [l2pkt_loop [gen_pkt pktCnt 3]]]"}
    shown {^state (.*)}
} -result {SETUP 3}

if {"off" in $roads} {
    test a_filter_is_printed_and_obeyed {} -body {
        at_the_bench "lmdev set_act_rec tx enable; load_drv PA_LB
            lmdev set_act_rec tx fmt_0 5 {drop 1}
            lmdev set_l2_filter tx 5 {mac 2:0:0:0:0:7}; cdbg cfaprof
            foreach to {7 6} { puts \"back \[llength \[l2pkt_loop \[list \[gen_raw_pkt \"2 0 0 0 0 \$to\"\]\]\]\]\" }
            cdbg oob"
        list [shown {^ +5 val: .* (0200-\S+)}] [shown {^back (.*)}] [shown {^p0 {4}00\.(\w+)}]
    } -result {0200-0000-0007 {0 1} 00000001}

    test a_frame_that_is_too_long_is_a_discard_of_its_port {} -body {
        at_the_bench {device 2; lmdev set_mtu 576 0; load_drv XMAC_LB; l2pkt_loop [gen_pkt maxPktLen 1518]
            cdbg oob}
        shown {^p\d .* 00\.(\w+) 00\.\w+$}
    } -result {00000000 00000001 00000000}
}
