# Toolchain file for kro.dll: cmake -S . -B build-windows --toolchain cmake/windows32.cmake
# The path as given is relative when configured again, and the package test hands it on.
set(CMAKE_TOOLCHAIN_FILE ${CMAKE_CURRENT_LIST_FILE})
set(CMAKE_SYSTEM_NAME Windows)
set(CMAKE_SYSTEM_PROCESSOR i686)
set(CMAKE_C_COMPILER i686-w64-mingw32-gcc-posix)
set(CMAKE_CXX_COMPILER i686-w64-mingw32-g++-posix)
list(APPEND CMAKE_FIND_ROOT_PATH /usr/i686-w64-mingw32)
set(CMAKE_FIND_ROOT_PATH_MODE_LIBRARY ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_INCLUDE ONLY)
set(CMAKE_FIND_ROOT_PATH_MODE_PACKAGE BOTH)  # also where CMAKE_PREFIX_PATH says
# Nothing but the system's own DLLs at run time. Programs don't begin at 0x400000, where qemu puts Wine's loader.
set(CMAKE_EXE_LINKER_FLAGS_INIT "-static -Wl,--image-base=0x1000000")
set(CMAKE_SHARED_LINKER_FLAGS_INIT -static)
set(CMAKE_CROSSCOMPILING_EMULATOR ${CMAKE_CURRENT_LIST_DIR}/../tools/wine.sh)
