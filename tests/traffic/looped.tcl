# Procedures that the tests of frames share if they send them through the adapter.
source [file join [file dirname [info script]] frames.tcl]
lmdev hwrm on

# Runs SCRIPT while a driver is loaded and the port is looped back. SETTINGS are made before the driver is loaded.
proc looped {settings script} {
    lmdev set_medium XMAC_LB
    uplevel 1 $settings
    driver load
    try { uplevel 1 $script } finally { driver unload }
}

proc back {packets} {
    l2pkt send $packets
    driver poll
    l2pkt receive 10000
}

# Returns how many frames of a spec come back, and the fields that are wrong in them.
proc round_trip {args} {
    set spec [spec {*}$args]
    set packets [back [l2pkt gen $spec]]
    concat [llength $packets] [lsort -unique [concat {*}[lmap packet $packets { dict keys [l2pkt check $spec $packet] }]]]
}

proc from_ring {type ring script} {
    array set ::current [list TX_RING_TYPE $type TX_RING_ID $ring]
    try { uplevel 1 $script } finally { array set ::current {TX_RING_TYPE FIX TX_RING_ID 0} }
}
