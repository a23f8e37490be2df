#!/bin/bash
# Builds and runs the benchmarks.
#
#   ./bench.sh [NAME...]     all programs in bench/, or the named ones
#   ./bench.sh --help        this text
#
# Each line names a figure, its value, what it aims for, and whether it got there ("ok" or "short").
# Figures are ratios within one run, so that they mean the same on every machine.
. "$(dirname "$0")/build.sh"

[ "$1" = --help ] && { help_of bench.sh; exit; }
[ $# -gt 0 ] || set -- $(basename -s .cpp bench/*.cpp)

install_packages test
build default make_content "${@/#/bench_}"
build/content/make_content build/program >/dev/null || exit 1   # some draw the sample anatomy
for name in "$@"; do
    say "$name"
    "build/bench/bench_$name" || exit 1
done
