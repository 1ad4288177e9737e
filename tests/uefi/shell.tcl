# Tests the tool in the UEFI shell of an emulated computer. This computer starts slowly, so it is started only three
# times, with the same stick: for a series of boards, for what a person does at the keyboard, and for the operator's
# scripts.
if {[auto_execok apt-get] eq {} || $tcl_platform(machine) ne "x86_64"} {
    puts "Skipped: the emulated computer is installed only on Debian, and only on an x86-64 computer."
    exit 77
}
set source [file normalize [file dirname [info script]]/../..]
if {[catch { exec $source/.ci/build $source/build uefi 2>@1 } message]} {
    puts $message
    exit 1
}
set env(STICK) [pwd]/stick
file mkdir stick
file copy $source/bench/MACID.sample stick/MACID.TXT
write_file stick/SERIAL.TXT "serial_number = TDW5550001\n"
file mtime stick/SERIAL.TXT 0 ;# the sample is newer, and still mustn't replace this file

# Runs ./uefi with LINES. DIALOGUE is a list of TEXT TYPED ...: when the console shows TEXT, TYPED is typed. Returns the
# exit code of ./uefi, followed by what it has printed.
proc run_lines {board lines {dialogue {}}} {
    set pipe [open |[list env TDWX_BOARD=$board $::source/uefi {*}$lines 2>@1] r+]
    fconfigure $pipe -translation binary -blocking 0 -buffering none
    set shown {}
    set from 0
    while {![eof $pipe]} {
        after 10
        append shown [read $pipe]
        while {[set place [string first [lindex $dialogue 0] $shown $from]] >= 0 && $dialogue ne {}} {
            set from [expr {$place + [string length [lindex $dialogue 0]]}]
            puts -nonewline $pipe [lindex $dialogue 1]
            set dialogue [lrange $dialogue 2 end]
        }
    }
    fconfigure $pipe -blocking 1
    set code [expr {[catch { close $pipe } - options] ? [lindex [dict get $options -errorcode] 2] : 0}]
    return [list $code $shown]
}

# Returns the rest of each line of TEXT that begins with one of WORDS.
proc values {text words} {
    lmap {- value} [regexp -all -inline -line "^(?:[join $words |])(.+)" $text] { set value }
}

test a_stick_that_is_in_use_is_refused {} -body {
    catch { exec flock stick $source/uefi ver 2>@1 } message
    set message
} -match glob -result {Refused: another ./uefi is using */stick*}

# Here, a script takes the place of the emulated computer.
test a_wide_terminal_shows_a_long_line_as_the_firmware_does {} -body {
    set shown [exec tclsh8.6 $source/src/uefi/console.tcl first 0 1 \
        sh -c {printf "Press Shell> Shell> \033[2J\033[09;71H123456789-123456789-\r\nBdsDxe: "; cat} </dev/null]
    string range $shown [string first H $shown]+1 end
} -result "123456789-\n123456789-"

# Some tests run on firmware that behaves differently.
exec g++ -std=c++20 -O2 -Wall -Wextra -fpic -fno-stack-protector -fcf-protection=none -mno-red-zone -I$source/src \
    -isystem /usr/include/efi -isystem /usr/include/efi/x86_64 -nostdlib -shared -Wl,-Bsymbolic \
    -T $source/src/uefi/loader/loader.lds $source/tests/uefi/odd_firmware.cpp -o odd_firmware.so
exec objcopy -j .text -j .rodata -j .data -j .reloc -O efi-bsdrv-x86_64 odd_firmware.so stick/odd_firmware.efi

# `touch` makes start.tcl newer without a change of its content, and ./uefi must still copy all other files back.
lassign [run_lines "nimbra + nimbra port=1 + nimbra dma + nimbra crystal=900" {
    {touch start.tcl}
    {tdwxmt -sysop -no_swap -bus 1:0x3B -fmac MACID.TXT -sn SERIAL.TXT -vpd -log fs0:\good.log}
    {echo =>%lasterror%}
    {load odd_firmware.efi}
    {tdwxmt -sysop -no_swap -bus 1:0x3C}
    {echo =>%lasterror%}
    {tdwxmt -sysop -no_swap -bus 1:0x3D}
    {echo =>%lasterror%}
    {tdwxmt -sysop -no_swap -bus 1:0x3E}
}] code shown

test a_good_board_passes_and_faulty_ones_fail_also_on_odd_firmware {} -body {
    values $shown {{Result = } {Errorcode = } =>}
} -result {PASS 0x0 FAIL 46 0x2E FAIL 255 0xFF FAIL 446}

test a_code_above_255_becomes_255 {} -body { set code } -result 255

test a_file_gets_plain_text {} -body { regexp -all {[^ -~\n]} $shown } -result 0

test what_the_tool_writes_is_on_the_stick {} -body {
    list [values [read_file stick/good.log] {{Result = }}] [values [read_file stick/MACID.TXT] {{mac_addr_start = +}}]
} -result {PASS 200002}

write_file stick/check.tcl "puts =>\[reg read \$GRC(chip_num)]; puts =>\[string length \xC3\xA4]
    after 10 { set due 1 }; vwait due; clock scan tomorrow; file copy -force at.log c2.log
    puts =>\[catch { exec \"ls \[file normalize at.log]\" }]; puts \"=>a\\x1b\\\[5;10Hb\""
write_file stick/at.log new
write_file stick/c2.log old
lassign [run_lines nimbra {
    {tdwxmt -none}
    tdwxsh
    tdwxsh
    {echo crashed %lasterror%}
    {tdwxsh -no_pci < check.tcl}
    {tdwxmt -I 1}
    {echo never}
} {
    "1:> "       "vpd_show\r"
    "1:> "       "load_drv XMAC_LB\r"
    "1:> "       "puts =>\[llength \[l2pkt_loop \[gen_pkt l3Type ip pktCnt 9]]]\r"
    "1:> "       "\x1bOR\r"
    "1:> "       "lod_drv\r"
    "1:> "       "exit\r"
    "1:> "       "interp recursionlimit {} 1000000; proc f {a b} { lsort -command f {a b} }; f a b\r"
    "A01. Block" \x03
}] code shown

test a_board_keeps_its_identity_when_the_computer_restarts {} -body {
    list {*}[values $shown {{MAC[01] = }}] [regexp TDW5550001 $shown]
} -result {027D5A200000 027D5A200001 1}

test frames_return_again_after_f3_and_a_script_reads_registers_without_pci {} -body {
    lrange [values $shown =>] 0 3
} -result {9 9 0x16d7 1}

test a_script_passes_a_path_to_the_shell_and_moves_the_cursor {} -body {
    lrange [values $shown =>] 4 end
} -result {0 ab}

test a_misspelt_command_is_named {} -body { regexp {invalid command name "lod_drv"} $shown } -result 1

# The loader once gave both files the same number, so Tcl saw no need to copy anything.
test timers_and_dates_work_and_a_file_replaces_another {} -body { read_file stick/c2.log } -result new

test a_crash_of_the_tool_leaves_the_shell_undamaged {} -body { values $shown {{crashed }} } -result 0x8B

test ctrl_c_ends_the_run_and_all_lines {} -body { list $code [regexp never $shown] } -result {1 0}

# The second time, the operator scans the second address of the label.
lassign [run_lines tavik {{cp simulated\tavik.pkg board.pkg} new old {cd simulated}} {
    "serial number:" "TDW1230005\r"
    "MAC address:"   "027D5A200003\r"
}] code shown

test the_exit_code_is_also_right_after_a_change_of_the_folder {} -body { set code } -result 0

test the_scripts_of_the_operator_print_the_label_and_refuse_a_wrong_scan {} -body {
    values $shown {{LABEL [A-Z0-9]+ += } {Stopped with error 2} {GOOD } {BAD }}
} -match glob -result {TDW1230005 02:7d:5a:20:00:02 02:7d:5a:20:00:03 BOARD {10: *} BOARD}

test the_log_has_the_label_too {} -body {
    values [read_file stick/LOG.TXT] {{LABEL SN += } {GOOD }}
} -result {TDW1230005 BOARD}
