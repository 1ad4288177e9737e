#!/bin/sh
# run.sh [NAME ...] searches for faults, for FUZZ_SECONDS seconds with each name. Without names, it uses all of them. A
# name is one of these:
#   - a fuzz target, such as package
#   - MODULE/unit: the C++ tests of a module that use random input (the Noise suites)
#   - MODULE/FILE: a file of Tcl tests whose name ends in noise.test
set -e
source=$(CDPATH= cd "$(dirname "$0")/../.." && pwd)
seconds=${FUZZ_SECONDS:-120}
cd "$source/tests"

all_names() {
    ls fuzz/*.cpp | sed 's|fuzz/\(.*\)\.cpp|\1|'
    grep -rl --include='*_test.cpp' '"noise.h"' . | sed 's|\./\([^/]*\)/.*|\1/unit|' | sort -u
    find . -name '*noise.test' | sed 's|\./\([^/]*\).*/\(.*\)\.test|\1/\2|'
}

# The fuzzer keeps the inputs that it finds in the build folder. Without -use_value_profile, it gets stuck where a
# parser compares 16 bits with a fixed value.
fuzz() {
    folder=$source/build/fuzz
    ALSO_INSTALL="clang libclang-rt-dev" PROJECT=tests/fuzz \
        "$source/.ci/build" "$folder" "$1" -DCMAKE_CXX_COMPILER=clang++
    mkdir -p "$folder/$1.corpus"
    "$folder/$1" -use_value_profile=1 -max_total_time="$seconds" -timeout=10 -artifact_prefix="$folder/$1." \
        "$folder/$1.corpus" "fuzz/$1" >"$folder/$1.log" 2>&1 || {
        tail -60 "$folder/$1.log"
        echo "$1 failed: repair the fault, and keep the input in tests/fuzz/$1/"
        exit 1
    }
    echo "$1: $(tail -1 "$folder/$1.log")"
}

reseed() {
    folder=$source/build/sanitised
    "$source/.ci/build" "$folder" "test_${1%%/*}" -DTDWX_SANITIZE=ON
    end=$(($(date +%s) + seconds))
    seed=$(($(date +%s) % 1000000 * 1000))
    runs=0
    until [ "$(date +%s)" -gt $end ]; do
        runs=$((runs + 1))
        TDWX_SEED=$((seed + runs)) GTEST_FILTER='*Noise.*' ctest --test-dir "$folder" --output-on-failure \
            --no-tests=error --timeout 600 -R "^$1\$" >"$folder/noise.log" || {
            cat "$folder/noise.log"
            echo "$1 failed; again with: TDWX_SEED=$((seed + runs)) ./test $1"
            exit 1
        }
    done
    echo "$1: $runs seeds"
}

for name in ${*:-$(all_names)}; do
    case $name in
    */*) reseed "$name" ;;
    *) fuzz "$name" ;;
    esac
done
