# A slip in a script shows only when it runs. Answers the commands that take no words and fail; three are left out,
# after which others can't work.
proc failing_commands {} {
    set failing {}
    foreach name [lsort [info procs]] {
        if {[info args $name] ne {} || $name in {erase_nvram disable_rodod soft_reset}} continue
        if {![catch { printed { help $name } }] && [catch { printed $name }]} { lappend failing $name }
    }
    return $failing
}
