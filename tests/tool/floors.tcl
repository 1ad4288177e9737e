# Checks that each module includes only modules of lower layers. In the list, modules in braces have the same layer.
set floors {{platform formats} host shell registers chip device {port classify} traffic driver nvram debug
            production tool adapter}
foreach floor $floors {
    incr height
    foreach room $floor { set level($room) $height }
}

proc may_use {room used} {
    upvar level level
    if {$room eq $used} { return 1 }
    if {$room eq "adapter"} { return [expr {$used in {platform formats}}] }
    return [expr {$level($used) < $level($room)}]
}

proc files_below {folder} {
    set found [glob -nocomplain -directory $folder *.h *.cpp]
    foreach inner [glob -nocomplain -type d -directory $folder *] { lappend found {*}[files_below $inner] }
    return $found
}

set source [file join [file dirname [info script]] .. .. src]
foreach folder [lsort [glob -type d -directory $source *]] {
    set room [file tail $folder]
    test ${room}_includes_only_lower_floors {} -body {
        set wrong {}
        foreach path [files_below $folder] {
            if {[string match */tool/main.cpp $path]} continue ;# only this file may include the simulated adapter
            foreach {- used} [regexp -all -inline -line {^#include "(\w+)/} [read_file $path]] {
                if {![may_use $room $used]} { lappend wrong "[file tail $path] includes $used" }
            }
        }
        set wrong
    } -result {}
}
