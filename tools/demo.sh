#!/usr/bin/env bash
# Shows the library at its two main jobs: a picture becomes a JPEG file and comes back, a file becomes a .gz file.
#   tools/demo.sh [PICTURE.ppm]
# With KRO_DEMO=windows, the same programs run on kro.dll, under Wine.
set -euo pipefail
picture=${1:+$(realpath "$1")}
cd "$(dirname "$0")/.."

if [ "${KRO_DEMO-}" = windows ]; then
    tools/test.sh windows-examples
    programs=$PWD/build-windows/examples
    run() { tools/wine.sh "$programs/$1.exe" "${@:2}"; }
else
    tools/test.sh examples
    programs=$PWD/build/examples
    run() { "$programs/$1" "${@:2}"; }
fi

results=demo
mkdir -p $results
if [ -z "$picture" ]; then
    picture=$results/picture.ppm
    run picture $picture
fi

printf '\nA picture to JPEG and back: '
run jpeg "$picture" $results/picture.jpg $results/back.ppm
printf 'A file to gzip: '
run gzip "$picture" $results/picture.ppm.gz
gzip -dc $results/picture.ppm.gz | cmp - "$picture"
printf '%d bytes become %d, and gzip unpacks them\n' \
    "$(stat -Lc %s "$picture")" "$(stat -c %s $results/picture.ppm.gz)"
printf 'The results are in %s/%s:\n' "$PWD" $results
ls $results
