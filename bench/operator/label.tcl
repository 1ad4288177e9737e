# Prints what must be on the label of a good board: its serial number, and the MAC address of each port.
if {[catch {
    puts "\nLABEL SN   = [vpd read SN]"
    for {set n 1} {![catch { device $n -no_display }]} {incr n} { puts "LABEL MAC[expr {$n - 1}] = [nvm cfg 1=]" }
    puts "GOOD BOARD"
} reason]} { puts "BAD BOARD: $reason" }
