# A board with few items, and packages for it, for tests that run a command many times.
source [file dirname [info script]]/support.tcl

# Returns all items except the package log: for each a sum of its data, and whether the data matches its checksum.
proc contents {} {
    lsort -stride 2 [dict map {key entry} [dict remove [directory] {1 0}] {
        set data [flash [dict get $entry offset] [dict get $entry size]]
        list [zlib adler32 $data] [expr {[zlib crc32 $data] == [dict get $entry crc]}]
    }]
}

# Fewer items make each of the many runs shorter.
foreach key [dict keys [directory]] {
    if {$key ni {{1 0} {5 0} {7 0} {9 0} {40 0} {41 0} {42 0}}} { nvm erase [entry [lindex $key 0] number [lindex $key 1]] }
}
quietly { nvm dir cleanup; nvm pkgdump board.pkg }
set start [flash 0 0x34000]
proc restart {} { poke 0 $::start }
write_file update.pkg [package_of [list install 7 0 [string repeat avs 99] create 42 0 wrong remove 9 0 {} \
    create 50 0 new patch 5 0 {SN = "0000000002"}]]
