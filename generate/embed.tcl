# Writes files into C++ source code, so that the program contains them.
#   tclsh embed.tcl library OUTPUT FOLDER     writes all files of the Tcl library that is in FOLDER: scripts, messages
#                                             and encodings
#   tclsh embed.tcl microcode OUTPUT FOLDER   writes all microcode images that are in FOLDER
#   tclsh embed.tcl scripts OUTPUT ORDER      writes the scripts that the file ORDER lists, in this order. The scripts
#                                             are in the folder of ORDER, or the build has written them to the folder of
#                                             OUTPUT. If a script is in neither folder, its text is empty. For most of
#                                             these scripts, the program sets constants: see registers/constants.tcl

proc literal {text} {
    set map {\\ {\\} \" {\"} \n "\\n\"\n\"" \r {\r} \t {\t} ? {\?}}
    set text [string map $map $text]
    # All characters that aren't plain text are written as three octal digits.
    set out {}; set from 0
    foreach span [regexp -all -inline -indices {[^\n -~]} $text] {
        set at [lindex $span 0]
        append out [string range $text $from $at-1] [format {\%03o} [scan [string index $text $at] %c]]
        set from [expr {$at + 1}]
    }
    return "\"$out[string range $text $from end]\""
}

proc bytes {path} {
    set file [open $path rb]
    set text [read $file]
    close $file
    return $text
}

proc files {folder} {
    set found [glob -nocomplain -directory $folder -types f *.tcl *.tm *.msg *.enc *.bin tclIndex]
    foreach inner [glob -nocomplain -directory $folder -types d *] { lappend found {*}[files $inner] }
    return $found
}

proc row {name text} { return "    {[literal $name], {[literal $text], [string length $text]}},\n" }

lassign $argv kind output from
set rows {}
if {[file isdirectory $from]} {
    set names [lmap path [files $from] { string range $path [string length $from]+1 end }]
    foreach name [lsort $names] { append rows [row $name [bytes $from/$name]] }
} else {
    set named {}
    foreach path [files [file dirname $from]] { set paths([file tail $path]) $path }
    foreach line [split [bytes $from] \n] {
        set name [string trim [regsub {#.*} $line {}]]
        if {$name eq ""} continue
        set path [file join [file dirname $output] $name]
        if {[info exists paths($name)]} { set path $paths($name); lappend named $name }
        append rows [row $name [expr {[file exists $path] ? [bytes $path] : ""}]]
    }
    foreach name [array names paths] { if {$name ni $named} { error "$name is missing in $from" } }
}

set file [open $output wb]
puts $file "#include \"shell/embedded/archive.h\"\n\nnamespace {\nconst shell::embedded files\[] = {\n$rows};\n}\n"
puts $file "const std::span<const shell::embedded> shell::${kind}_files = files;"
close $file
