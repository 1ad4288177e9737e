# The MACs' counters, port by port.
proc dump_port_stats {{port {}}} {
    if {$port eq {}} { set port $::current(PORT_ID) }
    puts "Port $port"
    stats mac $port
}

proc dump_stats {} { for {set port 0} {$port < $::current(PORT_MAX)} {incr port} { dump_port_stats $port } }
proc clear_stats {} { for {set port 0} {$port < $::current(PORT_MAX)} {incr port} { stats mac_clear $port } }

ts_help {
    dump_port_stats {[PORT]} {Shows the counters of a port's MAC, by default of the selected one.}
    dump_stats      {}       {Shows the counters of all ports.}
    clear_stats     {}       {Clears the counters of all ports.}
}
