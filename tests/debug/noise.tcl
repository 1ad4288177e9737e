# People examine the firmware because it has crashed. So every command must come to an end, whatever the firmware's
# memory contains.
source [file dirname [info script]]/support.tcl

# Returns the addresses of the dwords that the firmware has filled: its anchors, pointers, counts and texts.
proc filled_dwords {} {
    foreach {first bytes} {0x1001fc 0x900  0x103000 0x40  0x104000 0x40} {
        for {set at $first} {$at < $first + $bytes} {incr at 4} { if {[peek $at]} { lappend found $at } }
    }
    # Adds the objects to which a pointer leads. The list grows during the loop, so their pointers are followed, too.
    for {set i 0} {$i < [llength $found] && $i < 2000} {incr i} {
        set target [peek [lindex $found $i]]
        if {$target < 0x110000 || $target >= 0x140000 || $target % 4 || [info exists seen($target)]} continue
        set seen($target) 1
        for {set at $target} {$at < $target + 168} {incr at 4} { lappend found $at }
    }
    # Adds the pointers inside the record of the device, and the indexes of its logs.
    set logs [peek [expr {[pointer 16] + 42024}]]
    foreach offset {8992 9224 10888 17416 24660 42024} { lappend found [expr {[pointer 16] + $offset}] }
    foreach offset {160 932 1064} { lappend found [expr {$logs + $offset}] }
    return $found
}

proc one_of {list} { lindex $list [noise [llength $list]] }

proc wild {address} {
    set before [peek $address]
    one_of [list [noise] [noise 300] 0 0xffffffff 0xfffffffc 0x7fffffff 0xdeaddead 0x6e257325 $address \
                [one_of $::filled] [peek [one_of $::filled]] [expr {$before ^ 1 << [noise 32]}] \
                [expr {$before | 0xff << 8 * [noise 4]}]]
}

proc survives {processor} {
    set commands [string map [list CPU $processor] {
        {CPU trace} {CPU trace ape} {CPU trace srt} {CPU reg_trace} {CPU uart show} {CPU uart out crt}
        {CPU hwrm 0} {CPU hwrm hidden} {CPU hwrm filtermsg list} {CPU hwrm vffilter list}
        {CPU decode shmem 12} {CPU decode port 1 2} {CPU decode device 1} {CPU decode vf 3} {CPU decode mhb} {CPU decode stat}
        {mem read 0x100000 300} {mem fill8 0x150001 9 1} {mem -srt read 0x200} {dcache flush all} {dbgcmd shmem}
        {cdbg nulist -v} {cdbg temp} {cdbg temp read} {cdbg mgmtmac stats} {cdbg decode sh} {cdbg decode pf 1} ping_rodod
        {CPU decode pf 0 3} {CPU decode srt 2} {cdbg decode port 1} {cdbg mgmtmac} {cdbg mgmtmac dflag}
        {cdbg temp show hist} {cdbg temp inject on} {cdbg temp inject 40,50} {cdbg temp stats clear}
    }]
    set ::filled [filled_dwords]
    set headers [lrange $::filled 0 79]
    for {set round 0} {$round < 30} {incr round} {
        set changes {}
        for {set n [noise 12]} {$n >= 0} {incr n -1} {
            set address [one_of [expr {$n % 4 ? $::filled : $headers}]]
            dict set changes $address [wild $address]
        }
        poked $changes { foreach command $commands { printed { catch $command } } }
    }
    ping_rodod
}
