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

# busybox's unzip has no -Z1, and ends with 1 for every error, where others mean a warning.
is_busybox() { unzip --help 2>&1 | grep -q BusyBox; }

list_zip() {
  if ! is_busybox; then
    members=$(unzip -Z1 "$archive")
    status=$?
    case $status$members in '1Empty zipfile.') return 0 ;; esac
    printf '%s\n' "$members"
    [ "$status" -le 1 ]
    return
  fi
  for python in python3 python; do
    if command -v "$python" >/dev/null; then
      "$python" -E -s -c "$python_program" list "$archive"
      return
    fi
  done
  # This shows "?" for letters that aren't ASCII.
  members=$(unzip -l "$archive") || return
  printf '%s\n' "$members" | sed -n 's/^ *[0-9]\{1,\} \{1,\}[0-9-]\{10\} [0-9:]\{5\}   //p'
}

list() {
  case $tool in
    tar) list_tar ;;
    unzip) list_zip ;;
    *) "$tool" -E -s -c "$python_program" list "$archive" ;;
  esac
}

unpack() {
  case $tool in
    tar)
      # shellcheck disable=SC2086
      tar -x -o --no-same-permissions $filter -f - <"$archive"
      ;;
    unzip)
      unzip -qo "$archive" -d .
      status=$?
      if [ "$status" = 1 ] && ! is_busybox; then return 0; fi
      return "$status"
      ;;
    *) "$tool" -E -s -c "$python_program" extract "$archive" ;;
  esac
}

# Removes what some tools restore and what would let other accounts in as root: set-user-ID bits and devices.
disarm() {
  find . ! -type l \( -perm -4000 -o -perm -2000 \) -exec chmod ug-s {} + &&
    find . \( -type b -o -type c \) -exec rm -f {} +
}

# Goes into the folder $parent and makes what is missing of it. Root does so step by step: a link on the way would
# have it make folders elsewhere.
enter_parent() {
  if [ -z "$folder_moved" ]; then
    mkdir -p -- "$parent" && cd -P -- "$parent" || exit 1
    return
  fi
  cd / || exit 1
  rest=${parent#/} reached=
  while [ -n "$rest" ]; do
    step=${rest%%/*}
    rest=${rest#"$step"}
    rest=${rest#/}
    reached=$reached/$step
    if [ ! -d "./$step" ]; then mkdir -- "./$step" || exit 1; fi
    cd -P -- "./$step" || exit 1
    [ "$(pwd -P)" = "$reached" ] || refuse "$folder_moved"
  done
}

# To open a pipe waits for ever, and unzip takes another archive for one that isn't there.
[ -e "$archive" ] || refuse "No such file or directory: $archive"
[ -f "$archive" ] || refuse "Not a regular file: $archive"

case $task in
  list)
    # Both outputs arrive as one, so warnings would stand among the names, and names in an error.
    if members=$(list 2>/dev/null); then
      printf '%s\n' "$members"
    else
      status=$?
      list >/dev/null
      exit "$status"
    fi
    ;;
  *)
    enter_parent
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
    if unpack && disarm; then
      chmod +rwx . # as the umask allows
    else
      status=$?
      find . -type d ! -perm -700 -exec chmod u+rwx {} \; # else they can't be emptied
      find . ! -name . -prune -exec rm -rf -- {} +
      cd .. && rmdir -- "./$name"
      exit "$status"
    fi
    ;;
esac
