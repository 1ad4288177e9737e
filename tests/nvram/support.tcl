# Procedures for the tests of the NVRAM. They read and write the file that has the board's NVRAM, without the tool.

proc flash {{offset 0} {size 0x400000}} {
    set file [open [glob *.nvram] rb]
    seek $file $offset
    try { read $file $size } finally { close $file }
}

proc poke {offset bytes} {
    set file [open [glob *.nvram] r+b]
    seek $file $offset
    try { puts -nonewline $file $bytes } finally { close $file }
}

# The contents of the board's NVRAM when the test file started.
set factory [read_file [glob *.nvram]]
proc new_board {} { poke 0 $::factory }

# Returns the items in the order of their slots: a dictionary from {TYPE ORDINAL} to the fields of the directory entry.
proc directory {} {
    if {[binary scan [flash 0x2000 12] a4x4i magic count] != 2 || $magic ne "Dir0"} return
    set items {}
    for {set slot 0} {$slot < $count} {incr slot} {
        binary scan [flash [expr {0x2020 + 24 * $slot}] 24] susususuiuiuiuiu type ordinal ext attr offset room size crc
        if {$type == 0} continue
        dict set items [list $type $ordinal] [dict create slot $slot number [incr number] offset $offset room $room \
            size $size crc $crc attr $attr]
    }
    return $items
}

proc entry {type field {ordinal 0}} { dict get [directory] [list $type $ordinal] $field }
proc item {type {ordinal 0}} { flash [entry $type offset $ordinal] [entry $type size $ordinal] }

# Returns the items whose data doesn't match the checksum in their directory entry.
proc damaged_items {} {
    dict keys [dict filter [directory] script {key entry} {
        expr {[zlib crc32 [flash [dict get $entry offset] [dict get $entry size]]] != [dict get $entry crc]}
    }]
}

proc sealed {bytes} { return $bytes[binary format i [zlib crc32 $bytes]] }

# Returns the result of SCRIPT, and drops what SCRIPT prints.
proc quietly {script} {
    printed { set result [uplevel 1 $script] }
    return $result
}

# Returns a firmware image for the processor with the code KIND, and with a version such as {1 2 0 0}.
proc firmware {kind version {size 6000}} {
    sealed [binary format ic4x16c4 0x1A4E5643 [list 0 $kind 19 3] [lreverse $version]][string repeat $kind $size]
}

# Returns a package. ITEMS has four elements for each item: its directive, type, ordinal and data.
proc package_of {items} {
    set count [expr {[llength $items] / 4}]
    set file [binary format a4iia4i4 PKG0 4 12 Man0 [list 20 $count 64 24]]
    set contents {}
    foreach {directive type ordinal data} $items {
        set size [string length $data]
        append file [binary format cx63ssx4iiii [lsearch {install replace create remove patch} $directive] $type $ordinal \
            [expr {32 + 88 * $count + [string length $contents]}] $size $size [zlib crc32 $data]]
        append contents $data
    }
    sealed $file$contents
}

# Returns what SCRIPT prints, and its error message, or "no failure".
proc failure {script} {
    set text [printed { set code [catch { uplevel 1 $script } message] }]
    expr {$code ? "$text$message" : "no failure"}
}

# Runs COMMAND again after it has failed with TEXT. If COMMAND is refused, the command that the message names is run
# first. Returns the error message of the last run, or "no failure".
proc again {command text} {
    set refused [failure $command]
    set fix [expr {[string match {nvm cfg*} $command] ? {nvm crc -fix \d+} : {nvm erase \d+}}]
    if {[regexp "\"($fix)\"" $refused - named]} {
        quietly $named
    } elseif {[string match {*"nvm upgrade -vpd FILE"*} $refused]} {
        write_file vpd.txt [lindex [regexp -inline {\[REVISION.*"\n} $text] 0]
        quietly { nvm upgrade -vpd vpd.txt }
    } else {
        return $refused
    }
    failure $command
}

# Runs COMMAND in another process on this board. Ctrl-C is pressed after as many requests as REQUESTS says. Returns the
# exit status.
proc interrupted {requests command} {
    write_file script "load {} Board; board fail after=$requests interrupt; $command; exit 0\n"
    exec "/proc/[pid]/exe < script > /dev/null; echo \$? > code"
    string trim [read_file code]
}

proc is_untouched {} { string equal [read_file [glob *.nvram]] $::factory }
