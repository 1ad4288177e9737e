package provide _seeprom 1.0

# Returns a word for the production run, as the command `fru` does.
ts_command seeprom {operation {file {}}} "Would lock, unlock or program the serial EEPROM" {
    if {$operation ni {lock unlock program}} { error {wrong # args: should be "seeprom lock|unlock|program ?file?"} }
    puts "seeprom $operation: the firmware's requests for the SEEPROM aren't known to this tool; nothing is written"
    return ERR_SEEPROM_ACCESS
}
