# Sends frames, and looks them up by the keys that engineers would give for them. Each key is tried with the values of
# the frame, and then once for each of its fields with another value there.
source [file join [file dirname [info script]] stations.tcl]

proc headers {macs tags network} { join [concat $macs [lmap tag $tags { format 8100%04x $tag }] $network] {} }

# Returns a TCP segment in hexadecimal, after the given tags.
proc segment {version tags} {
    set network [dict get {
        4 {0800 45000028 00000000 40060000 0a000001 0a000002}
        6 {86dd 60000000 00140640 20010db8000000010000000000000001 20010db8000000020000000000000002}
    } $version]
    set tcp {03e80050 00000000 00000000 50000000 00000000}
    headers {020000000007 020000000009} $tags [concat $network $tcp]
}

# Returns the frame INNER in a VXLAN tunnel.
proc tunnelled {version tags inner} {
    set network [dict get {
        4 {0800 45000100 00000000 40110000 0a000103 0a000104}
        6 {86dd 60000000 01001140 20010db8000000030000000000000003 20010db8000000040000000000000004}
    } $version]
    set vxlan {07d012b5 00ec0000 08000000 00123400}
    headers {020000000017 020000000019} $tags [concat $network $vxlan $inner]
}

# Whether a frame comes back. It does so only if its key is found.
proc arrives {frame} {
    set packet [gen_raw_pkt [lmap {- byte} [regexp -all -inline {(..)} $frame] { scan $byte %x }]]
    llength [l2pkt_loop [list $packet]]
}

# Makes the L2 context of the frames lead to a key of SIDE. The key leads to a record that lets the frames pass.
proc program {side kind type rules} {
    set ports [expr {$side eq "tx"}] ;# the first function's port, or its VNIC
    lmdev set_act_rec $side fmt_0 7 [list vnic $ports]
    lmdev set_profile $side 35 0 0 0
    lmdev build_key $side $kind $type 8 {*}$rules
    lmdev set_l2_filter $side 5 null
}

# Gives this class of service to the first port and the first transmit ring.
proc set_class {class} {
    set ports 0x14AF1A4
    set ring_header 0x2411000
    reg write $ports $class -no_echo
    reg write $ring_header [expr {[reg read $ring_header] & 0x1FFFFFFF | $class << 29}] -no_echo
}

# Returns other values of the same form. For an IPv6 address both halves are changed, because some keys know the upper
# half only by a number.
proc others {value} {
    set last [expr {[string index $value end] eq "1" ? 2 : 1}]
    lsearch -all -inline -not -exact [list [regsub {.$} $value $last] [string map {:db8: :db9:} $value]] $value
}

# Returns the fields that the lookup ignores: the key finds the frame even if they are wrong. Returns "all" if the key
# doesn't find the frame although all fields are right.
proc ignored {side kind type rules frame} {
    try {
        program $side $kind $type $rules
        if {![arrives $frame]} { return all }

        set ignored {}
        foreach rule $rules {
            lassign $rule name value
            set rest [lsearch -all -inline -not -exact $rules $rule]
            foreach other [others $value] {
                program $side $kind $type [linsert $rest end [list $name $other]]
                if {[arrives $frame]} { lappend ignored $name }
            }
        }
        return $ignored
    } finally {
        retire $side
    }
}

set context {l2_ctxt 5}
set macs {{l2_dst 2:0:0:0:0:7} {l2_src 2:0:0:0:0:9}}
set ports {{l4_src 1000} {l4_dst 80}}
set ipv4 {{l3_src 10.0.0.1} {l3_dst 10.0.0.2}}
set ipv6 {{l3_ip6src 2001:db8:0:1:0:0:0:1} {l3_ip6dst 2001:db8:0:2:0:0:0:2}}
set transport [list {l3_proto 6} {*}$ports]
set tunnel {{tunl_type 15} {tunl_id 0}}

foreach outer {4 6} {
    foreach inner {4 6} { set ipv${inner}_in_ipv$outer [tunnelled $outer {5 4} [segment $inner {3 2}]] }
}
set id {tunl_id 0x1234}
set vxlan [list {tunl_type 0} $id]
set outer_ipv4 {{tl3_src 10.0.1.3} {tl3_dst 10.0.1.4}}
set outer_ipv6 {{tl3_ip6src 2001:db8:0:3:0:0:0:3} {tl3_ip6dst 2001:db8:0:4:0:0:0:4}}
set outer_transport {{tl3_proto 17} {tl4_src 2000} {tl4_dst 4789}}

# The prefix of the second key gets the number 1. The prefix of the frame has this number in the same place.
test a_prefix_without_a_number_is_no_match {} -body {
    looped "$small; $records" {
        lmap kind {EM TCAM} type {5 1} {
            foreach group {3 4} { program rx $kind $type [list [list l3_ip6src 2001:db8:0:$group:0:0:0:1]] }
            arrives [segment 6 {}]
        }
    }
} -cleanup { retire rx } -result {0 0}

foreach {kind type frame rules} [list \
    EM   0  [segment 4 3]     {{svif 4} {l2_dst 2:0:0:0:0:7} {l2_ivid 3} {l2_etype 0x800}} \
    EM   1  [segment 4 {3 2}] [list {svif 4} {*}$macs {l2_ovid 3} {l2_ivid 2} {l2_etype 0x800} {l3_dst 10.0.0.2} {l3_proto 6}] \
    EM   2  [segment 4 {}]    [list $context {*}$ipv4 {l3_proto 6} {l4_dst 80}] \
    EM   3  [segment 4 {}]    [list $context {l2_src 2:0:0:0:0:9} {*}$ipv4 {*}$transport] \
    EM   4  [segment 4 {}]    [list $context {l2_dst 2:0:0:0:0:7} {*}$ipv4 {*}$transport] \
    EM   5  [segment 6 {}]    [list $context {*}$ipv6 {*}$transport] \
    EM   6  [segment 6 {}]    [list $context {*}$macs {*}$ipv6 {*}$transport] \
    EM   7  [segment 6 {}]    [list $context {*}$macs {*}$ipv6 {*}$transport] \
    EM   12 [segment 4 3]     [list $context {l2_dst 2:0:0:0:0:7} {l2_ivid 3} {l2_etype 0x800}] \
    EM   8  $ipv4_in_ipv4     [list $context {*}$vxlan {l2_dst 2:0:0:0:0:7} {l2_ivid 2}] \
    EM   9  $ipv4_in_ipv4     [list $context {*}$vxlan {tunl_flag 0} {tunl_ctxt 0}] \
    EM   10 [segment 4 {}]    [list $context {*}$ipv4 {*}$ports] \
    EM   11 $ipv4_in_ipv4     [list $context {*}$vxlan {l2_src 2:0:0:0:0:9} {l2_ivid 2}] \
    EM   13 $ipv6_in_ipv4     [list $context {tl2_dst 2:0:0:0:0:17} {tl2_ivid 4} {tl2_etype 0x800}] \
    EM   14 $ipv4_in_ipv4     [list $context {tl2_dst 2:0:0:0:0:17} {tl2_ovid 5} {tl2_ivid 4} {*}$vxlan \
                                    {l2_dst 2:0:0:0:0:7} {l2_ovid 3} {l2_ivid 2}] \
    EM   16 $ipv4_in_ipv4     [list $context {*}$outer_ipv4 {*}$ipv4 {*}$transport] \
    EM   17 $ipv6_in_ipv4     [list $context {*}$outer_ipv4 {*}$ipv6 {*}$transport] \
    EM   18 $ipv4_in_ipv6     [list $context {*}$outer_ipv6 {*}$ipv4 {*}$transport] \
    EM   19 $ipv6_in_ipv6     [list $context {*}$outer_ipv6 {*}$ipv6 {*}$transport] \
    EM   20 $ipv4_in_ipv4     [list $context $id {tl2_src 2:0:0:0:0:19} {*}$outer_ipv4 {*}$outer_transport] \
    EM   21 $ipv4_in_ipv4     [list $context $id {l2_src 2:0:0:0:0:9} {*}$ipv4 {*}$transport] \
    EM   22 $ipv4_in_ipv6     [list $context $id {tl2_src 2:0:0:0:0:19} {*}$outer_ipv6 {*}$outer_transport] \
    EM   23 $ipv6_in_ipv4     [list $context $id {l2_src 2:0:0:0:0:9} {*}$ipv6 {*}$transport] \
    EM   24 $ipv4_in_ipv6     [list $context $id {tl2_src 2:0:0:0:0:19} {*}$outer_ipv6 {*}$outer_transport] \
    EM   25 $ipv6_in_ipv4     [list $context $id {l2_src 2:0:0:0:0:9} {*}$ipv6 {*}$transport] \
    TCAM 0  [segment 4 {}]    [list $context {*}$tunnel {*}$ipv4 {*}$transport] \
    TCAM 1  [segment 6 {}]    [list $context {*}$tunnel [lindex $ipv6 0] {*}$transport] \
    TCAM 2  [segment 6 {}]    [list $context {*}$tunnel [lindex $ipv6 1] {*}$transport] \
    TCAM 3  [segment 4 {}]    [list $context {tunl_type 15} [lindex $ipv4 0] {l3_proto 6} {l4_dst 80}] \
    TCAM 4  [segment 4 {}]    [list $context {tunl_type 15} [lindex $ipv4 1] {l3_proto 6} {l4_dst 80}] \
    TCAM 5  [segment 4 {}]    [list $context {tunl_type 15} [lindex $ipv4 0] {l3_proto 6} {l4_src 1000}] \
    TCAM 6  [segment 4 {}]    [list $context {tunl_type 15} [lindex $ipv4 1] {l3_proto 6} {l4_src 1000}] \
    TCAM 7  [segment 6 {}]    [list $context {tunl_type 15} {*}$ipv6 {*}$transport] \
] {
    if {$kind eq "EM" && $type ni {8 10 11 13}} { lappend rules {lcos 5} }
    test every_field_counts_${kind}_$type {} -body {
        looped "$small; $records" {
            set_class 5
            lmap side {rx tx} { ignored $side $kind $type $rules $frame }
        }
    } -result {{} {}}
}
