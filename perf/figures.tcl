# Lists all figures of the tool's speed, each with its limit. perf/run starts this script in a new folder.
#   tclsh figures.tcl PROGRAMS PATTERN   PROGRAMS is the folder with the built programs
source [file dirname [info script]]/measure.tcl
lassign $argv programs pattern
set shell $programs/tdwxsh
set production $programs/tdwxmt
set probe $programs/probe
set root [file normalize [file dirname [info script]]/..]

# Returns how many milliseconds SCRIPT takes in a new bench shell. BEFORE runs first, and isn't timed.
proc command {script {before {}} {board nimbra}} {
    start $::shell $board
    ask $before
    ms [each $script]
}

# Defines loop_frames, which sends 100 frames of 1,518 bytes. The MAC loops them back, and loop_frames checks them.
set looping {
    lmdev hwrm on
    lmdev set_medium XMAC_LB
    driver load
    set spec [l2spec gen]
    l2spec update $spec {pktCnt 100 l3Type ip}
    if {[l2pkt length [lindex [l2pkt gen $spec] 0]] + 4 != 1518} { error "the frames have another length" }
    proc loop_frames {} {
        l2pkt send [l2pkt gen $::spec]
        driver poll
        foreach packet [l2pkt receive 100] { incr good [expr {[llength [l2pkt check $::spec $packet]] == 0}] }
        if {$good != 100} { error "$good of 100 frames came back undamaged" }
    }
}

# Defines program_both, which writes two images to the NVRAM, one after the other, and reads each of them back. The
# images differ in nearly every byte, so the tool can't skip a block because it already has the right content.
set programming {
    proc read_file {path} { set file [open $path rb]; try { read $file } finally { close $file } }
    nvm dump 0.bin
    set images [list [read_file 0.bin] [binary format a* [string repeat other123 [expr {[file size 0.bin] / 8}]]]]
    set file [open 1.bin wb]; puts -nonewline $file [lindex $images 1]; close $file
    proc program_both {} {
        foreach n {1 0} {
            nvm prg 0 $n.bin
            file delete back.bin
            nvm dump back.bin
            if {[read_file back.bin] ne [lindex $::images $n]} { error "image $n didn't come back" }
        }
    }
}

# Returns how many seconds COMMAND takes in a new clone of the last commit. The cache of the compiler isn't used.
proc in_fresh_clone {command} {
    file delete -force clone
    exec git clone -q $::root clone
    expr {[lindex [time { exec env CCACHE_DISABLE=1 clone/$command < /dev/null >& /dev/null }] 0] / 1e6}
}

proc peak_mib {} {
    set file [open /proc/[pid $::questions]/status]
    try { regexp {VmHWM:\s*(\d+)} [read $file] -> kib } finally { close $file }
    expr {$kib / 1024.0}
}

row What Measured Limit {}

figure "start to the prompt and out, every script loaded" < 100 ms { ms [whole_run $::shell] }
figure "time that the simulated firmware adds to a start" < 2 ms {
    start $::probe
    ms [each start_firmware]
}
# This limit is a fiftieth of the time that a whole `reg read` may take, so nobody would notice the difference.
figure "time that the simulated firmware adds to a reg read" < 5 ns {
    start $::probe
    expr {1e6 * ([each read_1000_living] - [each read_1000_lifeless])}
}
figure "scan of 256 PCI functions" < 10 ms {
    start $::probe
    ask plug_256
    ms [each scan_pci]
}
figure "loop of small commands, against tclsh" <= 1 times {
    set loop {nothing; string length $i; format 0x%08x $i}
    lassign [lmap program [list $::shell [info nameofexecutable]] {
        start $program
        ask {proc nothing {} {}}
        each $loop
    }] ours stock
    expr {$ours / $stock}
}

figure "reg read" > 4 million/s { expr {1e-3 / [command {reg read 0x260048}]} }
figure "decode of a register, against snprintf of its text" <= 2 times {
    start $::probe
    expr {[each decode_1000] / [each print_1000]}
}

figure "driver load and unload, by the firmware" < 20 ms { command {driver load; driver unload} {lmdev hwrm on} }
figure "driver load and unload, direct" < 25 ms { command {driver load; driver unload} }
figure "lmdev option, the slowest of the classification engine's" < 0.1 ms {
    start $::shell
    ask {lmdev set_dev_mode npar; lmdev set_act_rec rx enable; lmdev set_act_rec tx enable; driver load}
    ms [tcl::mathfunc::max {*}[lmap script {
        {lmdev set_act_rec rx fmt_full 40 {vnic 1} {mirror 3} {spif_en 1}}
        {lmdev set_l2_filter rx 9 {mac 2:0:0:0:0:1} {ovid 5}}
        {lmdev set_veb_filter 9 {mac 2:0:0:0:0:1} {dst_bmp 1}}
        {lmdev build_key rx EM 0 0 {l2_dst 2:0:0:0:0:1}; lmdev set_l2_filter rx 9 null}
        {lmdev set_cfa_nat tx ipv6 1:2:3:4:5:6:7:8 80 1}
    } { each $script }]]
}
figure "power-up of a port with its microcode, the slowest board" < 20 ms {
    tcl::mathfunc::max {*}[lmap board {nimbra skarrow quillet} { command {lmdev init_pm} {} $board }]
}

figure "frames of 1,518 bytes generated, looped back and checked" >= 200 thousand/s {
    expr {100 / [command loop_frames $::looping]}
}
figure "frame of a burst, sent and counted" < 3 us {
    expr {1e3 * [command { driver poll } { lmdev hwrm on; lmdev set_medium PHY_LB; driver load; blast start 1518 }]}
}
figure "growth of memory from 10,000 frames to 500,000" < 1 MiB {
    start $::shell
    ask $::looping
    ask {time loop_frames 100}
    set before [peak_mib]
    ask {time loop_frames 4900}
    expr {[peak_mib] - $before}
}

figure "whole NVRAM programmed and verified" >= 16 MiB/s {
    set ms [command program_both $::programming]
    expr {2 * [file size 0.bin] / 1048576.0 / $ms * 1000}
}
figure "nvm dir" < 2 ms { command {nvm dir} }

figure "rodod decode device 100" < 20 ms { command {rodod decode device 100} }
figure "mem read of 64 KiB" < 50 ms { command {mem read 0x110000 65536} }
figure "cdbg hwdiag" < 10 ms { command {cdbg hwdiag} }
figure "cdbg all -v" < 300 ms { command {cdbg all -v} }
figure "cdbg all -v over the UART" < 5 s {
    start $::production nimbra -no_pci
    each {cdbg all -v}
}

figure "a board with all default tests" < 8 s { whole_run $::production }

figure "fresh clone: ./run" < 180 s { in_fresh_clone run }
figure "fresh clone: ./test" < 600 s { in_fresh_clone test }

exit [expr {$missed > 0}]
