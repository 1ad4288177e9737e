# Shows and clears the counters of the MACs.
ts_command dump_port_stats {{port {}}} "Show the counters of a port's MAC, by default of the selected one" {
    if {$port eq {}} { set port $::current(PORT_ID) }
    puts "Port [ts_number port $port [lindex [ts_ports] end]]"
    stats mac $port
}

ts_command dump_stats {} "Show the counters of all ports" {
    foreach port [ts_ports] { dump_port_stats $port }
}

ts_command clear_stats {} "Clear the counters of all ports" {
    foreach port [ts_ports] { stats mac_clear $port }
}
