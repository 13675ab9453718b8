# shellcheck shell=sh
# Prints which archive tools a host has.
for tool in tar gzip bzip2 xz zip unzip python3 python; do
  found=$(command -v "$tool" 2>/dev/null)
  # On a Mac without developer tools, this one only offers to install them.
  if [ "$found" = /usr/bin/python3 ] && [ "$(uname)" = Darwin ] && ! xcode-select -p >/dev/null 2>&1; then found=; fi
  if [ -n "$found" ]; then echo "$tool=1"; else echo "$tool=0"; fi
done
if [ -d /proc/self/fd ]; then echo proc=1; else echo proc=0; fi
echo "uid=$(id -u)"
