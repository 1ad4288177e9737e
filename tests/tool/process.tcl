# Tests the programs from outside, as a person or a production line starts them: options, pipes, signals and exit codes.
set folder [pwd]
file link programs [file dirname [file link fw]]
set programs [string map {{ } {\ }} $folder/programs] ;# the path, for commands that run in the system's shell
set env(TERM) xterm ;# a CI server may have none, and the tool clears the screen only of a terminal that it knows

# Runs one of our programs with INPUT. Returns its exit code, and what it has printed after the banner.
proc run {program input args} {
    set code 0
    if {[catch { exec $::folder/programs/$program {*}$args << $input 2>@1 } text options]} {
        set code [lindex [dict get $options -errorcode] 2]
    }
    regsub {\nchild process exited abnormally$} $text {} text
    return [list $code [regsub {^UEFI tdwxmt_x64[^\n]*\n[^\n]*\n\n*} $text {}]]
}

# This test uses a small project that only copies a file, because a build of the real project takes minutes.
test a_copied_checkout_with_its_build_folder_builds_itself {and prints its warnings} -body {
    file mkdir old/.ci
    exec grep -v {^ *install_missing } [file dirname [info script]]/../../.ci/build > old/.ci/build ;# it may ask for a password
    file attributes old/.ci/build -permissions 0755
    exec cat > old/CMakeLists.txt << {cmake_minimum_required(VERSION 3.25)
        project(copy NONE)
        add_custom_target(copy ALL COMMAND cmake -E copy ${CMAKE_SOURCE_DIR}/name ${CMAKE_BINARY_DIR}
                                   COMMAND cmake -E echo a warning)}
    lmap name {old new} {
        if {$name eq "new"} { exec cp -r old new }
        exec echo $name > $name/name
        set printed [exec env CDPATH=$folder $name/.ci/build $folder/$name/build all 2>@1]
        list [exec cat $name/build/name] [lindex [split $printed \n] end]
    }
} -result {{old {a warning}} {new {a warning}}}

test real_microcode_gets_a_header_and_no_other_file_changes {} -body {
    file mkdir microcode
    file copy [file dirname [info script]]/../../microcode/generate.tcl microcode
    write_file real 123456789
    set written [lmap name {qscf qsce} {
        exec [info nameofexecutable] microcode/generate.tcl $name real 0xD10C
        binary scan [read_file microcode/$name.bin] iiiia* version second third last bytes
        list [format %X $version] [format %X $second] [format %X $third] $last $bytes
    }]
    list $written [lsort [glob -tails -directory microcode *]]
} -result {{{D10C 9 29B1 0 123456789} {D10C 29B1 9 0 123456789}} {generate.tcl qsce.bin qscf.bin}}

test piped_commands_print_no_prompt {} -body {
    run tdwxmt "puts hi\nset x 1\nputs \$nothing\nrename nothing x\nexit 3" -no_pci
} -result [list 3 "hi\ncan't read: no such variable\ncan't rename \"nothing\": command doesn't exist"]

test output_is_utf8_in_every_locale {} -body {
    exec sh -c "printf 'puts \[string length \\303\\251]\\303\\251' |
        LC_ALL=C $programs/tdwxmt -no_pci | tail -n 1 | od -An -tx1"
} -result { 31 c3 a9 0a}

test options_reach_the_scripts {} -body {
    run tdwxmt "puts \$sys(ARGS)/\$sys(SEL_BUS)/\$sys(NO_PCI)/\$sys(DO_DEF_SEL)/\$argc" \
        -no_pci -arg a b -bus 1:2 -noinit
} -result {0 {a b/1 2/1/0/7}}

test options_without_values {} -body {
    list [run tdwxmt {puts $sys(ARGS)/$sys(SEL_BUS)} -no_pci -bus 3] \
        [run tdwxmt {puts [string length $sys(ARGS)]} -no_pci -arg {*}[lrepeat 4000 [string repeat x 100]]]
} -result {{0 {/0 3}} {0 79}}

test requests_without_pci_tell_what_they_lack {} -body {
    run tdwxmt "catch fw_sync m; puts \$m\ncatch test_hwrm_ver_get m; puts \$m" -no_pci
} -result [list 0 "this works only over PCI\nthis works only over PCI"]

foreach {bus adapters complaint} {59 2 0  0x3B 2 0  0:59 2 0  58 NONE 0  4294967295 NONE 0
                                  3B NONE 1  08 NONE 1  073 NONE 1  x:59 NONE 1  0: NONE 1} {
    test only_adapters_on_bus_$bus {} -body {
        set text [lindex [run tdwxsh {puts $current(TOTAL_DEV)} -bus $bus] 1]
        list [lindex [split $text \n] end] [regexp {^-bus: ".*" is no \w+ number} $text]
    } -result [list $adapters $complaint]
}

test commands_that_change_devices_ask_for_full_access {} -body {
    run tdwxsh "output inform\ndevice vf_list\noutput fatal\nset sys(OS_DRV) 1\npci init"
} -match glob -result "0 {*Has full access? 1\nError: Device used by OS driver. Command disabled.}"

test folders_are_those_of_the_start {} -body {
    run tdwxmt {puts [list $sys(DIAG_ROOT) $sys(FW_ROOT) $env(TCLLIBPATH)]} -no_pci
} -result [list 0 [list $folder $folder/fw [list $folder/tcllib]]]

test packages_in_that_folder_are_a_stranger_s {} -setup {
    file mkdir tcllib
    foreach name {tclIndex pkgIndex.tcl} {
        set file [open tcllib/$name w]
        puts $file "puts {run: $name}"
        close $file
    }
} -body {
    run tdwxmt "catch {package require nothing}\nputs \[package require msgcat]" -no_pci
} -cleanup { file delete -force tcllib } -match regexp -result {^0 1[.\d]+$}

test without_start_tcl_the_words_go_to_a_script {} -body {
    file mkdir other
    cd other
    run tdwxmt {} {[exit 7]} {$x;}
} -cleanup { cd $folder } -match glob -result {45 {cmd: tdwxbwr \[exit 7\] $x; 
tdwxbwr: error 45: bad argument "\[exit 7\]"*}}

test adapters_that_nobody_set_up_are_not_reset {} -body { run tdwxsh "puts on" -noinit } -result {0 on}

test without_an_adapter_pcicfg_leaves_the_computer_alone {} -body {
    run tdwxsh {puts [catch ep_parent][catch check_aer_errs][catch { pcicfg write 4 7 }]} -bus 58
} -match glob -result {0 {*no adapter was found on PCI. With -bus, *111}}

test without_an_adapter_a_reset_says_so {} -body {
    run tdwxsh {catch { reset rodod } reason; puts $reason} -bus 58
} -match glob -result {0 {*no adapter was found on PCI*}}

test without_a_selected_device_pcicfg_works_on_the_last_one {} -body {
    run tdwxsh {puts [pci setdut]} -noinit
} -result {0 {0 59 0 1}}

test the_end_runs_a_scripts_mcp_and_nothing_that_only_begins_so {} -body {
    lmap name {mcp mcpFlr} {
        run tdwxsh "proc $name word { puts \$word }; set tcl_prompt1 {}; set tcl_interactive 1; exit" -noinit
    }
} -result {{0 run} {0 {}}}

test a_run_at_a_terminal_waits_for_no_reader {} -body {
    catch { exec script -qec "$programs/tdwxmt -nothing" /dev/null </dev/null } text options
    list [lindex [dict get $options -errorcode] 2] [regexp {Usage: tdwxmt} $text] [regexp {more\.\.\.} $text]
} -result {45 1 0}

test errors_without_a_reader_are_dropped {} -body {
    run tdwxmt "close stderr\nputs -printlevel NONE x\nnothing\nputs on" -no_pci
} -result {0 on}

test a_long_line_is_refused_and_the_next_one_runs {} -body {
    set long "set x [string repeat a 1018]"
    run tdwxmt "$long\nputs \[string length \$x]\n${long}b\nputs \[string length \$x]" -no_pci
} -result [list 0 "1018\nCommand is too long! please truncate into two commands.\n1018"]

test a_start_file_that_cannot_be_read_is_not_missing {} -body {
    exec sh -c "mkdir loop; cd loop; ln -s start.tcl start.tcl; echo 'puts on' | $programs/tdwxmt -no_pci | tail -n 1"
} -result on

test an_unfinished_command_is_reported {} -body {
    run tdwxmt "puts \"open\nputs next" -no_pci
} -result [list 0 "end of input inside a command: puts \"open\nputs next"]

test a_log_on_a_full_disk_is_refused {} -body {
    run tdwxmt "puts \[catch {log open /dev/full}\]\nputs b" -no_pci
} -result [list 0 "can't write /dev/full: No space left on device; log closed\n1\nb"]

test a_log_that_outgrows_the_limit_of_files_is_closed {} -body {
    exec sh -c "ulimit -f 1; $programs/tdwxmt -no_pci 2>&1" << "log open large.log\nputs \[string repeat x 2000]\nputs on"
} -match glob -result "*can't write large.log: File too large; log closed\nx*x\non"

test output_to_a_full_disk_ends_the_tool_with_a_word {} -body {
    exec sh -c "echo 'puts a; puts b' | $programs/tdwxsh 2>&1 >/dev/full; echo \$?"
} -result "can't write the output: No space left on device\n1"

test a_last_word_that_is_lost_is_no_success {} -body {
    set pipe [open "|$programs/tdwxmt -no_pci 2>/dev/null" r+]
    fconfigure $pipe -buffering line
    puts $pipe {puts started}
    while {[gets $pipe] ne "started"} {}
    close $pipe read
    puts $pipe {puts -nonewline x; exit 0}
    list [catch { close $pipe } - options] [lindex [dict get $options -errorcode] 2]
} -result {1 1}

# Starts the tool with SCRIPT, and presses Ctrl-C when SCRIPT waits. Returns the exit code of the tool, and the content
# of a file that was still open.
proc interrupted_in {script} {
    file delete started kept
    set pipe [open "|$::programs/tdwxsh 2>@1" r+]
    puts $pipe "set f \[open kept w\]; puts -nonewline \$f data; close \[open started w\]; $script"
    flush $pipe
    set reaches {{pid state} {
        for {set n 0} {$n < 1000} {incr n} {
            if {[file exists started] && [lindex [exec cat /proc/$pid/stat] 2] eq $state} { return 1 }
            after 10
        }
        return 0
    }}
    apply $reaches [pid $pipe] S
    exec kill -INT [pid $pipe]
    if {![apply $reaches [pid $pipe] Z]} { exec kill -KILL [pid $pipe] }
    catch { close $pipe } - options
    return [list [lindex [dict get $options -errorcode] 2] [exec cat kept]]
}

exec mkfifo fifo
foreach {name script} {
    blocked_output {while 1 {puts x}}
    a_silent_fifo  {gets [open fifo r+]}
    a_full_fifo    {set f [open fifo r+]; while 1 {puts $f x}}
    a_lonely_fifo  {open fifo}
} {
    test ctrl_c_gets_through_$name {} -body { interrupted_in $script } -result {1 data}
}

test ctrl_c_ends_a_loop_with_the_devices_given_back {} -body {
    set pipe [open "|$programs/tdwxsh 2>@1" r+]
    fconfigure $pipe -buffering line
    puts $pipe {log open ended.log; puts started; while 1 {}}
    while {[gets $pipe] ne "started"} {}
    exec kill -INT [pid $pipe]
    list [catch { close $pipe } - options] [lindex [dict get $options -errorcode] 2] [file size ended.log]
} -match glob -result {1 1 [1-9]*}

test ctrl_c_ends_the_tool_with_the_program_that_it_runs {} -body {
    run tdwxmt "catch {exec {kill -INT \$\$}}\nputs alive" -no_pci
} -result {1 {}}

test ctrl_c_during_a_request_ends_the_tool_before_its_next_command {} -body {
    lindex [run board_shell "load {} Board; board fail interrupt\ncatch {device refresh}\nexit 0"] 0
} -result 1

test after_ctrl_c_the_operator_reads_what_to_do {} -setup { set env(TDWX_BOARD) "nimbra interrupt after=60" } -body {
    lassign [run tdwxmt {} -sysop] code text
    list $code [regexp -all {run the same command again} $text]
} -cleanup { unset env(TDWX_BOARD) } -result {1 1}

# Ctrl-C is pressed when a test has written to the board for the first time. The test must then restore the board before
# the tool ends, because the next run needs the board as it was.
foreach {board suite write look} {
    nimbra rmu_lpbk             reg    {reg read 0x34266a0}
    nimbra {regtest -b bmtbm}   reg    {reg read [lindex [_regtest::storage_of bmtbm registers] 1]}
    nimbra pcitest              pcicfg {list [pcicfg read 4 2] [pcicfg read 0x10]}
    tavik  hdma                 reg    {reg read 0xc0028304}
    nimbra {pmi_reg_read 0 0}   reg    {reg read 0x250000}
} {
    test ctrl_c_waits_until_[lindex $suite 0]_has_put_the_board_back {} -body {
        set env(TDWX_BOARD) $board
        lassign [run tdwxsh "proc mcp word { puts =>\[$look] }; mcp -
            proc stab {command args} {
                if {\[lindex \$command 1] ne {write} || \[lindex \$command 3] == 0} return
                trace remove execution $write leave stab
                catch { exec {kill -INT \$\$} }
            }
            trace add execution $write leave stab
            $suite
            puts alive"] code text
        set seen [regexp -all -inline -line {^=>.*} $text]
        list $code [llength $seen] [llength [lsort -unique $seen]] [regexp alive $text]
    } -cleanup { unset env(TDWX_BOARD) } -result {1 2 1 0}
}

test a_reader_that_leaves_ends_the_program {} -body {
    exec sh -c "(echo 'while 1 {puts x}' | $programs/tdwxsh 2>&1; echo \$? > code) | head -n 20 > /dev/null"
    exec cat code
} -result 1

# Runs the production tool at a terminal, and returns what the terminal shows. AHEAD is typed at once. DIALOGUE is a
# list of TEXT TYPED ...: when the terminal shows TEXT, TYPED is typed.
proc at_terminal {words ahead dialogue} {
    set pipe [open "|script -qec {$::programs/tdwxmt $words} /dev/null" r+]
    fconfigure $pipe -translation binary -blocking 0 -buffering none
    puts -nonewline $pipe $ahead
    set shown {}
    set from 0
    foreach {text typed} [list {*}$dialogue {the end} {}] {
        for {set n 0} {[set at [string first $text $shown $from]] < 0 && $n < 2000 && ![eof $pipe]} {incr n} {
            after 10
            append shown [read $pipe]
        }
        if {$at < 0} break
        set from [expr {$at + [string length $text]}]
        puts -nonewline $pipe $typed
    }
    if {![eof $pipe]} { exec kill [pid $pipe] }
    catch { close $pipe }
    return $shown
}

set swap {or type "exit"}
foreach {name ahead typed boards} [list \
    stray_keys              {}     [list $swap \033\033\[A\004\tx\r $swap " \r" $swap "Exit \r"] 1 \
    enter                   {}     [list $swap \r\n $swap EXIT\r] 2 \
    an_early_enter          \r     [list $swap \r $swap exit\r] 2 \
    an_early_code           0011\r [list $swap exit\r] 1 \
    the_end_of_a_code       0011   [list $swap \t\rexit\r] 1 \
    a_code_and_then_enter   {}     [list $swap 0011\t\r $swap \r $swap exit\r] 2 \
    a_code_with_crlf        {}     [list $swap 0011\r\n $swap \r $swap exit\r] 2 \
] {
    test "the_next_board_after_$name" {} -body {
        regexp -all {Result = PASS} [at_terminal {-sysop -none} $ahead $typed]
    } -result $boards
}

# If the screen weren't cleared, the PASS of the last board would stand above the errors of the next one.
test only_a_further_board_clears_the_screen {} -body {
    set shown [at_terminal {-sysop -none -log missing/file} {} [list $swap \r $swap exit\r]]
    lmap screen [lrange [split [string map {\033\[2J \1} $shown] \1] 1 end] {
        regexp -all -inline {can't open|Result = PASS} $screen
    }
} -result {{{can't open} {Result = PASS}} {{can't open} {Result = PASS}}}

test an_answer_counts_as_soon_as_the_question_is_shown {} -body {
    set slow "trace add execution _led_test::key enter {exec sleep 0.1 ;#}"
    set ask "package require _led_test; $slow; puts =\[_led_test::operator_agrees on]\r"
    regexp {=1} [at_terminal -no_pci $ask {{on (y/n)} y =1 exit\r}]
} -result 1

test a_scanner_may_end_its_codes_as_it_likes_and_type_ahead {} -body {
    lmap end [list \r \r\n \t \t\r\n] {
        set shown [at_terminal {-m -none} 001122334401${end}001122334402$end {}]
        regexp -all {Programming MAC addresses \(00:11:22:33:44:0[12]\)} $shown
    }
} -result {2 2 2 2}

test a_slow_scanner_may_send_its_enter_after_the_next_question {} -body {
    regexp -all {MAC\d = } [at_terminal {-m -none} {} [list address: 001122334401\t address: \r001122334402\t]]
} -result 2

test a_run_waits_for_another_one {also if Ctrl-Z is pressed meanwhile} -setup {
    exec printf "mac_addr_pref  =  027D5A\nmac_addr_start =  200000\nmac_addr_end   =  201000\n" > MACID.TXT
} -body {
    set other [open "|flock MACID.TXT cat" r+]
    puts $other locked
    flush $other
    gets $other
    set run [open "|script -qec {$programs/tdwxmt -fmac MACID.TXT -none} /dev/null" r+]
    while {[gets $run line] >= 0 && ![string match Waiting* $line]} {}
    puts -nonewline $run \x1a
    flush $run
    while {[read $run 1] ni {Z {}}} {} ;# the terminal shows ^Z
    close $other
    regexp {Result = PASS} [read $run]
} -cleanup { catch { close $run } } -result 1
