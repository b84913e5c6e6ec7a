#!/usr/bin/env bash
# Times the main functions beside independent libraries, each pair in one program on the same data, and prints a table:
# the best of five runs in microseconds, and our time as a part of the other's.
#   tools/bench.sh [FAMILY ...]     such as jpeg_dct, resize
set -euo pipefail
cd "$(dirname "$0")/.."

tools/test.sh benchmarks

# What to run of each program.
declare -A filters=(
    [resize]='^(Nearest|Linear|Cubic|Lanczos|Super|Antialias).*/C3/(1.500|0.700|0.200)/|[0-9]x[0-9]'
    [warp]='(Rotate30|Perspective)(Nearest|Linear|Lagrange)_C3'
    [lz77]='_(text|program|small_.*)/'
)

[ $# -gt 0 ] || set -- $(cd build/bench && ls -d bench_* | sed s/bench_//)
grep -m 1 'model name' /proc/cpuinfo | sed 's/.*: //'
for family; do
    build/bench/bench_"$family" --benchmark_filter="${filters[$family]-.}" --benchmark_repetitions=5 \
        --benchmark_min_time=0.02 --benchmark_format=csv 2>/dev/null |
        sed 's/"//g; s/,/ /g; s#/min_time:[0-9.]*##; s#/manual_time##; s#/repeats:[0-9]*##' |
        awk -v family="$family" '
            $5 != "ns" && $5 != "us" && $5 != "ms" || $1 ~ /_(mean|median|stddev|cv)$/ { next }
            {
                time = $3 * ($5 == "ns" ? 0.001 : $5 == "ms" ? 1000 : 1)
                if (!($1 in best)) order[++count] = $1
                if (!($1 in best) || time < best[$1]) best[$1] = time
            }
            # A name with one part changed from "kro" is the same job done by another library.
            function without(name, i,    part, n, k, rest) {
                n = split(name, part, "/")
                for (k = 1; k <= n; k++) if (k != i) rest = rest "/" part[k]
                return i ":" rest
            }
            function figure(time) { return sprintf(time < 10 ? "%.3f" : "%.0f", time) }
            END {
                for (c = 1; c <= count; c++) {
                    n = split(order[c], part, "/")
                    for (i = 1; i <= n; i++) if (part[i] == "kro") ours[without(order[c], i)] = order[c]
                }
                for (c = 1; c <= count; c++) {
                    n = split(order[c], part, "/")
                    for (i = 1; i <= n; i++) {
                        key = without(order[c], i)
                        if (part[i] ~ /^kro/ || !(key in ours)) continue
                        job = substr(key, length(i) + 3)
                        printf "%-22s %-34s %10s   %-14s %10s   %.2f\n", family, job, figure(best[ours[key]]), part[i],
                            figure(best[order[c]]), best[ours[key]] / best[order[c]]
                    }
                }
            }'
done
