# Shows and controls the LEDs of the ports.
namespace eval _led {
    # Bits of the control register of the traffic LED: whether the other two bits control the LED instead of the link,
    # whether it is lit, and whether it blinks.
    variable mask 0x111
    variable states {auto 0x000  off 0x001  on 0x011  blink 0x111}

    # Returns the names and the addresses of the port's LED registers.
    proc registers {port} {
        if {$port ni [ts_ports]} { error "bad port \"$port\": must be [join [ts_ports] {, }]" }
        lassign {0x6300020 32 {0 4 8 24 28}} first stride offsets
        if {[string match NJ_A* $::current(CHIP_CFG)]} { lassign {0x4010264 20 {0 4 8 12 16}} first stride offsets }
        concat {*}[lmap name {mode speed0 speed1 control mac} offset $offsets {
            list $name [expr {$first + $stride * $port + $offset}]
        }]
    }

    proc register {port name} { dict get [registers $port] $name }

    proc state {port} {
        variable mask
        variable states
        set bits [expr {[reg read [register $port control]] & $mask}]
        dict for {name pattern} $states { if {$bits == $pattern} { return $name } }
        expr {$bits & 1 ? "blink" : "auto"}
    }
}

ts_command disp_led {{port {}}} "Return what controls a port's traffic LED: auto, off, on or blink" {
    _led::state [expr {$port eq {} ? $::current(PORT_ID) : $port}]
}

ts_command led_override {port state} \
    "Set a port's traffic LED to off, on or blink. With auto, the link controls it again" {
    set bits [ts_choice state $state $_led::states]
    set control [_led::register $port control]
    ts_change $control [expr {[reg read $control] & ~$_led::mask | $bits}]
}

ts_command led_blink {port} "Let a port's traffic LED blink, until `led_override PORT auto`" {
    led_override $port blink
}

ts_command led_port_dump {port} "Show the LED registers of a port" {
    set values [dict map {name address} [_led::registers $port] { format 0x%08x [reg read $address] }]
    puts "port $port: [join $values], traffic LED [_led::state $port]"
}

ts_command led_dump {} "Show the LED registers of all ports" { foreach port [ts_ports] { led_port_dump $port } }
