namespace eval _cfa_ar {
    # The TCAM entries that the tests overwrite. They are behind those of the driver, and before the defaults of the
    # ports.
    variable low 5 high 6
    # The profile of the keys that the tests add. These keys stay in the chip. Other keys have profile 0 or a low
    # number.
    variable profile 62

    # Runs SCRIPT with looped frames. The tool loads the driver with FEATURES and without the firmware, because the
    # firmware would use the engines itself.
    proc looped {features script} {
        if {[ts_arg_value -lb XMAC] ne "XMAC"} { error "bad loopback \"[ts_arg_value -lb]\": must be XMAC" }
        ::_l2utils::need_idle_driver
        if {$::current(FUNC) != 0} { ts_skip "select the board's first function, because only it can test the engines" }

        try {
            foreach feature $features { lmdev {*}$feature enable }
            ::_l2utils::with_driver off XMAC_LB {
                # The firmware may have left the MAC's loopback on after an earlier test. Then this check can't see
                # whether the tool can switch it on.
                set mac_looped 4
                if {!([lindex [xlmac read 0] 1] & $mac_looped)} { error "the port's MAC can't be set to loopback" }
                eval $script
            }
        } finally {
            foreach feature $features { lmdev {*}$feature disable }
        }
    }

    # The tests use other addresses than the examples of the pages, because the filter of an example stays in the chip.
    proc address {station} { return 2:0:0:0:5a:$station }

    # Sends FRAME and returns how many frames come back. FRAME is the last byte of the receiver's address and, if the
    # frame has VLAN tags, the id of the outer tag. There are always two tags, because a chip may treat a single tag as
    # the inner or as the outer one.
    proc comes_back {frame} {
        lassign $frame station tag
        set bytes [list 2 0 0 0 0x5a $station 2 0 0 0 0x5a 9]
        if {$tag ne {}} { lappend bytes 0x81 0 0 $tag 0x81 0 0 3 }
        lappend bytes 0x88 0xb5 ;# the EtherType for local experiments
        llength [::_l2utils::loop [list [gen_raw_pkt $bytes]]]
    }

    # Checks what happens to frames. FATES lists each frame and then "passes" or "drops".
    proc expect {fates} {
        foreach {frame fate} $fates {
            lassign $frame station tag
            set which "a frame to [address $station][expr {$tag eq {} ? "" : " with the tag $tag"}]"
            set count [comes_back $frame]
            ts_check {$count == ($fate eq "passes")} "$which [expr {$count ? "isn't dropped" : "doesn't come back"}]"
        }
    }

    # Runs SCRIPT, and then switches off the filters that it has set. Filters stay when the driver is unloaded, and
    # can't be deleted. So they are changed to match a source that no frame comes from (svif 255).
    proc with_filters {side script} {
        variable low
        variable high
        ts_finally { uplevel 1 $script } {
            foreach entry [list $low $high] { lmdev set_l2_filter $side $entry {svif 255} }
        }
    }

    # Sets a filter and its action record. The record is written first, because a filter uses the record that was
    # written last.
    proc filter {side entry format drop rules} {
        lmdev set_act_rec $side $format $entry [list drop $drop]
        lmdev set_l2_filter $side $entry {*}$rules
    }

    proc action_record_cases {} {
        variable low
        set number 999
        foreach side {rx tx} {
            foreach format {fmt_0 fmt_3 fmt_4 fmt_full} {
                ts_case [incr number] "$side $format" {
                    with_filters $side {
                        filter $side $low $format 1 [list "mac [address 7]"]
                        expect {7 drops  6 passes}
                        lmdev set_act_rec $side $format $low {drop 0}
                        expect {7 passes}
                    }
                }
            }
        }
    }

    proc tcam_cases {} {
        variable low
        variable high
        set station "mac [address 7]"
        foreach side {rx tx} {
            foreach {title rules fates} [list \
                address          [list $station]             {7 drops  {7 3} drops  6 passes  3 passes} \
                tag              {{ovid 3} {num_tag 2}}      {{7 3} drops  {6 3} drops  {7 2} passes  7 passes} \
                {number of tags} [list $station {num_tag 0}] {7 drops  {7 3} passes} \
            ] {
                ts_case [incr number] "$side $title" {
                    with_filters $side {
                        filter $side $low fmt_0 1 $rules
                        expect $fates
                    }
                }
            }
            ts_case [incr number] "$side order" {
                with_filters $side {
                    filter $side $high fmt_0 1 [list $station]
                    filter $side $low fmt_0 0 [list $station {ovid 3}]
                    expect {{7 3} passes  {7 2} drops}
                }
            }
        }
    }

    # At the end the entry is set to the port to which its frames are sent without it, too.
    proc bridge_cases {} {
        variable low
        set station "mac [address 7]"
        foreach {number title rules fates} [list \
            1 address [list $station]          {7 drops  6 passes} \
            2 tag     [list $station {ovid 3}] {{7 3} drops  {7 2} passes  {6 3} passes} \
        ] {
            ts_case $number $title {
                ts_finally {
                    lmdev set_veb_filter $low {*}$rules {dst_bmp 0}
                    expect $fates
                } {
                    lmdev set_veb_filter $low {*}$rules [list dst_bmp [expr {1 << $::current(PORT_ID)}]]
                }
                expect [list [lindex $fates 0] passes]
            }
        }
    }

    # Runs SCRIPT with tables in host memory for the keys of both directions. The driver reserves this memory when it is
    # loaded.
    proc with_host_tables {script} {
        ::_l2utils::need_idle_driver
        try {
            foreach side {rx tx} { lmdev set_eem_filter $side enable 0 }
            looped {{set_act_rec rx} {set_act_rec tx}} $script
        } finally {
            foreach side {rx tx} { lmdev set_eem_filter $side disable 0 }
        }
    }

    # Adds a key that matches frames to one TCP port, and checks that it is found. Frames that match no key are dropped.
    # When the key's action record says "drop", the frames to this port must be dropped, too.
    proc key_leads_to {side kind type port format marks} {
        variable low
        variable profile
        set version [expr {$kind eq "TCAM" && $type == 7 ? "ipv6" : "ip"}]
        # Each word of an exact key's record then contains a part of the key.
        set fields [expr {$kind eq "EM" ? [list "l2_dst [address 7]" {l3_src 10.0.0.1} {l3_dst 10.0.0.2}] : {}}]
        with_filters $side {
            foreach {drop fate} {0 passes 1 drops} {
                lmdev set_act_rec $side $format $low [list drop $drop] {*}$marks
                lmdev set_profile $side $profile 0 0 0
                lmdev build_key $side $kind $type 0 {*}$fields [list l4_dst $port]
                lmdev set_l2_filter $side $low "mac [address 7]"
                foreach {to wanted} [list $port $fate [expr {$port + 1}] drops] {
                    set frame [gen_pkt macDA 02:00:00:00:5a:07 l3Type $version ipSA 10.0.0.1 ipDA 10.0.0.2 tcpDP $to]
                    set count [llength [::_l2utils::loop $frame]]
                    ts_check {$count == ($wanted eq "passes")} \
                        "a frame to port $to [expr {$count ? "isn't dropped" : "doesn't come back"}]"
                }
            }
        }
    }

    # The wildcard keys take one, two and four slices of the TCAM.
    proc lookup_cases {} {
        foreach side {rx tx} {
            foreach {title kind type} {
                {exact key} EM 4  {short wildcard key} TCAM 3  {wildcard key} TCAM 0  {long wildcard key} TCAM 7
            } {
                ts_case [incr number] "$side $title" { key_leads_to $side $kind $type 80 fmt_0 {} }
            }
        }
    }

    # The engine searches the host's table last. So these tests use another TCP port than the keys that are still in the
    # chip.
    proc host_key_cases {} {
        foreach side {rx tx} { ts_case [incr number] $side { key_leads_to $side EM 4 443 fmt_full {{eem_en 1}} } }
    }

    # Checks multicast groups. The first row of a group has six members, and each other row has eight. Every second
    # member drops its copy of the frame. If a word of a row is lost, its members become record 0, and the number of
    # copies is wrong, whether record 0 drops frames or not.
    proc group_cases {side} {
        variable low
        foreach {title members} {{one row} 6  {two rows} 14  {three rows} 22} {
            ts_case [incr number] "$side $title" {
                with_filters $side {
                    for {set member $members} {$member > 0} {} {
                        incr member -1
                        lmdev set_act_rec $side fmt_0 [expr {100 + $member}] [list drop [expr {$member % 2}]]
                    }
                    lmdev set_act_rec $side fmt_mg 0 [list mc_cnt $members]
                    lmdev set_l2_filter $side $low "mac [address 7]"
                    set frame [gen_pkt macDA 02:00:00:00:5a:07]
                    l2pkt send $frame
                    set wanted [expr {$members / 2}]
                    set count [llength [::_l2utils::await [expr {$wanted + 1}] [::_l2utils::marks_of $frame]]]
                    ts_check {$count == $wanted} "$count copies came back, not $wanted"
                }
            }
        }
    }

    # Returns the bytes and the packets that the counters of FLOW have for one side.
    proc counts {side flow} {
        lassign [lindex [stats get_s $flow] 0] - tx_bytes tx_packets rx_bytes rx_packets
        list [set ${side}_bytes] [set ${side}_packets]
    }

    # Sends FRAMES, and returns how much the counters of FLOW have grown. The adapter has a second to update them.
    proc growth {side flow frames} {
        set before [counts $side $flow]
        l2pkt_loop $frames
        for {set ms 0} {$ms < 1000} {incr ms} {
            delay_msec 1
            driver poll
            if {[lindex [counts $side $flow] 1] >= [lindex $before 1] + [llength $frames]} break
        }
        lmap old $before new [counts $side $flow] { expr {$new - $old} }
    }

    # Tests the first and the last counter. It isn't known whether the bytes include the CRC, so both results are
    # accepted.
    proc counter_cases {} {
        variable low
        foreach side {rx tx} {
            ts_case [incr number] $side {
                with_filters $side {
                    foreach flow {1 1023} {
                        lmdev set_act_rec $side fmt_full $low [list ctr_ptr $flow]
                        lmdev set_l2_filter $side $low "mac [address 7]"
                        set frames [gen_pkt macDA 02:00:00:00:5a:07 pktCnt 5]
                        set size [l2pkt length [lindex $frames 0]]
                        lassign [growth $side $flow $frames] bytes packets
                        ts_check {$packets == 5} "flow $flow has $packets of 5 frames"
                        ts_check {$bytes in [list [expr {5 * $size}] [expr {5 * ($size + 4)}]]} \
                            "flow $flow has $bytes bytes, not [expr {5 * $size}]"
                    }
                }
            }
        }
    }

    # Returns the address of the register that has the aging mark of a record, and the mark's bit in it.
    proc mark_of {side format entry} {
        lassign [dict get {fmt_0 {0 16} fmt_3 {3 32} fmt_4 {4 64} fmt_full {7 128}} $format] number bits
        set engine [expr {$side eq "tx" ? 0x2000000 : 0x1000000}]
        for {set region 0} {$region < 4} {incr region} {
            set control [reg read [ts_element [expr {$engine + 0x608}] $region]]
            if {($control >> 19 & 7) != $number || ($control >> 16 & 7) == 0} continue

            set bit [expr {($entry + 1) * $bits - ($format eq "fmt_full" ? 2 : 1)}]
            return [list [expr {$engine + 0xc0000 + 8 * ($control & 0xffff) + $bit / 32 * 4}] [expr {1 << $bit % 32}]]
        }
        error "the engine has no records of $format"
    }

    proc aging_cases {} {
        variable low
        foreach side {rx tx} {
            foreach format {fmt_0 fmt_3 fmt_4 fmt_full} {
                ts_case [incr number] "$side $format" {
                    with_filters $side {
                        filter $side $low $format 0 [list "mac [address 7]"]
                        lassign [mark_of $side $format $low] register mark
                        foreach {station marked} {6 0  7 1  6 0} {
                            lmdev set_act_rec $side $format $low {drop 0} ;# writing the record clears its mark
                            comes_back $station
                            ts_check {([reg read $register] & $mark) == $marked * $mark} \
                                "a frame to [address $station] [expr {$marked ? "doesn't mark" : "marks"}] the record"
                        }
                    }
                }
            }
        }
    }
}
