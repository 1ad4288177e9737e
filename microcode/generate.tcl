# Writes images into this folder:
#   tclsh8.6 generate.tcl                           writes all stand-in images
#   tclsh8.6 generate.tcl NAME FILE VERSION [CRC]   writes only NAME.bin, from the real microcode in FILE. If the CRC is
#                                                   left out, it is computed as the simulated microcontroller does it
# An image is a header of four little-endian words (version, length, CRC, 0; qsce has the CRC before the length) and
# its bytes. The stand-ins are filler with two last bytes that make the CRC come out.

# CRC-16, polynomial 0x1021, highest bit first, from all ones.
proc crc16 {bytes} {
    set crc 0xFFFF
    binary scan $bytes cu* values
    foreach value $values {
        set crc [expr {$crc ^ $value << 8}]
        for {set bit 0} {$bit < 8} {incr bit} { set crc [expr {$crc << 1 ^ ($crc & 0x8000 ? 0x11021 : 0)}] }
    }
    return $crc
}

# The two bytes after which the CRC of BYTES is WANTED: the register, run backwards.
proc closing {bytes wanted} {
    for {set bit 0} {$bit < 16} {incr bit} { set wanted [expr {($wanted ^ ($wanted & 1 ? 0x11021 : 0)) >> 1}] }
    return [binary format S [expr {$wanted ^ [crc16 $bytes]}]]
}

proc write {name version crc bytes} {
    set length [string length $bytes]
    set sizes [expr {$name eq "qsce" ? [list $crc $length] : [list $length $crc]}]
    set header [binary format iiii $version {*}$sizes 0]
    set file [open [file dirname [info script]]/$name.bin wb]
    puts -nonewline $file $header$bytes
    close $file
}

# INFO is what the microcode says of itself, at 0x100.
proc image {name version length crc {info {}}} {
    set bytes {}
    for {set line 0} {[string length $bytes] < $length} {incr line} { append bytes "$name stand-in, line $line\n" }
    set bytes [string range $bytes 0 0xFF]$info[string range $bytes 0x100+[string length $info] $length-3]
    write $name $version $crc $bytes[closing $bytes $crc]
}

if {$argc > 0} {
    lassign $argv name file version crc
    if {$name ni {qscf kavrel16 qsce} || $version eq {}} {
        puts stderr "Nothing was written. Use: generate.tcl qscf|kavrel16|qsce FILE VERSION ?CRC?"
        exit 1
    }
    set input [open $file rb]
    set bytes [read $input]
    if {$crc eq {}} { set crc [crc16 $bytes] }
    write $name $version $crc $bytes
    puts [format "$name.bin: length 0x%X, CRC 0x%04X" [string length $bytes] $crc]
    exit
}

image qsce     0xD10F 0x7C00 0x6105
image qscf     0xD10B 0x7FFC 0x2299
image kavrel16 0xD103 0x8FEC 0xF411 [binary format a4issc@112 Inf2 0xD10300 0x4C0 0 4]
