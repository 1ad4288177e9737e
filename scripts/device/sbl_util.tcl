# Starts a Tavik, Quillet or Skarrow2 whose flash memory has no firmware that works: the host copies an image to the
# chip's SRAM, and the chip's boot ROM starts it ("fast boot").
package provide _util_rom 1.0

namespace eval _util_rom {
    variable mode 0xc000e000 pointer 0xc000e004 progress 0xc000e00c diagnostics 0xc000e008
    variable reset 1 fast 4 sram_is_open 0x10000 ;# `reset` and `fast` are bits of the register `mode`
    variable persistent 0xc0080300 persistent_words 16
    variable sram 0x20000000 sram_size 0x400000 as_host_sees_it 0x80000000

    proc need_chip {} {
        if {$::sys(NO_PCI) || ![PRIMATE_PRESENT]} {
            error "Refused: this works only with a Tavik, Quillet or Skarrow2 that is selected on PCI"
        }
    }

    proc need_rom {} {
        need_chip
        ts_need_adapter
    }

    proc is_fast {} {
        need_rom
        expr {([reg read $::_util_rom::mode] & $::_util_rom::fast) != 0}
    }

    # Returns a progress register of one of the four processors.
    proc progress_of {register cpu} {
        need_rom
        reg read [expr {$register + 8 * [ts_number processor $cpu 3]}]
    }

    # Resets all processors. If fast boot is on, it stays on.
    proc restart {{bits 0}} {
        variable reset
        need_rom
        ::_reset::unload_drivers
        reg write $::_util_rom::mode [expr {[reg read $::_util_rom::mode] | $reset | $bits}]
        return
    }

    # Gives the host access to the SRAM. Firmware may be running there, so the pointer to it is cleared first: without a
    # pointer, the boot ROM doesn't start the processors after the reset.
    proc open_sram {} {
        namespace upvar ::_util_rom pointer pointer progress progress sram_is_open open fast fast
        need_rom
        ts_write $pointer 0
        restart $fast
        ::_reset::await_adapter [expr {[clock milliseconds] + $::_reset::start_ms}]
        ts_await $progress $open $open "the boot ROM doesn't give the host access to the SRAM" 1000
    }

    proc image_words {file} {
        variable sram_size
        set stream [ts_open $file rb]
        try { set bytes [read $stream] } finally { close $stream }
        if {$bytes eq {} || [string length $bytes] > $sram_size} { error "bad image: should have 1 to $sram_size bytes" }
        binary scan $bytes[string repeat \0 3] iu* words
        return $words
    }
}

ts_command is_fastboot_enabled {} \
    "Return 1 if the processors start an image in the SRAM at their next reset, else 0" _util_rom::is_fast

ts_command get_rpb {{cpu 0}} "Return the progress of the boot ROM on a processor" {
    _util_rom::progress_of $_util_rom::progress $cpu
}

ts_command print_rpb {} "Show the boot ROM's progress and diagnostics on each processor" {
    foreach cpu {0 1 2 3} {
        puts [format "processor %d: ROM 0x%08x, diagnostics 0x%02x" $cpu [get_rpb $cpu] \
            [_util_rom::progress_of $_util_rom::diagnostics $cpu]]
    }
}

ts_command soft_reset {} "Reset the processors, and don't wait for their firmware" _util_rom::restart

ts_command wait_for_primatefw_boot {} "Wait up to 24 s until the firmware responds" {
    _util_rom::need_chip ;# don't ask the adapter: after a reset it may not be on the PCI bus yet
    _reset::await_firmware
}

ts_command clear_fastboot_regs {} \
    "Clear the pointer to the SRAM's image; the fast-boot mode stays on until the power is switched off" {
    _util_rom::need_rom
    ts_write $_util_rom::pointer 0
    if {[is_fastboot_enabled]} {
        error "the pointer is cleared, but fast boot stays on until the power is switched off"
    }
}

ts_command clear_persist {} "Clear the 32-bit words that only a power-on resets" {
    _util_rom::need_rom
    for {set word 0} {$word < $_util_rom::persistent_words} {incr word} {
        reg write [ts_element $_util_rom::persistent $word] 0
    }
    ts_need_adapter
}

ts_command fastboot_sram {file {address 0x20000000}} \
    "Write an image to the SRAM and start it. The processors see it at ADDRESS" {
    namespace upvar ::_util_rom sram sram sram_size size as_host_sees_it host pointer pointer fast fast
    set words [_util_rom::image_words $file]
    set address [ts_number address $address]
    if {$address % 4 || $address < $sram || $address + 4 * [llength $words] > $sram + $size} {
        error [format "bad address 0x%x: should be a multiple of 4, with the whole image between 0x%x and 0x%x" \
            $address $sram [expr {$sram + $size - 1}]]
    }

    _util_rom::open_sram
    set start [expr {$address ^ $host}]
    set at $start
    foreach word $words { reg write $at $word; incr at 4 }
    set at $start
    foreach word $words {
        if {[reg read $at] != $word} { error [format "the SRAM doesn't keep what was written to 0x%x" $at] }
        incr at 4
    }
    ts_write $pointer $address
    _util_rom::restart $fast
    _reset::await_firmware
}
