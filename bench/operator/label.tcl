# Prints what must be on the label of a good board: its serial number, and the MAC address of each port.
if {[catch {
    set devices 2 ;# how many devices your boards have, usually one for each port
    catch { log open LOG.TXT }
    puts "\nLABEL SN   = [vpd read SN]"
    for {set n 1} {![catch { device $n -no_display }]} {incr n} { puts "LABEL MAC[expr {$n - 1}] = [nvm cfg 1=]" }
    # The tests also pass if a port is missing on PCI, if the NVRAM switches it off, or if there is a second adapter.
    set found $::current(TOTAL_DEV)
    if {$found != $devices} { error "devices found: $found, expected in label.tcl: $devices" }
    # If several devices of your boards share a port, remove the next line.
    if {$::current(PORT_MAX) < $devices} { error "the NVRAM switches on only $::current(PORT_MAX) ports" }
    puts "GOOD BOARD"
} reason]} { puts "BAD BOARD: $reason" }
