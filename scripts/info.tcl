ts_command info_package {{pattern *}} "List the packages that are loaded" {
    foreach name [lsort [lsearch -all -inline [package names] $pattern]] {
        if {[package provide $name] ne {}} { puts "$name [package provide $name]" }
    }
}

ts_command info_globals {{pattern *}} "List the global variables" {
    foreach name [lsort [info globals $pattern]] {
        if {[array exists ::$name]} {
            puts "${name}() [array size ::$name] elements"
        } elseif {[info exists ::$name]} {
            puts "$name [set ::$name]"
        }
    }
}

ts_command info_procs {{pattern *}} "List the procedures and their arguments" {
    foreach name [lsort [info procs $pattern]] { puts [string trimright "$name [info args $name]"] }
}

ts_command info_alias {{pattern *}} "List the aliases and the commands that they stand for" {
    foreach alias [lsort [interp aliases {}]] {
        set name [string trimleft $alias :]
        if {[string match $pattern $name]} { puts "$name -> [lindex [interp alias {} $alias] 0]" }
    }
}
