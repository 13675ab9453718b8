# shellcheck shell=sh
# Lists the archive $archive, or extracts it into the new folder $name in $parent, with $tool. For tar, $filter is the
# option that decompresses it. As root, $parent must not lead through a link; $folder_moved is the error text for that.
: "${task:?}" "${tool:?}" "${archive:?}" "${filter=}" "${python_program=}" "${parent=}" "${name=}" "${folder_moved=}"

# Without a UTF-8 locale, unzip and some versions of tar escape names that aren't ASCII.
utf8=$(locale -a 2>/dev/null | grep -i -E '^(C|en_US)\.utf-?8$' | head -n 1)
export LC_ALL="${utf8:-C.UTF-8}"

refuse() { # message
  printf '%s\n' "$1"
  exit 3
}

# Passes the archive on standard input: tar could take its name for an option or for a file on another host.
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
  # This prints "?" for letters that aren't ASCII.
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

# Removes set-user-ID bits and devices, which some tools restore: through them other accounts could become root.
disarm() {
  find . ! -type l \( -perm -4000 -o -perm -2000 \) -exec chmod ug-s {} + &&
    find . \( -type b -o -type c \) -exec rm -f {} +
}

# Enters the folder $parent and creates what is missing of its path. Root does so one folder at a time: through a link
# in the path it would create folders elsewhere.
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

# Opening a pipe would block forever, and unzip opens "a.zip.zip" when there is no "a.zip".
[ -e "$archive" ] || refuse "No such file or directory: $archive"
[ -f "$archive" ] || refuse "Not a regular file: $archive"

case $task in
  list)
    # Standard output and error arrive as one: warnings would appear among the names, and names in an error text.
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
    # Keeps other accounts out until everything is extracted and checked.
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
