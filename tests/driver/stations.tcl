# Procedures that send frames to several stations without the firmware.
source [file join [file dirname [info script]] direct.tcl]
source [file join [file dirname [info script]] .. traffic looped.tcl]
lmdev hwrm off

set records {lmdev set_act_rec rx enable; lmdev set_act_rec tx enable}
set small {lmdev set_rx desc_cnt 0 32}

# Removes the filter 5 from the receive or the transmit engine, or from both.
proc retire {args} { foreach side $args { lmdev set_l2_filter $side 5 {svif 255} } }

# Returns a packet to the station 2:0:0:0:0:LAST_BYTE. If VLAN is given, the packet has this tag.
proc frame {last_byte {vlan {}}} {
    set packet [packet]
    set bytes [list 2 0 0 0 0 $last_byte]
    if {$vlan ne ""} { lappend bytes 2 0 0 0 0 9 0x81 0 0 $vlan }
    set at -1
    l2pkt modify $packet [lmap byte $bytes { list [incr at] $byte }]
    return $packet
}

proc arrivals {args} { lmap packet $args { llength [back [list $packet]] } }

# The first function sends a frame. Returns how many frames each function receives.
proc spread {packet} {
    device 1
    l2pkt send [list $packet]
    lmap number {1 2} { device $number; driver poll; llength [l2pkt receive 10] }
}
