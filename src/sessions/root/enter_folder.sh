# shellcheck shell=sh
# Goes into the folder $parent, unless something on its path leads elsewhere than when it was listed. From here on
# entries are named as "./name", so that nothing on a path can lead away any more.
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
