# console.tcl FIRST LINES TERMINAL COMMAND ...: starts the emulated computer with COMMAND, and runs the script FIRST in
# its UEFI shell. What the console shows from then on is printed. The input is typed at the computer's serial console.
#   LINES      is 0 if a person types the lines for the shell. Otherwise, the shell's next prompt is the end
#   TERMINAL   is 1 if the output is a terminal. A file or a pipe gets no escape sequences
set command [lassign $argv first lines terminal]
set computer [open |[concat $command 2>@1] r+]
fconfigure $computer -blocking 0 -buffering none -translation binary
fconfigure stdin -blocking 0 -translation binary
fconfigure stdout -buffering none -translation binary

# Ends this script, and so the computer. If this isn't the usual end, MESSAGE says why.
proc end {{message {}}} {
    if {$message ne {}} { catch { puts stderr "\n$message" } } ;# perhaps nobody reads the output any more
    exit [expr {$message ne {}}]
}

proc show {text} {
    if {$::terminal} {
        set text [wrap $text]
    } else {
        regsub -all {\x1b\[[\d;?=]*[A-Za-z]|[\r\0\b]} $text {} text
    }
    if {[catch { puts -nonewline $text }]} end ;# nobody reads the output any more
}

# Returns TEXT with a line end after the 80th column, where the firmware continues in the next row. A terminal does so only
# if it has 80 columns, and only when the next character arrives.
set column 0
proc wrap {text} {
    global column
    set wrapped {}
    foreach {- part control} [regexp -all -inline {([^\x1b\r\n\b]*)(\x1b\[[\d;?=]*[A-Za-z]|[\r\n\b]|$)} $text] {
        while {$column + [string length $part] >= 80} {
            append wrapped [string range $part 0 79-$column] \r\n
            set part [string range $part 80-$column end]
            set column 0
        }
        append wrapped $part $control
        incr column [string length $part]
        if {$control eq "\r"} { set column 0 }
        if {$control eq "\b" && $column > 0} { incr column -1 }
        if {[regexp {;(\d+)H} $control - place]} { set column [expr {[scan $place %d] - 1}] }
    }
    return $wrapped
}

# While the computer starts, keys are typed when its console shows certain texts: TEXT KEYS ... The last text is from the
# script FIRST, which clears the screen. Before FIRST is typed, a Delete key finds out which terminal the firmware
# expects: see `translate_keys`.
set start [list {Press } "\x1b " {Shell> } "\x1b-\r" {Shell> } "$first\r" "\x1b\[2J" {}]
set unread {} ;# what the computer has sent, and hasn't been shown yet

# `over` matches what the console shows at the end: when the shell has ended, the firmware looks for another program. If
# lines were given, the shell's next prompt is the end too. `partial` matches the beginning of such a text or of an
# escape sequence, which isn't printed before the rest has arrived.
set over {BdsDxe: }
set partial {B[dsDxe:]*|\x1b[^A-Za-z]*|!+ ?X?6?4?}
if {$lines} {
    append over {|\x1b\[\d+;0*1H(?:\x1b\[\d+m)+(?:Shell|FS\d+:[^\r\n]*)> }
    append partial {|\x1b\[\d+;0*1H(?:\x1b\[?\d*m?)*(?:[SF][^\r\n]*)?}
}

proc receive {} {
    global computer start unread lines terminal over partial
    append unread [read $computer]
    if {[eof $computer]} {
        show $unread
        end [expr {$start ne {} || $lines ? "The emulated computer has crashed, or was switched off." : {}}]
    }
    expect_output
    while {$start ne {}} {
        if {[regexp {to select boot device} $unread]} { # Newer firmware shows a menu first. The shell is its third row.
            puts -nonewline $computer "\x1b\[B\x1b\[B\r"
            set unread {}
            set start [list {Press } "\x1b " {*}$start]
        }
        lassign $start text keys
        if {[set place [string first $text $unread]] < 0} return
        if {[regexp {'[^']*-[^']*'} [string range $unread 0 $place]]} { translate_keys $::pc_ansi }
        set unread [string range $unread $place+[string length $text] end]
        puts -nonewline $computer $keys
        set start [lrange $start 2 end]
        if {$start ne {}} continue
        fileevent stdin readable type
        # The firmware moves the cursor to fixed places of a screen with 25 lines. So a larger terminal may scroll only
        # its first 25 lines.
        if {$terminal} { show "\x1b\[1;25r\x1b\[2J" }
    }

    if {[regexp "^(.*?)(?:$over)" $unread - last]} {
        show $last
        end
    }
    if {[string match {*!!!! X64 *} $unread]} { after 1000 end {"The emulated computer has crashed."} }
    regexp "^(.*?)($partial)?\$" $unread - text unread
    show $text
}

# The firmware expects the keys of an old terminal, so those of today's terminals have to be translated. Some versions of
# the firmware expect a VT-UTF8 terminal. The others expect a PC ANSI terminal: they don't know the Delete key of VT-UTF8,
# and show its text.
set vt_utf8 {OP 1  OQ 2  OR 3  OS 4  [15~ 5  [17~ 6  [18~ 7  [19~ 8  [20~ 9  [21~ 0
             OH h  [H h  [1~ h  OF k  [F k  [4~ k  [2~ +  [3~ -  [5~ ?  [6~ /}
set pc_ansi {OP [M  OQ [N  OR [O  OS [P  [15~ [Q  [17~ [R  [18~ [S  [19~ [T  [20~ [U  [21~ [V
             OH [H  [1~ [H  OF [F  [4~ [F  [2~ [L  [3~ [X  [5~ [I  [6~ [G}
proc translate_keys {table} {
    set ::keys [list \x7f \b]
    foreach {today old} $table { lappend ::keys \x1b$today \x1b$old }
}
translate_keys $vt_utf8

proc type {} {
    puts -nonewline $::computer [string map $::keys [read stdin]]
    if {[eof stdin]} {
        fileevent stdin readable {}
        expect_output
    }
}

# If nobody can type anything, a computer that shows nothing for a long time has stopped for ever.
proc expect_output {} {
    after cancel give_up
    if {$::start ne {} || [eof stdin]} { after 600000 give_up }
}
proc give_up {} { end "The emulated computer has shown nothing for ten minutes, so it was switched off." }

fileevent $computer readable receive
expect_output
vwait forever
