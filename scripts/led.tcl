# The LEDs of the ports.
namespace eval _led {
    # Of the traffic LED's control register: whether the link or these bits drive it, lit, blinking.
    variable mask 0x111
    variable states {auto 0x000  off 0x001  on 0x011  blink 0x111}

    proc ports {} { lrange {0 1 2 3} 0 $::current(PORT_MAX)-1 }

    # Names and addresses.
    proc registers {port} {
        if {$port ni [ports]} { error "bad port \"$port\": must be [join [ports] {, }]" }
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

proc disp_led {{port {}}} { _led::state [expr {$port eq {} ? $::current(PORT_ID) : $port}] }

proc led_override {port state} {
    if {![dict exists $_led::states $state]} { error "bad state \"$state\": must be auto, off, on or blink" }
    set control [_led::register $port control]
    reg write $control [expr {[reg read $control] & ~$_led::mask | [dict get $_led::states $state]}]
    return
}

proc led_blink {port} { led_override $port blink }

proc led_port_dump {port} {
    set values [dict map {name address} [_led::registers $port] { format 0x%08x [reg read $address] }]
    puts "port $port: [join $values], traffic LED [_led::state $port]"
}

proc led_dump {} { foreach port [_led::ports] { led_port_dump $port } }

ts_help {
    disp_led      {[PORT]}                 {What drives a port's traffic LED: auto, off, on or blink.}
    led_override  {PORT auto|off|on|blink} {Takes a port's traffic LED from the link, or gives it back.}
    led_blink     PORT                     {Lets a port's traffic LED blink, until "led_override PORT auto".}
    led_port_dump PORT                     {Shows the LED registers of a port.}
    led_dump      {}                       {Shows the LED registers of all ports.}
}
