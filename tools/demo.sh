#!/usr/bin/env bash
# Shows which code the library chose for this processor.
set -euo pipefail
cd "$(dirname "$0")/.."
tools/test.sh build >/dev/null
build/tests/host
