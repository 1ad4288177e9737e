# Frames and the keys that engineers give for them. Each key is tried once as the frame has it, and once for each of
# its fields with another value there.
source [file join [file dirname [info script]] stations.tcl]

# A TCP segment behind these tags. It comes back only if its key is found.
proc segment {version tags} {
    set network [dict get {
        4 {0800 45000028 00000000 40060000 0a000001 0a000002}
        6 {86dd 60000000 00140640 20010db8000000010000000000000001 20010db8000000020000000000000002}
    } $version]
    set tcp {03e80050 00000000 00000000 50000000 00000000}
    set text [join [concat 020000000007 020000000009 [lmap tag $tags { format 8100%04x $tag }] $network $tcp] {}]
    gen_raw_pkt [lmap {- byte} [regexp -all -inline {(..)} $text] { scan $byte %x }]
}

proc arrives {packet} { llength [l2pkt_loop [list $packet]] }

# Leads the L2 context of the frames to a key of SIDE, and that to a record which passes them.
proc program {side kind type rules} {
    set ports [expr {$side eq "tx"}] ;# the first function's port, or its VNIC
    lmdev set_act_rec $side fmt_0 7 [list vnic $ports]
    lmdev set_profile $side 3 0 0 0
    lmdev build_key $side $kind $type 8 {*}$rules
    lmdev set_l2_filter $side 5 {mac 2:0:0:0:0:7}
}

proc retire {side} { lmdev set_l2_filter $side 5 {svif 255} }

# Another value of the same form.
proc other {value} { regsub {[0-9a-f]$} $value [expr {[string index $value end] eq "1" ? 2 : 1}] }

# The fields without which a key still finds the frame; "all" if it doesn't even find it as it is.
proc ignored {side kind type rules packet} {
    try {
        program $side $kind $type $rules
        if {![arrives $packet]} { return all }

        concat {*}[lmap rule $rules {
            lassign $rule name value
            set others [lsearch -all -inline -not -exact $rules $rule]
            program $side $kind $type [linsert $others end [list $name [other $value]]]
            expr {[arrives $packet] ? $name : ""}
        }]
    } finally {
        retire $side
    }
}

set context {l2_ctxt 5}
set macs {{l2_dst 2:0:0:0:0:7} {l2_src 2:0:0:0:0:9}}
set ports {{l4_src 1000} {l4_dst 80}}
set ipv4 {{l3_src 10.0.0.1} {l3_dst 10.0.0.2}}
set ipv6 {{l3_ip6src 2001:db8:0:1:0:0:0:1} {l3_ip6dst 2001:db8:0:2:0:0:0:2}}
set other_prefixes {{l3_ip6src 2001:db8:0:3:0:0:0:1} {l3_ip6dst 2001:db8:0:4:0:0:0:2}}
set transport [list {l3_proto 6} {*}$ports]
set tunnel {{tunl_type 15} {tunl_id 0}}

# The second key's prefix gets the number 1, which the frame's prefix has in the same place.
test a_prefix_without_a_number_is_no_match {} -body {
    looped "$small; $records" {
        lmap kind {EM TCAM} type {5 1} {
            foreach group {3 4} { program rx $kind $type [list [list l3_ip6src 2001:db8:0:$group:0:0:0:1]] }
            arrives [segment 6 {}]
        }
    }
} -cleanup { retire rx } -result {0 0}

foreach {kind type version tags rules} [list \
    EM   0  4 3     {{svif 4} {l2_dst 2:0:0:0:0:7} {l2_ivid 3} {l2_etype 0x800}} \
    EM   1  4 {3 2} [list {svif 4} {*}$macs {l2_ovid 3} {l2_ivid 2} {l2_etype 0x800} {l3_dst 10.0.0.2} {l3_proto 6}] \
    EM   2  4 {}    [list $context {*}$ipv4 {l3_proto 6} {l4_dst 80}] \
    EM   3  4 {}    [list $context {l2_src 2:0:0:0:0:9} {*}$ipv4 {*}$transport] \
    EM   4  4 {}    [list $context {l2_dst 2:0:0:0:0:7} {*}$ipv4 {*}$transport] \
    EM   5  6 {}    [list $context {*}$ipv6 {*}$transport] \
    EM   6  6 {}    [list $context {*}$macs {*}$ipv6 {*}$transport] \
    EM   7  6 {}    [list $context {*}$macs {*}$ipv6 {*}$transport] \
    EM   12 4 3     [list $context {l2_dst 2:0:0:0:0:7} {l2_ivid 3} {l2_etype 0x800}] \
    TCAM 0  4 {}    [list $context {*}$tunnel {*}$ipv4 {*}$transport] \
    TCAM 1  6 {}    [list $context {*}$tunnel [lindex $ipv6 0] {*}$transport] \
    TCAM 2  6 {}    [list $context {*}$tunnel [lindex $ipv6 1] {*}$transport] \
    TCAM 3  4 {}    [list $context {tunl_type 15} [lindex $ipv4 0] {l3_proto 6} {l4_dst 80}] \
    TCAM 4  4 {}    [list $context {tunl_type 15} [lindex $ipv4 1] {l3_proto 6} {l4_dst 80}] \
    TCAM 5  4 {}    [list $context {tunl_type 15} [lindex $ipv4 0] {l3_proto 6} {l4_src 1000}] \
    TCAM 6  4 {}    [list $context {tunl_type 15} [lindex $ipv4 1] {l3_proto 6} {l4_src 1000}] \
    TCAM 7  6 {}    [list $context {tunl_type 15} {*}$ipv6 {*}$transport] \
] {
    test every_field_counts_${kind}_$type {} -body {
        looped "$small; $records" {
            lmap side {rx tx} { ignored $side $kind $type $rules [segment $version $tags] }
        }
    } -result {{} {}}
}

foreach {kind type} {EM 5 EM 6 EM 7 TCAM 1 TCAM 2 TCAM 7} {
    test a_prefix_counts_${kind}_$type {} -body {
        looped "$small; $records" {
            lmap addresses [list $ipv6 $other_prefixes] {
                program rx $kind $type [list $context {*}[expr {$type == 6 ? $macs : {}}] {*}$addresses {*}$transport]
                try { arrives [segment 6 {}] } finally { retire rx }
            }
        }
    } -result {1 0}
}
