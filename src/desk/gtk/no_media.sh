#!/bin/sh
# no_media.sh COMPILER OUTPUT: builds a library that stands in for those with which the browser engine speaks
# and reads AVIF images. It has all of their functions, so that every version of the engine can be linked with
# it. Each returns the address of empty memory, which the engine takes for an object or for an error.
set -e
folder=$(pkg-config --variable=libdir webkit2gtk-4.1)
nm -D --defined-only "$folder"/libflite*.so.1 "$folder"/libavif.so.15 |
  awk '$2 == "T" && !/ _/ { print "--defsym=" $3 "=none" }' | sort -u >"$2.functions"
echo 'static long empty[1024]; void* none(void) { return empty; }' |
  "$1" -O2 -fPIC -shared -s -nostdlib -x c - -Wl,@"$2.functions" -o "$2"
