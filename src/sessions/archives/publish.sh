# shellcheck shell=sh
# shellcheck disable=SC3013 # every shell that hosts have as sh knows -ef

# Gives a finished archive its name by a hard link. Fails if the name is taken. When a folder takes it at the last
# moment, ln links the archive into that folder; this undoes it. The archive's file name has to be a random one.
publish_archive() { # archive name
  ln -n -- "$1" "$2" 2>/dev/null || return
  if [ "$1" -ef "$2" ]; then return; fi
  rm -f -- "$2/${1##*/}"
  return 1
}
