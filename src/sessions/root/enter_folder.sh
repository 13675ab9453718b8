# shellcheck shell=sh
# Enters the folder $parent. Fails if its path leads elsewhere than when it was listed. After this, entries are named as
# "./name", so that no link in a path can lead elsewhere.
: "${parent:?}" "${folder_moved:?}"
export folder_moved # for Python

if ! cd -P -- "$parent" 2>/dev/null; then
  printf '%s\n' "No such file or directory: $parent"
  exit 2
fi
if [ "$(pwd -P)" != "$parent" ]; then
  printf '%s\n' "$folder_moved"
  exit 4
fi
