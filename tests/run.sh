#!/bin/sh
# run.sh PROGRAMS TEST [TCLSH]: runs the test file TEST in a new folder with a new board. Most files run inside the
# bench shell. If TCLSH is given, the file runs in tclsh: this is for tests that start the tool's programs themselves.
# These lines of a test file change how it runs:
#   "# board: WORDS"   chooses the board, as TDWX_BOARD does
#   "# words: WORDS"   runs the file in the production tool, which gets these options
#   "# no start.tcl"   leaves out the file start.tcl. Without this file, the production tool only does re-programming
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
