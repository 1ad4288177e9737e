# Makes sure that the adapter's firmware runs and takes requests; "nocfg" leaves its configuration as it is.
proc fwutil {{what ""}} {
    if {$what ni {"" nocfg}} { error "fwutil: unknown option \"$what\", should be nocfg" }
    if {[ping_rodod]} { error "fwutil: the firmware doesn't answer" }
}
