#!/bin/sh
# desktop.sh PROGRAM: the application's own program for the Windows desktop, with Debian's mingw-w64. Runs in the
# checkout.
set -e
host=x86_64-w64-mingw32
$host-windres native/windows/desktop.rc "$1.o"
$host-g++-posix -std=gnu++17 -O2 -s -static -municode -mwindows -o "$1" native/windows/desktop.cpp "$1.o" \
  -lshell32 -lole32 -luuid -lshlwapi -lpropsys
