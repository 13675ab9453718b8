# shellcheck shell=sh
# Lists the archive $archive, or extracts it into the new folder $name in $parent, with $tool. For tar, $filter is the
# option that decompresses it. As root, $parent must not lead through a link; $folder_moved is the error text for that.
# The folder is called $q until everything is in it. If there is only a folder called $stem in it, that one gets the
# name. Runs after guards.sh and publish.sh.
: "${task:?}" "${tool:?}" "${archive:?}" "${filter=}" "${python_program=}" "${parent=}" "${name=}" "${q=}" "${stem=}"
: "${folder_moved=}"

# Without a UTF-8 locale, unzip and some versions of tar escape names that aren't ASCII.
utf8=$(locale -a 2>/dev/null | grep -i -E '^(C|en_US)\.utf-?8$' | head -n 1)
export LC_ALL="${utf8:-C.UTF-8}"
# Else unzip omits control characters from names, and what looks like a version number: "photo.jpg;1".
export UNZIP='-V^'

# Passes the archive on standard input: tar could take its name for an option or for a file on another host.
list_tar() {
  literal=
  if tar --version 2>/dev/null | grep -q GNU; then literal=--quoting-style=literal; fi
  # shellcheck disable=SC2086 # each may be none
  tar $literal -t $filter -f - <"$archive"
}

# busybox's unzip has no -Z1, and ends with 1 for every error, where others mean a warning.
is_busybox() { unzip --help 2>&1 | grep -q BusyBox; }

# Whether to try an archive again that Python can't read, as some from Windows. busybox's unzip wouldn't notice damage,
# and the other one would take these characters for a pattern.
unzip_may_help() {
  case $archive in *[*?[\\]*) return 1 ;; esac
  command -v unzip >/dev/null && ! is_busybox
}

list_zip() {
  if is_busybox; then # it prints "?" for letters that aren't ASCII
    members=$(unzip -l "$archive") || return
    printf '%s\n' "$members" | sed -n 's/^ *[0-9]\{1,\} \{1,\}[0-9-]\{10\} [0-9:]\{5\}   //p'
    return
  fi
  members=$(unzip -Z1 "$archive")
  status=$?
  case $status$members in '1Empty zipfile.') return 0 ;; esac
  printf '%s\n' "$members"
  [ "$status" -le 1 ]
}

unpack_zip() {
  unzip -qo "$archive" -d .
  status=$?
  if [ "$status" = 1 ] && ! is_busybox; then return 0; fi
  return "$status"
}

list() {
  case $tool in
    tar) list_tar ;;
    unzip) list_zip ;;
    *) "$tool" -E -s -c "$python_program" list "$archive" || { [ $? = 3 ] && unzip_may_help && list_zip; } ;;
  esac
}

unpack() {
  case $tool in
    tar)
      now=
      [ -O . ] || now=-m # only owners can set a file's time
      # shellcheck disable=SC2086
      tar -x -o --no-same-permissions $now $filter -f - <"$archive"
      ;;
    unzip) unpack_zip ;;
    *)
      "$tool" -E -s -c "$python_program" extract "$archive" && return
      [ $? = 3 ] && unzip_may_help && find . ! -name . -prune -exec rm -rf {} + && unpack_zip
      ;;
  esac
}

# Fails unless each name in the archive has a file: two may be the same on this disk, or for the tool.
check_names() {
  export LC_ALL=C # names are bytes
  label=$(printf '%s\n' "$members" | head -n 1) # tar lists an archive's label before the names
  vostel_exists "$label" || members=${members#"$label"}
  # Folders count, too: some programs write them into TAR archives without a slash at the end.
  names=$({ find . -type d && printf '%s\n' "$members"; } | sed 's,^\./,,; /[/\\]$/d; /^$/d' | sort -u)
  [ "$(find . | wc -l)" -lt "$(printf '%s\n' "$names" | wc -l)" ] || return 0
  lost_names=$({ printf '%s\n' "$names" && find . && find .; } | sed 's,^\./,,' | sort | uniq -u)
  same=$(printf '%s\n' "$lost_names" | while IFS= read -r lost; do
    identity=$(vostel_identity "./$lost") || continue
    first=$(find . -inum "${identity#* }" | sed 's,^\./,,; q')
    printf ': %s' "${first:+$first, }$lost"
    break
  done)
  vostel_refuse "Archive contains files whose names look the same on this disk$same" 1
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
    [ "$(pwd -P)" = "$reached" ] || vostel_refuse "$folder_moved" 3
  done
}

refuse_existing() { ! vostel_exists "$name" || vostel_refuse "Destination already exists: ${parent%/}/$name" 3; }

# Opening a pipe would block forever, and unzip opens "a.zip.zip" when there is no "a.zip".
[ -e "$archive" ] || vostel_refuse "No such file or directory: $archive" 3
[ -f "$archive" ] || vostel_refuse "Not a regular file: $archive" 3

# Standard output and error arrive as one: warnings would appear among the names, and names in an error text.
members=$(list 2>/dev/null) || {
  status=$?
  list >/dev/null
  exit "$status"
}
if [ "$task" = list ]; then
  printf '%s\n' "$members"
  exit
fi

enter_parent
refuse_existing
if printf '%s\n' "$members" | grep -E '^/|(^|/)\.\.(/|$)' >/dev/null; then
  vostel_refuse "Archive contains an unsafe path (absolute or with '..')." 3
fi

# Enters the folder $q, unless another account has replaced it.
enter_new_folder() {
  expected=$(pwd -P)
  expected=${expected%/}/$q
  cd -P -- "./$q" || exit 1
  if [ "$(pwd -P)" != "$expected" ] || ! is_ours; then
    vostel_refuse 'The destination folder was replaced while it was being created.' 1
  fi
}

is_ours() {
  [ -z "$(find . -prune \( -user "$(id -u)" -o -user 0 \))" ] || return 0
  case $(stat -f -c %T . 2>/dev/null) in
    msdos | exfat | *2011bab0*) ;; # has neither owners nor links
    *) return 1 ;;
  esac
}

# Waits until the disk has the new files. An old or missing sync can't do that for a single disk.
flush() {
  case $(sync --help 2>&1) in
    *' -f'*) sync -f . ;;
    *) sync || [ $? = 127 ] ;;
  esac
}

# Prints no more than 100 lines: tar may warn about each file.
unpack_quietly() {
  status=$({ { unpack 2>&1 && echo 0 >&3; } | sed -n '1,100p' >&2; } 3>&1)
  [ "$status" = 0 ]
}

extract() (
  enter_new_folder
  unpack_quietly && check_names && disarm && flush || exit
  chmod +rwx . 2>/dev/null # as the umask allows
  # Through a name that others can't know. A write-protected folder can't be moved.
  if [ "$(find . ! -name . -prune)" = "./$stem" ] && [ -d "./$stem" ] && [ ! -L "./$stem" ] && [ -w "./$stem" ]; then
    mv -- "./$stem" "./$q"
  fi
)

publish_content() {
  if [ -d "./$q/$q" ]; then publish "./$q/$q" "$name" && rmdir -- "./$q"; else publish "./$q" "$name"; fi
}

clean_up() (
  enter_new_folder
  find . -type d ! -perm -700 -exec chmod u+rwx {} \; # else they can't be emptied
  find . ! -name . -prune -exec rm -rf -- {} +
)

remove_leftovers
# Keeps other accounts out until everything is extracted and checked.
why=$(mkdir -m 700 -- "./$q" 2>&1) || [ -d "./$q" ] || vostel_refuse "$why" 3 # not every disk stores permissions
extract && publish_content && exit
status=$?
if [ -d "./$q" ]; then
  clean_up >/dev/null 2>&1
  rmdir -- "./$q"
fi
refuse_existing
exit "$status"
