package provide _pci 1.0

namespace eval _pci {
    # Checks a BAR. If all ones are written to it, it shows its size. The size is a power of two, and the address must
    # be a multiple of it.
    proc check_bar {offset} {
        set address [pcicfg read $offset]
        pcicfg write $offset 0xffffffff
        set size [expr {(~[pcicfg read $offset] & 0xffffffff | 0xf) + 1}]
        pcicfg write $offset $address

        set base [expr {$address & ~0xf | ($address & 4 ? [pcicfg read [expr {$offset + 4}]] << 32 : 0)}]
        ts_check {$base != 0 && !($address & 1)} "the one at $offset has no memory address"
        ts_check {$size >= 4096 && ($size & $size - 1) == 0 && $base % $size == 0} "the one at $offset has a wrong size"
        ts_check {[pcicfg read $offset] == $address} "the one at $offset doesn't take its address back"
    }

    ts_suite pcitest {-g3 {} -g4 {} -mh {} -case RANGE} \
        "Checks the configuration space, and with -g3 or -g4 that the link has at least this generation." {
        ts_need_pci
        if {[is_vf]} {
            ts_skip "select the physical function, because a virtual function shares its BARs and capabilities"
        }
        if {[ts_arg_exists -mh]} { ts_skip "the board's other hosts can't be accessed from this host" }
        ts_need_device
        set ids [pcicfg read 0]
        if {![ts_check {$ids == ($::current(DID) << 16 | $::current(VID))} "the function's ids read $ids"]} return

        ts_case 1 capabilities {
            foreach {id name} {0x01 {power management} 0x10 {PCI Express} 0x11 MSI-X} {
                ts_check {[find_cap_offset $id] != 0} "$name is missing"
            }
        }
        ts_case 2 BARs {
            set command [pcicfg read 4 2]
            ts_finally {
                pcicfg write 4 [expr {$command & ~2}] 2 ;# switches off memory access while the addresses change
                foreach offset {0x10 0x18 0x20} { check_bar $offset }
            } {
                pcicfg write 4 $command 2
            }
        }
        ts_case 3 link {
            set least [expr {[ts_arg_exists -g4] ? 4 : [ts_arg_exists -g3] ? 3 : 1}]
            set generation [::_pcietools::link_generation]
            ts_check {$generation >= $least} "Gen$generation, not Gen$least"
        }
    }
}
