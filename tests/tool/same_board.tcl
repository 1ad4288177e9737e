# Tests that a run of the tool leaves nothing in the board that disturbs the next run. The program same_board runs the
# tool several times, while the board stays switched on.
set program [file dirname [file link fw]]/same_board

# The next run prints what it finds: whether the firmware is halted, the generation of the PCIe link, what controls the
# LED and ring 9, how many of three broadcasts come back, and whether the firmware gets invented temperatures.
set look {
    puts "found: [_hwdbg::is_halted] [_pcietools::link_generation] [disp_led 0] [get_rl_mode 9]"
    lmdev set_veb_filter enable; load_drv XMAC_LB
    puts "found: [llength [l2pkt_loop [gen_pkt pktCnt 3]]]"
    cdbg temp
}

foreach {name commands} {
    a_halted_firmware {
        rodod halt
    }
    changes_of_the_chip {
        force_gen_link 2; force_gen_link 1
        cdbg temp inject on
        set_rl_mode 9 active; set_rl_mode 9 blocked
        device vf_en 2
        lmdev set_act_rec rx enable; lmdev set_veb_filter enable; load_drv XMAC_LB
        lmdev set_act_rec rx fmt_0 41 {drop 1}; lmdev set_l2_filter rx 5 {mac ff:ff:ff:ff:ff:ff}
        lmdev set_veb_filter 1 {mac ff:ff:ff:ff:ff:ff} {dst_bmp 2}
        device 1.1 -no_display; driver load; led_blink 0
    }
    the_training_of_the_link {
        trace add execution delay_msec enter {apply {args { uplevel #0 $::end }}}
        force_gen_link 1
    }
    the_link_of_a_device_that_no_longer_answers {
        force_gen_link 1; pcicfg write 4 0 2
    }
    a_question_about_the_LED {
        proc _led_test::key {seconds} { uplevel #0 $::end }
        led_test_manual
    }
} {
    foreach {how end} {exit exit ctrl_c {exec {kill -INT $$}}} {
        test ${name}_before_$how {} -body {
            set text [exec $program "tdwxsh\nset end {$end}\n$commands\n$end" "tdwxsh\n$look" 2>@1]
            regexp -all -inline -line {^(?:found:| *Host Flags:|Function \d can) .*} $text
        } -result {{found: 0 3 auto off} {found: 3} {  Host Flags: 0x0}}
    }
}

# 0x50 is the request for a ring.
test ctrl_c_during_a_load_leaves_no_ring_in_the_firmware {} -body {
    set env(TDWX_BOARD) "nimbra interrupt request=0x50"
    list [catch { exec $program "tdwxsh\nlmdev hwrm on; driver load; puts alive" 2>@1 } text] \
        [regexp -all -inline -line {^(?:alive|The firmware|Function).*} $text]
} -cleanup { unset env(TDWX_BOARD) } -result {1 {}}
