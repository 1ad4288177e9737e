namespace eval _regutils {
    variable msix 0x11 saved {} ;# the saved MSI-X tables, one for each device

    # Returns the number of the BAR that has the MSI-X table, and the offset of each 32-bit word of the table in this
    # BAR. BARs have 64 bits, so each takes two registers in the configuration space.
    proc msix_words {} {
        if {[set reason [ts_obstacle]] ne {}} { error $reason }
        set at [find_cap_offset $::_regutils::msix]
        if {$at == 0} { error "the function has no MSI-X capability" }
        set vectors [expr {([pcicfg read [expr {$at + 2}] 2] & 0x7ff) + 1}]
        set place [pcicfg read [expr {$at + 4}] 4]
        for {set word 0} {$word < 4 * $vectors} {incr word} { lappend offsets [expr {($place & ~7) + 4 * $word}] }
        list [expr {($place & 7) / 2}] $offsets
    }
}

ts_command save_msix_table {} "Save the function's MSI-X table" {
    lassign [_regutils::msix_words] bar offsets
    set words [lmap offset $offsets { bar $bar read $offset 4 }]
    ts_need_adapter
    dict set _regutils::saved $::current(DEV) $words
    return
}

ts_command restore_msix_table {} "Restore the function's saved MSI-X table" {
    if {![dict exists $_regutils::saved $::current(DEV)]} { error "Refused: no MSI-X table of this function was saved" }
    lassign [_regutils::msix_words] bar offsets
    foreach offset $offsets value [dict get $_regutils::saved $::current(DEV)] { bar $bar write $offset $value 4 }
    ts_need_adapter
}

ts_command reset_chip {} "Unload the drivers and reset the chip; the function keeps its MSI-X table" {
    _reset::unload_drivers
    save_msix_table
    try { reset all } finally { restore_msix_table }
}
