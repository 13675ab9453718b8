# shellcheck shell=sh
# Lists the archive $archive, or unpacks it into the new folder $name in $parent, by $tool. For tar, $filter is the
# option that decompresses it.
# As root, $parent must not lead through a link, and $folder_moved says so.
: "${task:?}" "${tool:?}" "${archive:?}" "${filter=}" "${python_program=}" "${parent=}" "${name=}" "${folder_moved=}"

# Without such a locale unzip spells names of other scripts in its own way, and some tars do.
utf8=$(locale -a 2>/dev/null | grep -i -E '^(C|en_US)\.utf-?8$' | head -n 1)
export LC_ALL="${utf8:-C.UTF-8}"

refuse() { # message
  printf '%s\n' "$1"
  exit 3
}

# The archive comes in by standard input: its name may look like an option, or like another host's.
list_tar() {
  literal=
  if tar --version 2>/dev/null | grep -q GNU; then literal=--quoting-style=literal; fi
  # shellcheck disable=SC2086 # each may be none
  tar $literal -t $filter -f - <"$archive"
}

unpack() {
  case $tool in
    tar)
      # shellcheck disable=SC2086
      tar -x -o --no-same-permissions $filter -f - <"$archive" || return
      # As root these would be somebody else's doors into the host.
      find . ! -type l \( -perm -4000 -o -perm -2000 \) -exec chmod ug-s {} + &&
        find . \( -type b -o -type c \) -exec rm -f {} +
      ;;
    unzip)
      unzip -qo "$archive" -d .
      [ $? -le 1 ] # 1 is a mere warning
      ;;
    *) "$tool" -E -s -c "$python_program" extract "$archive" ;;
  esac
}

case $task$tool in
  listtar) list_tar ;;
  listunzip) unzip -Z1 "$archive" ;;
  list*) "$tool" -E -s -c "$python_program" list "$archive" ;;
  *)
    mkdir -p -- "$parent" && cd -P -- "$parent" || exit 1
    if [ -n "$folder_moved" ] && [ "$(pwd -P)" != "$parent" ]; then refuse "$folder_moved"; fi
    if [ -e "./$name" ] || [ -L "./$name" ]; then refuse "Destination already exists: ${parent%/}/$name"; fi
    if [ "$tool" = tar ] && list_tar 2>&1 | grep -E '^/|(^|/)\.\.(/|$)|[Rr]emoving leading' >/dev/null; then
      refuse "Archive contains an unsafe path (absolute or with '..')."
    fi
    # Nobody else gets in before all is as it shall be.
    mkdir -m 700 -- "./$name" || exit 3
    expected=$(pwd -P)
    expected=${expected%/}/$name
    cd -P -- "./$name" || exit 1
    if [ "$(pwd -P)" != "$expected" ] || [ ! -O . ]; then
      refuse 'The destination folder was replaced while it was being created.'
    fi
    if unpack; then
      chmod +rwx . # as the umask allows
    else
      status=$?
      rm -rf -- ./* ./.[!.]* ./..?*
      cd .. && rmdir -- "./$name"
      exit "$status"
    fi
    ;;
esac
