# Shows the vital product data (VPD) that a host reads through the VPD capability of the PCI function. The command `vpd`
# shows the VPD in the NVRAM.
namespace eval _vpd {
    variable capability 3 ready 0x8000

    proc bytes {offset count} {
        set first [expr {$offset & ~3}]
        set words {}
        for {set at $first} {$at < $offset + $count} {incr at 4} { lappend words [vpd_read $at] }
        string range [binary format i* $words] $offset-$first [expr {$offset - $first + $count - 1}]
    }

    proc printable {bytes} { regsub -all {[^ -~]} [string trimright $bytes \0] . }

    # START is the offset of the first keyword. The checksum covers everything from offset 0 to the checksum itself.
    proc show_keywords {start length} {
        set data [bytes $start $length]
        for {set at 0} {[binary scan $data "@$at a2 cu" name size] == 2} {incr at [expr {3 + $size}]} {
            set value [printable [string range $data $at+3 [expr {$at + 2 + $size}]]]
            if {$name eq "RV"} {
                binary scan [bytes 0 [expr {$start + $at + 4}]] cu* covered
                set value "checksum [expr {[tcl::mathop::+ {*}$covered] % 256 ? "BAD" : "good"}]"
            }
            if {$name eq "RW"} { set value "$size bytes free" }
            puts "[printable $name]: $value"
        }
    }
}

ts_command vpd_read {offset} "Read a 32-bit word of the VPD through the PCI capability" {
    if {[ts_number offset $offset 0x7ffc] % 4} { error "bad offset \"$offset\": should be a multiple of 4" }
    _pcietools::need_function
    set at [find_cap_offset $_vpd::capability]
    if {$at == 0} { error "the function has no VPD capability" }
    pcicfg write [expr {$at + 2}] $offset 2
    for {set ms 0} {$ms < 100} {incr ms} {
        if {[pcicfg read [expr {$at + 2}] 2] & $_vpd::ready} { return [pcicfg read [expr {$at + 4}] 4] }
        delay_msec 1
    }
    error "the function doesn't return its VPD"
}

ts_command vpd_show {} "Show the VPD, read through the PCI capability" {
    for {set at 0} {1} {incr at $length} {
        binary scan [_vpd::bytes $at 3] "cu su" tag length
        incr at 3
        switch [format %02x $tag] {
            82 { puts "Name: [_vpd::printable [_vpd::bytes $at $length]]" }
            90 - 91 { _vpd::show_keywords $at $length }
            78 return
            default { error [format "no VPD resource at offset %d: tag 0x%02x" [expr {$at - 3}] $tag] }
        }
    }
}
