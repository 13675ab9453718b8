#!/bin/sh
# no_media.sh COMPILER OUTPUT: builds a library that stands in for those with which the browser engine speaks
# and reads AVIF images. It has all of their functions, so that every version of the engine can be linked with
# it. Each returns 0.
set -e
folder=$(pkg-config --variable=libdir webkit2gtk-4.1)
nm -D --defined-only "$folder"/libflite*.so.1 "$folder"/libavif.so.15 |
  awk '$2 == "T" && !/ _/ { print "--defsym=" $3 "=none" }' | sort -u >"$2.functions"
echo 'void* none(void) { return 0; }' |
  "$1" -O2 -fPIC -shared -s -nostdlib -x c - -Wl,@"$2.functions" -o "$2"
