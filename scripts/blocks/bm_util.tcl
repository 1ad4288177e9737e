# The buffer managers: how the transmit and the receive memory are shared out among the classes of service.
package provide _bmutils 1.0

namespace eval _bmutils {
    variable sides {tx {block BMTBM last_cos 20 buffers 2304}  rx {block BMRBM last_cos 19 buffers 3072}}
    variable tables {
        reserved cos_reserved       max cos_max_allowed                  pool bm_cos_is_bufx
        full cos_full_threshold     full_off cos_full_deassert_threshold
        xoff cos_xoff_threshold     xoff_off cos_xoff_deassert_threshold used bm_cos_allocate
    }
    variable pools {0 1 2 3}

    proc about {side what} { dict get [ts_choice side $side $::_bmutils::sides] $what }
    proc register {side name} { set ::[about $side block]($name) }
    proc shared {side pool} { expr {[reg read [register $side bm_total_max_shared_buf[incr pool]]]} }

    proc address {side cos name} {
        set table [register $side [ts_choice setting $name $::_bmutils::tables]]
        ts_element $table [ts_number cos $cos [about $side last_cos]]
    }

    proc settings {side cos} { dict map {name -} $::_bmutils::tables { expr {[reg read [address $side $cos $name]]} } }

    proc classes {side} {
        for {set cos 0} {$cos <= [about $side last_cos]} {incr cos} { lappend classes $cos [settings $side $cos] }
        return $classes
    }

    proc dump {side} {
        set row "%3s[string repeat " %9s" [dict size $::_bmutils::tables]]"
        puts [format $row cos {*}[dict keys $::_bmutils::tables]]
        dict for {cos settings} [classes $side] { puts [format $row $cos {*}[dict values $settings]] }
        puts "shared: [lmap pool $::_bmutils::pools { shared $side $pool }]"
    }
}

ts_command dump_tx_cos_info {} "Show the transmit buffers of each class of service" { _bmutils::dump tx }
ts_command dump_rx_cos_info {} "Show the receive buffers of each class of service" { _bmutils::dump rx }

ts_command dump_rx_cos_map {} "Show the class of service of each VLAN priority, port by port" {
    foreach port {0 1 2 3} {
        puts "port $port: [lmap priority {0 1 2 3 4 5 6 7} {
            expr {[reg read [ts_element $::RXP(pri_qos_value) [expr {8 * $port + $priority}]]]}
        }]"
    }
}

ts_command config_cos {side cos args} "Set a class's buffers, in pairs as dump_tx_cos_info names them" {
    set writes [dict create]
    dict for {name value} $args { dict set writes [_bmutils::address $side $cos $name] [ts_number $name $value 0xffff] }
    dict for {address value} $writes { ts_write $address $value }
}

ts_command disable_cos {side cos} "Leave a class of service no buffers" { config_cos $side $cos reserved 0 max 0 }

ts_command verify_cos_info {side} "Name the classes whose full threshold isn't their own and their pool's buffers" {
    set count 0
    dict for {cos settings} [_bmutils::classes $side] {
        dict with settings {}
        set shared [_bmutils::shared $side [expr {$pool & 3}]]
        if {$reserved == 0 || $max <= $reserved || $reserved + $shared == $full} continue
        puts "cos $cos: $shared shared and $reserved reserved, but full at $full"
        incr count
    }
    ts_need_adapter
    return $count
}

ts_command verify_shared_mbuf {side} "Answer 1 when more buffers are shared out than the memory has, else 0" {
    set total 0
    foreach pool $_bmutils::pools { incr total [_bmutils::shared $side $pool] }
    dict for {- settings} [_bmutils::classes $side] { incr total [dict get $settings reserved] }
    ts_need_adapter
    puts "$total of [_bmutils::about $side buffers] buffers are shared out"
    expr {$total > [_bmutils::about $side buffers]}
}

ts_command enable_pause {} "Send and obey pause frames" { foreach side {tx rx} { lmdev pause link $side on } }
ts_command disable_pause {} "Neither send nor obey pause frames" { foreach side {tx rx} { lmdev pause link $side off } }
