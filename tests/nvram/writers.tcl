# The subcommands of `nvm` that write. For each there is a command that prepares the board, and one that returns the
# board's state.
source [file dirname [info script]]/support.tcl

# Returns the items and the checksums of their data, but not the places of the items.
proc contents {} {
    lsort [lmap {key entry} [directory] { list $key [zlib crc32 [flash [dict get $entry offset] [dict get $entry size]]] }]
}
proc low_bytes {} { zlib crc32 [flash 0 0x60000] }

set start [string range $factory 0 0x5ffff]
set newer [firmware 5 {2 0 0 0}]
write_file cfw.bin $newer
write_file fw.pkg [package_of [list install 4 0 $newer install 8 0 [string repeat u 3000] create 21 0 new remove 9 0 {}]]
write_file image.bin [string replace $start 0x5fffc end mark]

proc spoil_patch {} { poke [expr {[entry 3 offset] + 100}] damage }
proc make_gaps {} { foreach type {22 19} { nvm erase [entry $type number] } }
set patch [entry 3 number]

set writers [list \
    {nvm upgrade -F -cfw cfw.bin} {}          contents \
    {nvm upgrade -F -cfw fw.pkg}  {}          contents \
    "nvm crc -fix $patch"         spoil_patch contents \
    {nvm dir cleanup}             make_gaps   directory \
    {nvm prg 0 image.bin}         {nvm blank} low_bytes \
    {nvm fill 0x3000 0x1000 inc}  {}          low_bytes \
    {nvm blank}                   {}          low_bytes \
    {nvm clear}                   {}          low_bytes \
]
