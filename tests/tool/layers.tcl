# Checks that each module includes only modules of lower layers. In the list, modules in braces have the same layer.
set layers {{platform formats} host shell registers chip device {port classify} traffic driver nvram debug
            production tool adapter {linux uefi}}
foreach layer $layers {
    incr height
    foreach module $layer { set level($module) $height }
}

proc may_include {module other} {
    upvar level level
    if {$module eq $other} { return 1 }
    if {$module eq "adapter"} { return [expr {$other in {platform formats}}] }
    return [expr {$level($other) < $level($module)}]
}

proc files_below {folder} {
    set found [glob -nocomplain -directory $folder *.h *.cpp]
    foreach inner [glob -nocomplain -type d -directory $folder *] { lappend found {*}[files_below $inner] }
    return $found
}

set source [file join [file dirname [info script]] .. .. src]
foreach folder [lsort [glob -type d -directory $source *]] {
    set module [file tail $folder]
    test ${module}_includes_only_lower_layers {} -body {
        set wrong {}
        foreach path [files_below $folder] {
            foreach {- included} [regexp -all -inline -line {^#include "(\w+)/} [read_file $path]] {
                if {![may_include $module $included]} { lappend wrong "[file tail $path] includes $included" }
            }
        }
        set wrong
    } -result {}
}
