# shellcheck shell=sh
# Gives a complete archive or folder its name. Fails if the name is taken. If a folder of that name is created at the
# last moment, the archive ends up in there, which is why its own name must be random. Runs after guards.sh.
publish() { # path name
  # Folders have no hard links, and files not on every disk.
  ln -n -- "$1" "./$2" 2>/dev/null || { ! vostel_exists "$2" && mv -- "$1" "./$2"; } || return
  [ -e "./$2/${1##*/}" ] || return 0
  rm -rf -- "./$2/${1##*/}"
  return 1
}
