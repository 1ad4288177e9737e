# A mistake in a script shows only when the script runs. So this runs all commands that take no arguments, and returns
# those that fail. Six commands are left out: three after which other commands can't work, and three that measure a
# loaded driver.
proc failing_commands {} {
    set left_out {erase_nvram disable_rodod soft_reset blast_rate get_thruput get_thruput_mp}
    set failing {}
    foreach name [lsort [info procs]] {
        if {[info args $name] ne {} || $name in $left_out} continue
        if {![catch { printed { help $name } }] && [catch { printed $name }]} { lappend failing $name }
    }
    return $failing
}
