# shellcheck shell=sh
# shellcheck disable=SC3013 # every shell that hosts have as sh knows -ef

# Gives a finished archive its name by a hard link. Fails if the name is taken. If a folder of that name is created at
# the last moment, ln links the archive into that folder; this removes the link again, which is why the archive's own
# file name must be random.
publish_archive() { # archive name
  ln -n -- "$1" "$2" 2>/dev/null || return
  if [ "$1" -ef "$2" ]; then return; fi
  rm -f -- "$2/${1##*/}"
  return 1
}
