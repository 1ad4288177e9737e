namespace eval _stdout {
    variable copy {} ;# the channel of the file that gets a copy of the output

    proc puts_and_copy {args} {
        variable copy
        ::__puts {*}$args
        set options [lrange $args 0 end-1]
        if {$options in {{} -nonewline stdout {-nonewline stdout}}} {
            chan puts {*}[lsearch -inline -exact $options -nonewline] $copy [lindex $args end]
        }
        return
    }

    proc stop {} {
        variable copy
        if {$copy eq {}} return
        rename ::puts {}
        rename ::__puts ::puts
        close $copy[set copy {}]
    }

    proc start {path} {
        stop
        variable copy [ts_open $path w]
        fconfigure $copy -buffering line
        rename ::puts ::__puts
        interp alias {} ::puts {} ::_stdout::puts_and_copy
        return
    }
}

ts_command stdout {on|off {file {}}} "Write the output of scripts to a file too (off), or stop this (on)" {
    switch -- [list ${on|off} [expr {$file ne {}}]] {
        {on 0} { _stdout::stop }
        {off 1} { _stdout::start $file }
        default { error {should be "stdout off file" or "stdout on"} }
    }
}
