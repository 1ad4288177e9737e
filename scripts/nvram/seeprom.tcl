package provide _seeprom 1.0

# Returns a word for the production run, as the command `fru` does.
ts_command seeprom {operation {file {}}} "Lock, unlock or program the serial EEPROM. This tool can't do this" {
    if {$operation ni {lock unlock program}} { error {wrong # args: should be "seeprom lock|unlock|program ?file?"} }
    puts "seeprom $operation: nothing was written, because this tool can't access the serial EEPROM"
    return ERR_SEEPROM_ACCESS
}
