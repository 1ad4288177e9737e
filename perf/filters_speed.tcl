# What the options of the classification engine cost, and a thousand direct loads of a partition with action records.
#   echo 'source filters_speed.tcl' | tdwxsh
proc cpu_ms {} {
    set file [open /proc/self/schedstat]
    try { expr {[lindex [read $file] 0] / 1e6} } finally { close $file }
}

proc measure {rounds script} {
    set start [cpu_ms]
    time $script $rounds
    puts [format "%8.4f ms  %s" [expr {([cpu_ms] - $start) / $rounds}] $script]
}

proc load_all {} {
    lmdev set_dev_mode npar
    foreach side {rx tx} { lmdev set_act_rec $side enable }
    driver load
}

measure 1000 {load_all; driver unload}
load_all
foreach script {
    {lmdev set_act_rec rx fmt_full 40 {vnic 1} {mirror 3} {spif_en 1}}
    {lmdev set_l2_filter rx 9 {mac 2:0:0:0:0:1} {ovid 5}}
    {lmdev set_veb_filter 9 {mac 2:0:0:0:0:1} {dst_bmp 1}}
    {lmdev build_key rx EM 0 0 {l2_dst 2:0:0:0:0:1}; lmdev build_key rx TCAM 0 0 {l4_src 1}; lmdev set_l2_filter rx 9 null}
    {lmdev set_cfa_nat tx ipv6 1:2:3:4:5:6:7:8 80 1}
} { measure 20000 $script }
driver unload
