#!/usr/bin/env bash
# Builds and tests everything: the Linux library, once more under the sanitizers, and kro.dll under Wine. Installs the
# Debian packages that are missing. With CI=true, as in CI, it fails on warnings, too, and on sources that clang-format
# would change.
#   tools/test.sh [format|native|sanitizers|windows ...]
# The other stages, examples, windows-examples and benchmarks, are for the scripts beside this one.
set -euo pipefail
cd "$(dirname "$0")/.."

build_packages=(cmake ninja-build g++)
packages=("${build_packages[@]}" googletest libgtest-dev qemu-user
          libjpeg62-turbo-dev zlib1g-dev libdeflate-dev libbz2-dev libtiff-dev libopenjp2-7-dev libjxr-dev
          libavcodec-dev libswresample-dev libyuv-dev liblapack-dev)
windows_packages=(g++-mingw-w64-i686-posix qemu-user wine wine32:i386 clang lld llvm)
benchmark_packages=(libbenchmark-dev libopencv-imgproc-dev libswscale-dev libzimg-dev libdivsufsort-dev)

as_root() { if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi; }

install() {
    local missing
    missing=$(dpkg-query -W -f '${db:Status-Status} ${Package}:${Architecture}\n' "$@" 2>&1 | grep -v '^installed' || true)
    [ -z "$missing" ] && return
    echo "Installing: $*"
    [[ "$*" != *:i386* ]] || as_root dpkg --add-architecture i386
    as_root apt-get update -qq
    as_root env DEBIAN_FRONTEND=noninteractive apt-get install -qq -y --no-install-recommends "$@" >/dev/null
}

compile() {  # folder, target, then options for cmake
    cmake -S . -G Ninja -B "$1" -DCMAKE_COMPILE_WARNING_AS_ERROR="${CI:-OFF}" "${@:3}" >/dev/null
    cmake --build "$1" --target "$2" -- --quiet
}

check() { ctest --test-dir "$1" --parallel "$(nproc)" --output-on-failure --progress; }

examples() {
    install "${build_packages[@]}"
    compile build examples
}

benchmarks() {
    install "${packages[@]}" "${benchmark_packages[@]}"
    compile build benchmarks
}

format() {
    install clang-format-19
    find include src tests bench examples -name '*.[ch]' -o -name '*.cpp' | xargs clang-format-19 --dry-run --Werror
}

native() {
    install "${packages[@]}"
    compile build all
    check build
}

sanitizers() {
    install "${packages[@]}"
    compile build-sanitizers all -DKRO_SANITIZE=ON
    check build-sanitizers
}

# On an old processor, or where the kernel runs no 32-bit programs, Wine runs in qemu. That takes version 10, which Debian
# 12 has among its backports.
install_emulator() {
    dpkg --compare-versions "$(dpkg-query -W -f '${Version}' qemu-user)" ge 1:10 && return
    echo "Installing: qemu-user from the backports"
    local dir suite
    dir=$(mktemp -d)
    suite=$(. /etc/os-release && echo "$VERSION_CODENAME-backports")
    chmod 755 "$dir"
    mkdir -p "$dir"/{lists,cache/archives}/partial
    sed "/^$/q; s/^Suites:.*/Suites: $suite/" /etc/apt/sources.list.d/debian.sources >"$dir/backports.sources"
    # Sources and lists of its own, so that the machine's stay as they are.
    local apt=(apt-get -qq -o Dir::Etc::sourcelist=/dev/null -o "Dir::Etc::sourceparts=$dir"
               -o "Dir::State::lists=$dir/lists" -o "Dir::Cache=$dir/cache")
    as_root "${apt[@]}" update
    as_root "${apt[@]}" install -y --no-install-recommends "qemu-user/$suite" >/dev/null
    as_root rm -r "$dir"
}

windows-examples() {
    install "${build_packages[@]}" "${windows_packages[@]}"
    install_emulator
    compile build-windows examples --toolchain cmake/windows32.cmake
}

windows() {
    install "${packages[@]}" "${windows_packages[@]}"
    install_emulator
    compile build-windows all --toolchain cmake/windows32.cmake
    check build-windows
}

[ $# -gt 0 ] || set -- ${CI:+format} native sanitizers windows
for stage; do
    printf '\n== %s\n' "$stage"
    SECONDS=0
    "$stage"
    printf '== %s: %d s\n' "$stage" "$SECONDS"
done
