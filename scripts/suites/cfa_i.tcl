namespace eval _cfa_ar {
    variable low 5 high 6 ;# the TCAM entries that the tests take: above the driver's, before the ports' defaults

    # The tool sets the chip up itself, with FEATURES: under the firmware the engines aren't its own.
    proc looped {features script} {
        if {[ts_arg_value -lb XMAC] ne "XMAC"} { error "bad loopback \"[ts_arg_value -lb]\": must be XMAC" }
        if {$::current(FUNC) != 0} { ts_skip "the engines are tested through a board's first function" }

        ::_l2utils::need_idle_driver
        try {
            foreach feature $features { lmdev {*}$feature enable }
            ::_l2utils::with_driver off XMAC_LB $script
        } finally {
            foreach feature $features { lmdev {*}$feature disable }
        }
    }

    proc address {station} { return 2:0:0:0:0:$station }

    # FRAME is a station, and the id of its tag if it has one.
    proc comes_back {frame} {
        lassign $frame station tag
        set bytes [list 2 0 0 0 0 $station 2 0 0 0 0 9]
        if {$tag ne {}} { lappend bytes 0x81 0 0 $tag }
        lappend bytes 0x88 0xb5 ;# the type for local experiments
        llength [l2pkt_loop [list [gen_raw_pkt $bytes]]]
    }

    # FATES: a frame, then "passes" or "drops".
    proc expect {fates} {
        foreach {frame fate} $fates {
            lassign $frame station tag
            set which "a frame to [address $station][expr {$tag eq {} ? "" : " with the tag $tag"}]"
            set count [comes_back $frame]
            ts_check {$count == ($fate eq "passes")} "$which [expr {$count ? "isn't dropped" : "doesn't come back"}]"
        }
    }

    # Filters outlast the driver, and none can be deleted: they are turned to an interface that no frame comes from.
    proc with_filters {side script} {
        variable low
        variable high
        try { uplevel 1 $script } finally {
            foreach entry [list $low $high] { lmdev set_l2_filter $side $entry {svif 255} }
        }
    }

    # A filter leads to the record that was written last.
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
                tag              {{ovid 3} {num_tag 1}}      {{7 3} drops  {6 3} drops  {7 2} passes  7 passes} \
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

    # The entry ends with the port that its frames take anyway.
    proc bridge_cases {} {
        variable low
        set station "mac [address 7]"
        foreach {number title rules fates} [list \
            1 address [list $station]          {7 drops  6 passes} \
            2 tag     [list $station {ovid 3}] {{7 3} drops  {7 2} passes  {6 3} passes} \
        ] {
            ts_case $number $title {
                try {
                    lmdev set_veb_filter $low {*}$rules {dst_bmp 0}
                    expect $fates
                } finally {
                    lmdev set_veb_filter $low {*}$rules [list dst_bmp [expr {1 << $::current(PORT_ID)}]]
                }
                expect [list [lindex $fates 0] passes]
            }
        }
    }
}
