# Locks and unlocks the FRU EEPROM. The result is a word for the production run: PASS, or the name of an error.
package provide _fruop 1.0

ts_command fru {operation args} "Lock or unlock the FRU EEPROM: `fru lock`, `fru unlock`" {
    if {$operation in {lock unlock} && $args eq {}} { return [fru_access [expr {$operation eq "lock"}]] }
    if {$operation ni {update program validate} || [llength $args] < 2} {
        error {wrong # args: should be "fru lock|unlock" or "fru update|program|validate bin spec ?serial? ?mac?"}
    }
    puts "fru $operation: nothing was written, because this tool can't read the format of spec files"
    return ERR_FRU_UNKNOWN_SPEC
}
