# Frames that are sent and received without the firmware. The adapter knows the rings and the filters only from its
# registers.
source [file join [file dirname [info script]] stations.tcl]

foreach {name settings} {
    plain          {}
    again          {}
    page_tables    {lmdev set_bd_depth 1 1 1 1}
    action_records {eval $records}
    without_a_mac  {lmdev set_medium PA_LB}
    records_no_mac {eval $records; lmdev set_medium PA_LB}
    rss            {lmdev set_ring rss 2; lmdev set_rx desc_cnt 1 8}
    rss_in_pieces  {lmdev set_ring rss 2; lmdev set_rx desc_cnt 1 8; lmdev set_plc hds 64}
} {
    test frames_come_back_$name {} -body { looped "$small; $settings" { round_trip pktCnt 20 } } -result 20
}

test an_open_port_returns_nothing {} -body { loaded {} { arrivals [frame 1] } } -result 0

foreach {side layout} {rx fmt_0 rx fmt_3 rx fmt_4 rx fmt_full tx fmt_0 tx fmt_3 tx fmt_4 tx fmt_full} {
    test a_filter_drops_only_its_frames_${side}_$layout {} -body {
        looped "$small; $records" {
            lmdev set_act_rec $side $layout 41 {drop 1}
            lmdev set_l2_filter $side 5 {mac 2:0:0:0:0:7} {ivid 3} {num_tag 1} {svif 4}
            set drop_count [dict get {rx 0x10006ec tx 0x20006ec} $side] ;# which a read clears
            reg read $drop_count
            set dropping [arrivals [frame 7 3] [frame 6 3] [frame 7 2] [frame 7]]
            lmdev set_act_rec $side $layout 41 {drop 0}
            list $dropping [arrivals [frame 7 3]] [reg read $drop_count] [lmdev set_l2_filter $side 5 {svif 255}]
        }
    } -result {{0 1 1 1} 1 0x1 {}}
}

test a_stuck_word_of_the_tcam_shows {} -body {
    looped "$small; $records" {
        lmdev set_act_rec rx fmt_0 1 {drop 1}
        broken stuck=0x1000180:0 { lmdev set_l2_filter rx 5 {mac 2:0:0:0:0:7} } ;# the mask of its last byte
        list [arrivals [frame 7] [frame 6]] [lmdev set_l2_filter rx 5 {svif 255}]
    }
} -result {{0 0} {}}

test the_lowest_entry_wins_and_names_the_vnic {} -body {
    both_loaded "lmdev set_medium XMAC_LB; $records" {
        device 1
        lmdev set_act_rec rx fmt_0 1 {drop 1}
        lmdev set_l2_filter rx 7 {mac 2:0:0:0:0:8}
        lmdev set_act_rec rx fmt_0 2 {vnic 1}
        lmdev set_l2_filter rx 6 {mac 2:0:0:0:0:8} {ivid 3}
        list [spread [frame 8 3]] [spread [frame 8]] [spread [frame 9]] \
            [broken stuck=0x10C0004:0x4000 { spread [frame 8 3] }]
    }
} -result {{0 1} {0 0} {1 0} {0 0}}

foreach {switch result} {enable {{0 1} {1 1} {1 0}} disable {{1 0} {1 0} {1 0}}} {
    test the_bridge_replaces_the_ports_$switch {} -body {
        both_loaded "lmdev set_medium XMAC_LB; lmdev set_veb_filter $switch" {
            lmdev set_veb_filter 1 {mac 2:0:0:0:0:a} {dst_bmp 2}
            lmdev set_veb_filter 2 {mac 2:0:0:0:0:b} {dst_bmp 3}
            lmap byte {10 11 12} { spread [frame $byte] }
        }
    } -result $result
}

test a_partition_gets_the_frames_for_its_address {} -body {
    both_loaded {lmdev set_medium XMAC_LB; lmdev set_dev_mode npar} {
        reg write 0x1000280 0 -no_echo ;# the port's default, which an earlier load has left
        set packet [frame 1]
        l2pkt modify $packet {{0 0x02} {1 0x7D} {2 0x5A} {3 0x10}} ;# as the NVRAM has it for the second function
        list [spread $packet] [spread [frame 1]]
    }
} -result {{0 1} {0 0}}

test a_bare_chip_init_leaves_the_neighbours_frames_alone {} -body {
    looped "$small; $records" {
        told "device 2; $records; driver chip_init; device 1"
        set count [arrivals [packet]]
        told {device 2; driver unload; device 1}
        list $count [arrivals [packet]]
    }
} -result {1 1}

test outer_headers_that_have_no_place_fail_the_send {} -body {
    looped "$small; $records" {
        lmap {places key} {{{encap_idx 3} {sp_idx 1}} 3  {{encap_idx 32}} 3  {{encap_idx 3} {sp_idx 256}} 3  {{sp_idx 1}} 512} {
            lmdev set_act_rec tx fmt_3 10 {spif_en 1} {*}$places
            lmdev build_key tx SP 0 $key {l3_src 10.0.0.1}
            printed { set failed [catch { arrivals [packet l3Type ip tunnel vxlan tunnelHwInsert hardware] } count] }
            expr {$failed ? "failed" : $count}
        }
    }
} -result {1 failed failed failed}

foreach {layout pairs size grown} {
    fmt_3    {l3Type ip tunnel vxlan tunnelL3DP 4789 tunnelID 7}                                      50 50
    fmt_4    {l3Type ip tunnel nge tunnelL3DP 43130 tunnelID 0x123456 tunnelFlag 2 ipChksumGen hardware} 50 50
    fmt_full {l3Type ipv6 tunnel vxlan tunnelL3DP 4789 ipv6Priority 5 vlanMode specified vlanTag 0x5} 70 74
    fmt_3    {l3Type ipv6 tunnell3Type ip tunnel nge tunnelL3DP 43130 ipSA random pktCnt 3}           50 50
} {
    test the_adapter_puts_outer_headers_before_a_frame_$layout {} -body {
        looped "$small; $records" {
            lmdev set_act_rec tx $layout 10 {encap_idx 3} {sp_idx 1} {spif_en 1}
            set pairs [concat $pairs tunnelHwInsert hardware maxPktLen 200]
            set longer [lmap packet [back [l2pkt gen [spec {*}$pairs]]] { expr {[l2pkt length $packet] - 196} }]
            set unseen {}
            for {set place 0} {$place < $size} {incr place} {
                printed { set outcome [broken spoil=$place { round_trip {*}$pairs }] }
                if {[llength $outcome] == 1} { lappend unseen $place }
            }
            list [lsort -unique $longer] [llength [round_trip {*}$pairs]] $unseen
        }
    } -result [list $grown 1 {}]
}

foreach {way settings} {
    interface {lmdev set_act_rec tx fmt_3 10 {encap_idx 3} {sp_idx 1} {spif_en 1}}
    filter    {lmdev set_act_rec tx fmt_3 10 {encap_idx 3}; lmdev set_l2_filter tx 5 {svif 4}}
} {
    test outer_addresses_that_were_drawn_pass_by_$way {} -body {
        looped "$small; $records" {
            eval $settings
            round_trip l3Type ip tunnel vxlan tunnelL3DP 4789 tunnelHwInsert hardware macSA random macDA random pktCnt 3
        }
    } -cleanup { lmdev set_l2_filter tx 5 {svif 255} } -result 3
}

foreach {settings pairs reason} {
    {}                                       {tunnel vxlan} "a tunnel needs a transmit action record"
    {lmdev set_act_rec tx fmt_0 9 {spif_en 1}}  {tunnel vxlan} "a tunnel needs a transmit action record"
    {lmdev set_act_rec tx fmt_3 9 {sp_idx 1}}   {tunnel nge}   "Set its spif_en, or add a filter and leave out sp_idx"
    {lmdev set_act_rec tx fmt_3 9 {spif_en 1}}  {tunnel gre}   "VXLAN and NGE are the only tunnels"
} {
    test a_tunnel_that_cannot_be_inserted_is_refused {} -body {
        looped "$small; $records" {
            eval $settings
            string match "*$reason*" [told { l2pkt post [packet l3Type ip {*}$pairs tunnelHwInsert hardware] }]
        }
    } -result 1
}

# For each description of frames: the rings on which they arrive, if the function has three rings. The row lb comes first,
# because the tables that the rows rss leave in the chip would also spread its frames.
foreach {kind settings faults specs rings} {
    lb  {lmdev set_lb increase 1}              {}                  {{l3Type ip ipSA random pktCnt 60}}            {{0 1 2}}
    rss {lmdev set_rss {} 0 0 0}               {}                  {{l3Type ip ipSA random pktCnt 60} {pktCnt 9}} {{0 1 2} 0}
    rss {lmdev set_rss {} 2 0 0}               {}                  {{l3Type ipv6 tcpSP random pktCnt 60}}         {{0 1 2}}
    cos {lmdev set_cos 0 2 0}                  {}                  {{vlanMode specified vlanQoSVal 1} {vlanMode specified vlanQoSVal 5} {}} {1 2 2}
    cos {lmdev set_cos 0 2 0}                  stuck=0x1420004:0   {{vlanMode specified vlanQoSVal 1}}            0
} {
    foreach {before after} [list $settings {} {} $settings] {
        test frames_are_spread_by_the_drivers_tables_$kind {} -body {
            looped "$small; lmdev set_ring $kind 3; lmdev set_rx desc_cnt 1 32; lmdev set_rx desc_cnt 2 32; $before" {
                eval $after
                lmap pairs $specs {
                    set frames [concat {*}[lmap packet [l2pkt gen [spec {*}$pairs]] {
                        if {$faults eq {}} { back [list $packet] } else { broken $faults { back [list $packet] } }
                    }]]
                    lsort -unique [lmap frame $frames { expr {[l2pkt rx_ring $frame]} }]
                }
            }
        } -result $rings
    }
}

test both_roads_at_once {} -body {
    looped $small {
        device 2
        lmdev hwrm on
        set other [looped $small { round_trip pktCnt 3 }]
        lmdev hwrm off
        device 1
        list $other [round_trip pktCnt 4]
    }
} -result {3 4}
