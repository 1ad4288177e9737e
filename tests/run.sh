#!/bin/sh
# run.sh PROGRAMS TEST [TCLSH]: runs a test file inside the bench shell, in an empty folder with a board of its own;
# or in tclsh, for what drives the programs from outside.
# A line "# board: WORDS" in the test chooses the board; "# words: ..." starts the production tool with these;
# "# no start.tcl" leaves out the file without which the tool serves a front end.
set -e
board=$(sed -n 's/^# board: //p' "$2")
words=$(sed -n 's/^# words: //p' "$2")
support=$(dirname "$0")/support.tcl
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT
cd "$folder"
ln -s "$1/fw" fw
grep -q '^# no start.tcl' "$2" || touch start.tcl
printf 'source {%s}\nrun_test {%s}\n' "$support" "$2" | TDWX_BOARD=$board "${3:-$1/board_shell}" $words
[ -e complete ] || { echo "FAILED: not every test of $2 ran and passed"; exit 1; }
