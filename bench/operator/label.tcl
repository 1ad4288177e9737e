# Prints what must be on the label of a good board: its serial number, and the MAC address of each port.
if {[catch {
    set ports 2 ;# how many ports your boards have
    catch { log open LOG.TXT }
    puts "\nLABEL SN   = [vpd read SN]"
    for {set n 1} {![catch { device $n -no_display }]} {incr n} { puts "LABEL MAC[expr {$n - 1}] = [nvm cfg 1=]" }
    # The tests don't notice if a port is missing on PCI, or is switched off in the NVRAM.
    set found [expr {min($::current(TOTAL_DEV), $::current(PORT_MAX))}]
    if {$found != $ports} { error "ports found: $found, expected in label.tcl: $ports" }
    puts "GOOD BOARD"
} reason]} { puts "BAD BOARD: $reason" }
