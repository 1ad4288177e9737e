# The register test, and what it shares with the memory test.
namespace eval _regtest {
    # Where BLK_LIST and the line's tests name a block otherwise than the register tables, which may not have it.
    variable other_names {
        rodod grc_rodod  ape grc_ape  tang grc_tang  kong grc_kong  bono grc_bono  rxp_filter rxp_mgmt_filter
        txp_0 txp0  txp_1 txp1  txp_2 txp2  txp_3 txp3  txp_4 txp4  unused_blocks {}
    }

    # First and last address of what the tables call plain storage, and which acts or reports: left alone.
    variable not_storage [regsub -all {#[^\n]*} {
        0x0002000 0x0002003  # chooses the function whose configuration the chip shows
        0x0002058 0x000205b  # flushes the target interface
        0x0080010 0x0080013  # transmit descriptors: ready, flushed
        0x0086400 0x0086433  # the NVRAM's controller
        0x008d000 0x008efff  # controls and states of the transmit rings
        0x0090000 0x0092fff  # and how far they have come
        0x0100048 0x010004f  # transmit flush
        0x010b408 0x010b46f  # windows into the tables of the transmit input
        0x011d000 0x011dfff  # fill of the transmit queues
        0x01c0010 0x01c0013  # packet flush of port 0
        0x01d0010 0x01d0013  # port 1
        0x01e0010 0x01e0013  # port 2
        0x01f0010 0x01f0013  # port 3
        0x0214e28 0x0214e2b  # window into the queues by class of service
        0x0216b84 0x0216b87  # receive flush
        0x021e010 0x021e05f  # windows into the management filters
        0x0250000 0x025003f  # access to the port macro and the PHYs
        0x0260030 0x0260033  # target flush
        0x0302000 0x0303fff  # how far the completion rings have come
        0x030d000 0x030d27f  # completion flush, and its state for each ring
        0x0317000 0x0318fff  # controls and states of the completion rings
        0x0380608 0x03806a7  # the counters of the statistics context that is chosen
        0x0380a88 0x0380ab7  # and of the queue
        0x0400010 0x0400013  # receive descriptors: ready, flushed
        0x040d000 0x040efff  # controls and states of the receive rings
        0x0410000 0x0412fff  # and how far they have come
        0x10000e0 0x10001d7  # windows into the TCAMs of the receive classifier
        0x10003a0 0x10003b7
        0x1000420 0x100042b
        0x10004a0 0x10004eb
        0x1006460 0x100649f
        0x10160b0 0x10160bf
        0x1016280 0x10162bb
        0x1400000 0x1400003  # initialises the receive tables
        0x1448000 0x144bfff  # window into the lookup of the VNICs
        0x1480004 0x1480007  # flush of the receive decoder
        0x1480e00 0x1480e4f  # states of its queues
        0x14d5000 0x14d5fff  # fill of the receive queues
        0x1500000 0x1500013  # initialises and flushes the aggregation
        0x20000e0 0x20001d7  # windows into the TCAMs of the transmit classifier
        0x20003a0 0x20003b7
        0x2000420 0x200042b
        0x20004a0 0x20004eb
        0x20007a0 0x20007af
        0x2006460 0x200649f
        0x20160b0 0x20160bf
        0x2016280 0x20162bb
        0x244f010 0x244f05f  # windows into the management filters
        0x3040000 0x30400ff  # control, state and timers of the processor that runs the firmware
        0x304033c 0x304034f  # the board's pins, which it drives
        0x3100000 0x313ffff  # the memory that this firmware lives in
        0x3424000 0x3425fff  # what the APE's firmware shares with the others
        0x3426000 0x342703f  # its peripherals and mutexes
        0x3527000 0x352703f  # the TANG's mutexes
        0x4010004 0x4010013  # reads and burns one-time rows
    } {}]

    # A Tavik has more rings and queues than a page has registers: their states go on in the pages behind.
    # Without PCI any chip may be one.
    variable not_storage_of_tavik [lsort -stride 2 -integer [concat $not_storage {
        0x008f000 0x008f03f  0x011e000 0x011e03f  0x0319000 0x031b0bf  0x040f000 0x040ffff  0x14d6000 0x14d707f
    }]]

    proc all_blocks {} { lmap block $::BLK_LIST { if {[catch { rows_of $block arrays }]} continue; set block } }

    proc blocks {} { expr {[ts_arg_exists -b] ? [list [ts_arg_value -b]] : [all_blocks]} }

    # KIND: registers or arrays.
    proc rows_of {block kind} {
        variable other_names
        set block [string tolower $block]
        if {[dict exists $other_names $block]} { set block [dict get $other_names $block] }
        if {$block ne {}} { rows $block $kind }
    }

    # What is left of so many words: address and count of each piece.
    proc storage_in {address words} {
        variable not_storage
        variable not_storage_of_tavik
        set end [expr {$address + 4 * $words}]
        set pieces {}
        foreach {first last} [expr {[IS_TQ] || $::sys(NO_PCI) ? $not_storage_of_tavik : $not_storage}] {
            if {$first >= $end} break
            if {$first > $address} { lappend pieces $address [expr {($first - $address) / 4}] }
            if {$last >= $address} { set address [expr {$last + 1}] }
        }
        if {$address < $end} { lappend pieces $address [expr {($end - $address) / 4}] }
        return $pieces
    }

    # Every bit as 0 and as 1, beside neighbours that have the other value.
    proc test_register {name address width} {
        set mask [expr {(1 << min($width, 32)) - 1}]
        set before [reg read $address]
        try {
            foreach pattern {0x55555555 0xaaaaaaaa} {
                set written [expr {$before & ~$mask | $pattern & $mask}]
                reg write $address $written
                set read [reg read $address]
                if {($read ^ $written) & $mask} {
                    set text [format {%s: wrote 0x%08x to 0x%x, read 0x%08x} $name $written $address $read]
                    return [ts_log_failure $text]
                }
            }
            ts_log_pass
        } finally {
            reg write $address $before
        }
    }

    proc test_block {block} {
        set tested 0
        foreach {name address width} [rows_of $block registers] {
            if {$width == 0 || [storage_in $address 1] eq {}} continue
            test_register $name $address $width
            incr tested
        }
        if {!$tested && [ts_arg_exists -b]} { ts_skip "no register of this block is known to keep what is written" }
    }
}
