# shellcheck shell=sh
# Prints which archive tools a host has.
for tool in tar gzip bzip2 xz zip unzip python3 python; do
  if command -v "$tool" >/dev/null 2>&1; then echo "$tool=1"; else echo "$tool=0"; fi
done
if [ -d /proc/self/fd ]; then echo proc=1; else echo proc=0; fi
echo "uid=$(id -u)"
