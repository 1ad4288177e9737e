# Procedures for the tests of a driver that works without the firmware.

set exit "Driver operation could not be accomplished: Failure\n"

# Loads the driver with few buffers, after the commands in SETTINGS.
proc load_with {{settings {}}} {
    lmdev set_rx desc_cnt 0 8
    uplevel #0 $settings
    driver load -no_fb
}

proc loaded {settings script} {
    load_with $settings
    try { uplevel 1 $script } finally { driver unload }
}

proc both_loaded {settings script} {
    foreach number {1 2} { device $number; load_with $settings }
    try { uplevel 1 $script } finally { foreach number {2 1} { device $number; driver unload } }
}

# Returns the registers whose values differ from TABLE. Each row of TABLE has an address, and the values from there on.
# It may have comments.
proc wrong_words {table} {
    set wrong {}
    foreach row [split [regsub -all -line {#.*} $table {}] \n] {
        foreach wanted [lassign $row address] {
            set found [expr {[reg read $address]}]
            if {$found != $wanted} { lappend wrong [format "0x%x: 0x%x, not 0x%x" $address $found $wanted] }
            incr address 4
        }
    }
    join $wrong \n
}

proc words_test {name settings table} {
    test $name {} -body [list loaded $settings [list wrong_words $table]] -result {}
}
