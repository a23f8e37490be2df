#!/bin/bash
# Builds and runs the benchmarks.
#
#   ./bench.sh [NAME...]     all programs in bench/, or the named ones
#   ./bench.sh --help        this text
#
# Each line names a figure, its value, what it aims for, and whether it got there ("ok" or "short").
# Those that fall short come once more at the end, after an empty line.
# Figures are ratios within one run, so that they mean the same on every machine.
. "$(dirname "$0")/build.sh"

[ "$1" = --help ] && { help_of bench.sh; exit; }
[ $# -gt 0 ] || set -- $(basename -s .cpp bench/*.cpp)

{ install_packages test && build default make_content "${@/#/bench_}" && build/content/make_content build/program; } >&2 || exit 1

# The programs log as the viewer does: only their figures are let through.
figures=$(mktemp)
trap 'rm "$figures"' EXIT
set -o pipefail
for name in "$@"; do
    "build/bench/bench_$name" | grep -a --line-buffered -P '^[^\t]+\t[^\t]+\t<[^\t]+\t(ok|short)$' | tee -a "$figures" ||
        stop "bench_$name failed; run build/bench/bench_$name to see its log."
done
grep -aq 'short$' "$figures" && echo && grep -a 'short$' "$figures"
exit 0
