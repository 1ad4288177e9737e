package provide _nvm_raw 1.0

# Only the debug UART reaches the flash's own controller; on that road `nvm prg` erases and programs through it.
ts_command raw_prg {file {offset 0}} "Program a raw image into the flash, without the firmware (tdwxmt -no_pci)" {
    if {!$::sys(NO_PCI)} { error "raw_prg works over the debug UART: start with -no_pci, or use \"nvm prg\"" }
    write_nvram $file $offset
}
