# The address space of the SoC in a Tavik, Quillet or Skarrow2. It has 48 bits, of which the host sees 64 MiB at a time
# through a window. A register chooses the place of the window.
namespace eval _soc {
    variable window 0xec000000 window_bits 26 place 0xc008109c

    proc address {word} {
        if {$::sys(NO_PCI) || ![PRIMATE_PRESENT]} {
            error "Refused: only a Tavik, Quillet or Skarrow2 has SoC registers, and they are reached only over PCI"
        }
        if {[string is entier -strict $word] && $word >= 0 && $word >> 48 == 0 && $word % 4 == 0} {
            return [expr {$word}]
        }
        error "bad address \"$word\": should be a multiple of 4 with at most 48 bits"
    }

    # Runs SCRIPT while the window shows ADDRESS. The variable NAME then has the register address at which the host sees
    # it. Afterwards the window is moved back, because the firmware may use it too.
    proc with_window {name address script} {
        variable window
        variable window_bits
        variable place
        upvar 1 $name register
        set register [expr {$window + $address % (1 << $window_bits)}]
        set chosen [expr {$address >> $window_bits << 6}]
        set before [reg read $place]
        ts_finally {
            reg write $place $chosen
            ts_need_adapter
            if {([reg read $place] ^ $chosen) & 0xfffffc0} {
                error "the chip doesn't allow the host to move its SoC window"
            }
            set result [uplevel 1 $script]
            ts_need_adapter
        } { reg write $place $before }
        return $result
    }

    # Reads COUNT 32-bit words. If they cross the end of the window, the window is moved.
    proc words {address count} {
        variable window_bits
        set size [expr {1 << $window_bits}]
        for {set words {}} {$count > 0} {incr count -$here; incr address [expr {4 * $here}]} {
            set here [expr {min($count, ($size - $address % $size) / 4)}]
            lappend words {*}[with_window register $address { ts_register_words $register $here }]
        }
        return $words
    }
}

ts_command soc_reg_read {address} "Read a 32-bit register of the chip's SoC, at an address of 48 bits" {
    _soc::words [_soc::address $address] 1
}

ts_command soc_reg_write {address value} "Write a 32-bit register of the chip's SoC" {
    set value [ts_number value $value]
    _soc::with_window register [_soc::address $address] { reg write $register $value }
    return
}

ts_command soc_reg_show {address {bytes 4}} "Show registers of the chip's SoC" {
    set address [_soc::address $address]
    set end [expr {$address + [ts_number size $bytes [expr {(1 << 48) - $address}]]}]
    while {$address < $end} {
        set count [expr {min(($end - $address + 3) / 4, 1024)}] ;# so many words are read and printed at once
        foreach {a b c d e f g h} [_soc::words $address $count] {
            set line [lmap word [list $a $b $c $d $e $f $g $h] {
                if {$word eq {}} break
                format %08x $word
            }]
            puts [format {%012x: %s} $address $line]
            incr address 32
        }
    }
}
