# shellcheck shell=sh
# Gives a complete archive or folder its name. Fails if the name is taken. If a folder of that name is created at the
# last moment, the archive ends up in there, which is why its own name must be random. Runs after guards.sh.
publish() { # path name
  # Folders have no hard links, and files not on every disk.
  if ln -n -- "$1" "./$2" 2>/dev/null; then
    rm -f -- "$1"
  else
    ! vostel_exists "$2" && mv -- "$1" "./$2" || return
  fi
  if [ -e "./$2/${1##*/}" ]; then
    rm -rf -- "./$2/${1##*/}"
    return 1
  fi
  sync . 2>/dev/null || :
}

# Removes what was left in the working folder when the host was shut down in the middle. Nothing in it has changed for an
# hour.
remove_leftovers() {
  # Another rm could follow a link that replaces a folder meanwhile.
  [ "$(id -u)" != 0 ] || rm --version 2>/dev/null | grep -q 'GNU coreutils' || return 0
  for left in ./.vostel-archive-*; do
    recent=$(find "$left" ! -cmin +60 2>/dev/null) && [ -z "$recent" ] && rm -rf -- "$left" 2>/dev/null
  done
}
