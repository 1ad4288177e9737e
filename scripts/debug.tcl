package provide _debug 1.0

namespace eval _debug { variable prints 0 }

ts_command debug_set_mode {on} "Let debug_print print (1), or not (0)" { set _debug::prints [ts_number mode $on 1] }
ts_command debug_print {text} "Print a line, if debug_set_mode has allowed it" { if {$_debug::prints} { puts $text } }

ts_command delay_msec {ms} "Wait. On an emulated chip, which is slower, wait ten times as long" {
    if {[IS_EMULATION]} { set ms [expr {$ms * 10}] }
    delay ms $ms
}
