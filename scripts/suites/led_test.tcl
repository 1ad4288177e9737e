package provide _led_test 1.0

namespace eval _led_test {
    variable patience 1800 ;# the seconds that the operator has to answer
    variable no_answer 2

    proc ports {} { expr {[ts_arg_exists -a] ? [ts_ports] : [list $::current(PORT_ID)]} }

    proc restoring {ports script} {
        set controls [lmap port $ports { ::_led::register $port control }]
        set values [lmap control $controls { reg read $control }]
        try { uplevel 1 $script } finally { foreach control $controls value $values { reg write $control $value } }
    }

    # Sets the LEDs, and returns whether all have accepted the state.
    proc show {ports state} {
        set taken 1
        foreach port $ports {
            led_override $port $state
            if {![ts_check {[disp_led $port] eq $state} "port $port: set to $state, the LED reads [disp_led $port]"]} {
                set taken 0
            }
        }
        return $taken
    }

    # Asks the operator a question and waits for "y" or "n". Other keys are ignored, such as the Enter key after the
    # last answer.
    proc operator_agrees {question} {
        variable patience
        variable no_answer
        drop_keys ;# before the question, because a script answers it at once
        puts -nonewline "\n$question (y/n) "
        flush stdout
        while {[set answer [string tolower [key $patience]]] ni {y n}} {
            if {$answer eq {}} { ts_give_up $no_answer "the operator hasn't answered" }
        }
        puts -nonewline "$answer "
        expr {$answer eq "y"}
    }

    proc ask_about {ports} {
        set whose [expr {[llength $ports] == 1 ? "port $ports" : "every port"}]
        set looks [expr {[ts_arg_exists -once] ? {blink blinking} : {on lit  off dark}}]
        restoring $ports {
            foreach {state look} $looks {
                if {![show $ports $state]} return
                ts_check {[operator_agrees "Is the traffic LED of $whose $look?"]} "the LED of $whose isn't $look"
            }
        }
    }

    ts_suite led_test_blind {-a {} -l {}} \
        "Sets the traffic LED and reads it back. -a: of all ports; -l: the speeds that light the link LEDs too." {
        restoring [ports] { foreach state {on off blink auto} { show [ports] $state } }
        if {![ts_arg_exists -l]} return
        set speeds [expr {[string match NJ_A* $::current(CHIP_CFG)] ? 7 : 8}] ;# the first chip doesn't support 200G
        foreach port [ports] {
            foreach name {speed0 speed1} {
                ::_regtest::test_register "port $port: $name" [::_led::register $port $name] $speeds
            }
        }
    }

    ts_suite led_test_manual {-a {} -p {} -once {}} \
        "Asks the operator whether the traffic LED is lit, then dark; -once: whether it blinks.
-a: of all ports; -p: port by port. Answers 2 when the operator doesn't within 30 minutes." {
        if {[ts_arg_exists -p]} { foreach port [ports] { ask_about $port } } else { ask_about [ports] }
    }
}
