#!/usr/bin/env bash
# Runs a 32-bit Windows console program under Wine and returns its exit code. Where the kernel runs no 32-bit programs,
# or where QEMU_CPU names a processor to emulate, qemu runs Wine.
#   tools/wine.sh PROGRAM.exe [arguments]
set -u

wine=/usr/lib/wine/wine  # the loader itself, without Debian's wrapper scripts
server=/usr/lib/wine/wineserver32

die() {
    echo "${0##*/}: $*" >&2
    exit 125
}

[ -x $wine ] || die "needs the Debian package wine32:i386"
export WINEDEBUG=${WINEDEBUG--all}

# If the kernel hands 32-bit programs to qemu, this prints qemu's version instead.
if [ -z "${QEMU_CPU-}" ] && QEMU_VERSION=1 /lib/ld-linux.so.2 --version 2>/dev/null | grep -q '^ld.so'; then
    exec $wine "$@"
fi

# Before version 10, qemu ignored MAP_FIXED_NOREPLACE, and Wine never got past its start.
version=$(qemu-i386 --version 2>/dev/null | sed -n 's/^qemu-i386 version \([0-9]*\).*/\1/p')
[ "${version:-0}" -ge 10 ] || die "needs the Debian package qemu-user, version 10 or newer"

# Every run has a folder and a server of its own, so that runs side by side can't meet.
WINEPREFIX=$(mktemp -d) || exit 125
export WINEPREFIX WINEARCH=win32
trap 'qemu-i386 $server -k 2>/dev/null; rm -rf "$WINEPREFIX"' EXIT
trap 'exit 130' INT
trap 'exit 143' TERM
mkdir -p "$WINEPREFIX/drive_c/windows/system32"

# Console programs need no services, desktop or registry.
export WINEBOOTSTRAPMODE=1 WINEDLLOVERRIDES="wineboot.exe=d"
export WINELOADERNOEXEC=1  # the loader can't execute itself without qemu

qemu-i386 $server -p0 || die "Wine's server did not start"
qemu-i386 $wine "$@"
