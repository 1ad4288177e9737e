package provide _nvm_raw 1.0

# This works only through the debug UART: there, `nvm prg` erases and programs the flash memory through its own
# controller. Over PCI, that controller can't be reached.
ts_command raw_prg {file {offset 0}} "Program a raw image into the flash, without the firmware (tdwxmt -no_pci)" {
    if {!$::sys(NO_PCI)} { error "raw_prg works over the debug UART: start with -no_pci" }
    write_nvram $file $offset
}
